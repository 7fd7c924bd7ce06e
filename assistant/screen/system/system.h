// The real screen. Only the desktop application names this module: it brings the desktop's libraries with it.
#pragma once
#include "assistant/screen/ports/ports.h"

namespace screen {

// For the session that the environment names now. It never fails: what the session lacks (a display, X11, an
// accessibility bus) the permissions tell, and the calls that need it.
Ports SystemPorts();

}  // namespace screen
