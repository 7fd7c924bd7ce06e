// Commands that are never run, whatever the person has allowed.
#pragma once
#include <string_view>

#include "base/error.h"

namespace tools {

// Fails for a forced, recursive delete of a home or system folder, and for printing a well-known file of
// credentials. Looks at the text alone, and refuses when in doubt. Also for what is typed into a running shell.
base::Result<> RejectUnsafeShellCommand(std::string_view command);

}  // namespace tools
