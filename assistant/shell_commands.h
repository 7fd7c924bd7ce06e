// Takes a shell's command line apart, so that permission rules see every command that it would run.
#pragma once
#include <string>
#include <string_view>
#include <vector>

namespace assistant {

struct SimpleCommand {
    std::string Text;         // as written
    std::string Words;        // its words without quotes, a blank between them; no variables set before it
    bool WritesFile = false;  // ">" and its kin, into something else than /dev/null
};

struct ShellCommands {
    std::vector<SimpleCommand> Commands;  // those in substitutions too
    // False when the line may run more than these: open quotes, functions, `case`, arrays… Then `Commands`
    // holds whatever looks like a command.
    bool Complete = true;
};

// As bash reads it.
ShellCommands SplitShellCommands(std::string_view line);
// Only lines without any special character are complete.
ShellCommands SplitPowerShellCommands(std::string_view line);

}  // namespace assistant
