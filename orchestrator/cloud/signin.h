// Where a person signs this device in.
#pragma once
#include <string>

#include "base/error.h"

namespace orchestrator {

// The web console's page for this device and its key. Fails when the device has no key yet.
base::Result<std::string> signinURL();

}  // namespace orchestrator
