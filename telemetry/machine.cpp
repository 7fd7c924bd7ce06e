#include "telemetry/machine.h"

#include <thread>

#include "config/version.h"

namespace telemetry {

const sdk::WenloMachineProfile& MachineProfile() {
    static const sdk::WenloMachineProfile profile{
        .OS = std::string(config::ShippedSystem),
        .Arch = std::string(config::ShippedProcessor),
        .CPUCores = std::thread::hardware_concurrency(),  // those this process may use
    };
    return profile;
}

}  // namespace telemetry
