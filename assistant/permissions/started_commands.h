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

// A command's first words, which a rule may allow with whatever follows: the program and what it is to do, as
// in "npm test", with all that stands before these: "CI=1 time git -C web pull". Empty where they would allow
// any command, as "timeout 60" does.
std::string CommandBeginning(std::string_view command);

}  // namespace assistant
