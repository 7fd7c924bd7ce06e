// Reading an application, past the gates. Used by this folder only.
#pragma once
#include "assistant/screen/computer.h"

namespace screen {

// Under the application's lock, and with Front filled in.
base::Result<AXSnapshot> ReadApp(base::Context& ctx, Computer& computer, const AXApp& app,
                                 const AXQuery& query);

}  // namespace screen
