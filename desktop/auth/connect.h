// The link by which the web console signs this device in.
#pragma once
#include <string>

#include "base/error.h"

namespace auth {

// It names this computer and its public key; nothing in it is secret.
base::Result<std::string> BuildConnectURL(const std::string& console);

}  // namespace auth
