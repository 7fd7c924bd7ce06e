// Engines and other programs, as the system shows them.
#pragma once
#include <sys/types.h>

#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/context.h"

namespace supervisor {

bool IsEngineCommand(std::span<const std::string_view> arguments);  // "kovowenlo serve", however it is spelled
bool IsEngine(base::Context& ctx, pid_t pid);

base::Result<bool> Terminated(pid_t pid);
// Interrupts it, and kills it after `patience`. A child of ours looks alive to Terminated until we have waited
// for it, and needs another test.
base::Result<> Stop(pid_t pid, std::chrono::milliseconds patience,
                    const std::function<base::Result<bool>(pid_t)>& terminated = Terminated);
void ReapServers(base::Context& ctx);  // every engine on this computer

bool IsListening(base::Context& ctx, const std::string& address);  // "host:port"

struct Holder {
    pid_t Pid = 0;
    std::string Command;
};
std::optional<Holder> PortHolder(base::Context& ctx, int port);

}  // namespace supervisor
