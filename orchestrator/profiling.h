// Pages from which developers take a CPU profile of the running engine, while it logs at debug level:
//   pprof http://127.0.0.1:11434/debug/pprof/profile?seconds=10
#pragma once
#include "net/server/server.h"

namespace orchestrator {

// Before `next`, which gets everything else. Without debug logging it is `next` itself.
net::Handler withProfiling(net::Handler next);

}  // namespace orchestrator
