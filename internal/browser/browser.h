// Shows web pages in the person's own browser.
#pragma once
#include <string>

#include "base/error.h"

namespace browser {

enum class Schemes { Web, WebAndMail };

// Returns as soon as the system's opener has started. Only http and https addresses are opened (and mailto,
// where the caller says so): others could start any program.
base::Result<> Open(const std::string& address, Schemes allowed = Schemes::Web);

}  // namespace browser
