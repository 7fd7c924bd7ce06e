// The person's computer, as all chats share it. Each chat works it through a Controller (controller.h).
#pragma once
#include "assistant/screen/access/app_locks.h"
#include "assistant/screen/access/driver.h"
#include "assistant/screen/access/probes.h"
#include "assistant/screen/permissions.h"

namespace screen {

// One for the process; it outlives every Controller. Each part is safe to use from several threads.
struct Computer {
    explicit Computer(screen::Ports ports) : Ports(std::move(ports)) {}

    const screen::Ports Ports;
    screen::Probes Probes{Ports};
    screen::Permissions Permissions{Probes};
    AXDriver Driver{Ports};

    screen::AppLocks AppLocks;
    // Held around pointer and keyboard events, so that those of two chats never mix. Taken after the gates:
    // who waits for the person holds no lock.
    base::Turn InputLock;
};

}  // namespace screen
