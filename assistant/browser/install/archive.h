// Unpacking a ZIP archive that came over the network.
#pragma once
#include <string>

#include "base/context.h"

namespace browser {

// Into a new, empty folder. Modes and links are kept; nothing is written outside, and no link leads there.
base::Result<> Unpack(base::Context& ctx, const std::string& archive, const std::string& folder);

}  // namespace browser
