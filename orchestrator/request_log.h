// Keeps copies of model calls for debugging.
#pragma once

namespace orchestrator {

class inferenceRequestLogger {};

}  // namespace orchestrator
