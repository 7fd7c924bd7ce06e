// The person's desktop session, and the ports that are made for it.
#pragma once
#include "assistant/screen/system/manners.h"

namespace screen {

class Bus;

struct Session {
    std::string Display;   // of the X server; empty when there is none
    bool Wayland = false;  // then an X server shows only some of the programs, and keys sent to it vanish
    std::string BusAddress;
    std::vector<std::string> DataFolders;  // the first one counts most
};

std::shared_ptr<AccessibilityPort> NewAccessibility(const Session& session, std::shared_ptr<Bus> bus);
std::shared_ptr<ApplicationsPort> NewApplications(const Session& session, std::shared_ptr<Bus> bus);
std::shared_ptr<InputPort> NewInput(const Session& session);
std::shared_ptr<DisplayPort> NewDisplay(const Session& session);
std::shared_ptr<IdlePort> NewIdle(const Session& session);

}  // namespace screen
