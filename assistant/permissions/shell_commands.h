// Takes a shell's command line apart, so that permission rules see every command that it would run.
#pragma once
#include <string>
#include <string_view>
#include <vector>

namespace assistant {

struct SimpleCommand {
    std::string Text;                // as written
    std::vector<std::string> Words;  // without quotes, and without variables set before them
    bool WritesFile = false;         // ">" and its kin, into something else than /dev/null
    bool Hidden = false;             // only the shell will know which program it is: "$X", "{rm,x}", "r?"
};

struct ShellCommands {
    std::vector<SimpleCommand> Commands;  // those in substitutions too
    // False when the line may run more than these, or when shells read it in different ways: open quotes,
    // functions, `case`, arithmetic… Then `Commands` holds whatever looks like a command.
    bool Complete = true;
};

// As bash reads it, in all its versions.
ShellCommands SplitShellCommands(std::string_view line);
// Only lines without any special character are complete.
ShellCommands SplitPowerShellCommands(std::string_view line);

}  // namespace assistant
