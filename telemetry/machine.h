// What usage reports say about the machine they come from.
#pragma once
#include "sdk/usage.h"

namespace telemetry {

// Looked up once; the same for the rest of the process.
const sdk::WenloMachineProfile& MachineProfile();

}  // namespace telemetry
