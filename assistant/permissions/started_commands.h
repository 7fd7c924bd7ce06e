// The commands that a shell's command starts in its turn: "sudo rm x", "find . -exec rm {} +", "sh -c 'rm x'".
#pragma once
#include <string>
#include <vector>

#include "assistant/permissions/shell_commands.h"

namespace assistant {

struct StartedCommands {
    // Each command's words with a blank between them; for "/bin/RM x" also "rm x".
    std::vector<std::string> Texts;
    bool Hidden = false;  // what runs isn't all in the line: "$X y", "curl … | sh"
};
// For rules that forbid: whoever wants to hide a command from them finds a way, such as a script.
StartedCommands FindStartedCommands(const std::vector<SimpleCommand>& commands);

}  // namespace assistant
