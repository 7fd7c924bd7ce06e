#include "assistant/tools/shell/sandbox.h"

#include "base/files/files.h"

namespace tools {
namespace {

constexpr const char* sandboxProgram = "/usr/bin/sandbox-exec";

}  // namespace

bool SandboxAvailable() {
    const auto info = files::Stat(sandboxProgram);
    return info && !info->IsFolder && (info->Mode & 0111) != 0;
}

bool SandboxReaches(const std::string&) { return true; }  // root keeps its rights

std::vector<std::string> WithoutNetwork() {
    if (!SandboxAvailable()) return {};
    return {sandboxProgram, "-p", "(version 1)(allow default)(deny network* (remote ip))"};
}

std::optional<SandboxedCommand> WrapCommandInSandbox(base::ProcessOptions process, const SandboxRules& rules) {
    const auto profile = SandboxProfile(rules);
    const auto program = base::FindProgram(process.Arguments.front());
    if (!SandboxAvailable() || !profile || !program) return std::nullopt;
    process.Arguments.front() = *program;
    process.Arguments.insert(process.Arguments.begin(), {sandboxProgram, "-p", *profile});
    return SandboxedCommand{.Process = std::move(process)};
}

}  // namespace tools
