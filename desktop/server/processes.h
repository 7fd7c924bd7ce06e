// Engines and other programs, as the system shows them.
#pragma once
#include <sys/types.h>

#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/context.h"

namespace server {

bool IsEngineCommand(std::span<const std::string_view> arguments);  // "kovowenlo serve", however it is spelled
bool IsEngine(base::Context& ctx, pid_t pid);

base::Result<bool> Terminated(pid_t pid);
base::Result<> Stop(pid_t pid, std::chrono::milliseconds patience);  // interrupts, and kills after `patience`
void ReapServers(base::Context& ctx);                                // every engine on this computer

bool IsListening(base::Context& ctx, const std::string& address);  // "host:port"

struct Holder {
    pid_t Pid = 0;
    std::string Command;
};
std::optional<Holder> PortHolder(base::Context& ctx, int port);

}  // namespace server
