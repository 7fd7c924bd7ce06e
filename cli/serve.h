// `kovowenlo serve`: this process becomes the engine.
#pragma once
#include "base/error.h"

namespace cli {

// Until an interrupt or terminate signal, which is the good end.
base::Result<> RunServer();

}  // namespace cli
