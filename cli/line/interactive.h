// The conversation in line mode: ">>> ", an answer, ">>> "…
#pragma once
#include "base/context.h"
#include "cli/line/run.h"

namespace cli {

// Until the person leaves. An error that ends it was not shown yet.
base::Result<> generateInteractive(base::Context& ctx, runOptions options);

}  // namespace cli
