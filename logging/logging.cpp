#include "logging/logging.h"

#include "base/log.h"
#include "config/variables.h"

namespace logging {

void Install() { base::log::Configure({.Level = config::LogLevel(), .Source = true}); }

}  // namespace logging
