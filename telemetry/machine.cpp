/*
 * Takes system and architecture from configured constants and asks the platform for the processor
 * count, leaving other fields unset.
 */
#include "telemetry/machine.h"

#include "config/version.h"
#include "platform/system.h"

namespace telemetry {

sdk::WenloMachineProfile MachineProfile() {
    return {.OS = std::string(config::ShippedSystem),
            .Arch = std::string(config::ShippedProcessor),
            .CPUCores = platform::UsableProcessors()};
}

}  // namespace telemetry
