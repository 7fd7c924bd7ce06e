// What usage reports say about the machine they come from.
#pragma once
#include "sdk/usage.h"

namespace telemetry {

sdk::WenloMachineProfile MachineProfile();

}  // namespace telemetry
