// The commands that a shell's command starts in its turn: "sudo rm x", "find . -exec rm {} +", "sh -c 'rm x'".
#pragma once
#include <string>
#include <vector>

#include "assistant/permissions/shell_commands.h"

namespace assistant {

struct StartedCommands {
    std::vector<std::vector<std::string>> Commands;  // each one's words
    // Each command's words with a blank between them; for "/bin/RM x" also "rm x".
    std::vector<std::string> Texts;
    std::vector<SimpleCommand> Inner;  // those of the lines that are given to `sh -c`, `eval` and their like
    bool Hidden = false;               // what runs can't all be seen in the line: "$X y", "curl … | sh"
};
// For rules that forbid: whoever wants to hide a command from them finds a way, such as a script.
StartedCommands FindStartedCommands(const ShellCommands& line);

// Whether any command at all can follow these first words of a line: "timeout 60", "bash -c", "A=1 B=2".
bool StartsAnyCommand(std::string_view prefix);

}  // namespace assistant
