// The bare command: joins the terminal chat to the engine, the skills and the agent's tools. Begin here.
#pragma once
#include "base/context.h"
#include "sdk/client.h"

namespace cli {

// With the model that was used last, until the person leaves.
base::Result<> runAgent(base::Context& ctx, const sdk::Client& client);

}  // namespace cli
