// What a shell's command line would do, judged by its text. Begin with ClassifyShellCall.
#pragma once
#include <string>
#include <string_view>

#include "assistant/tool.h"

namespace tools {

enum class ShellRun {
    Foreground,
    Background,
    Sandboxed,  // asked for and available: the system keeps it from writing and from the network
};

// The whole approval card of a `bash` call. Relative paths in the command count from `shellFolder`.
// It is judged without the white space at its ends, and has to be run so. What only reads by its text may not
// in that folder (folder_trust.h).
assistant::Classification ClassifyShellCall(std::string_view command, const std::string& shellFolder,
                                            ShellRun how);

struct CommandRisk {
    assistant::Risk Risk = assistant::Risk::ReadOnly;
    std::string Warning;  // why it deserves a second look
};
// Read-only is only what is known to be.
CommandRisk ClassifyCommand(std::string_view command);

// On one line, cut at 80 characters.
std::string DescribeCommand(std::string_view command);

}  // namespace tools
