// `kovowenlo mcp`: the tools that only read, for other programs.
#pragma once
#include "base/context.h"

namespace cli {

// On standard input and output, until the input ends. No file outside the current folder is served.
base::Result<> RunToolServer(base::Context& ctx);

}  // namespace cli
