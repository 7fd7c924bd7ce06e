// The engine: the HTTP service that every model call passes through. Begin here; its routes are in server.h.
#pragma once
#include "net/server/server.h"

namespace orchestrator {

// Answers on `listener` until an interrupt or terminate signal; that is the good end. What the process logs
// goes to standard error from here on.
base::Result<> Serve(net::Listener listener);

}  // namespace orchestrator
