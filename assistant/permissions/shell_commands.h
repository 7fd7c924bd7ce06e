// Takes a shell's command line apart, so that permission rules see every command that it would run.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "assistant/permissions/shell_words.h"

namespace assistant {

struct SimpleCommand {
    std::string Text;                    // as written
    std::vector<ShellWord> Assignments;  // the variables set before it
    std::vector<ShellWord> Words;
    std::vector<ShellWord> Files;  // of its redirections, and what the loop that begins with it goes through
    // ">" and its kin, into something else than /dev/null; or an input that can be turned into an output.
    bool WritesFile = false;
    bool ReadsPipe = false;  // what the command before it prints decides what it does
};

struct ShellCommands {
    std::vector<SimpleCommand> Commands;  // those in substitutions too
    // False when the line may run more than these, or when shells read it in different ways: open quotes,
    // functions, `case`, arithmetic… Then `Commands` holds whatever looks like a command.
    bool Complete = true;
    // Only words, quotes and variables: no substituted command, "{a,b}", bracket, `if` or loop.
    bool Plain = true;
};

// As bash reads it, in all its versions.
ShellCommands SplitShellCommands(std::string_view line);
// Only lines without any special character are complete.
ShellCommands SplitPowerShellCommands(std::string_view line);

}  // namespace assistant
