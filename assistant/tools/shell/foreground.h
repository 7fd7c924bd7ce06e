// One command, run to its end and told to the model.
#pragma once
#include <chrono>

#include "assistant/tool.h"

namespace tools {

struct ForegroundOptions {
    std::chrono::milliseconds TimeLimit;
    bool Sandboxed = false;
};
// However a command that has started ends, that is a result; an error means that nothing ran.
base::Result<assistant::ToolResult> RunInForeground(base::Context& ctx, const assistant::ToolContext& at,
                                                    const std::string& command,
                                                    const ForegroundOptions& options);

// Where the shell stands now, when the model might be mistaken about it; else empty.
std::string ShellPlaceNote(const assistant::ToolContext& at, const std::string& finalDir);

}  // namespace tools
