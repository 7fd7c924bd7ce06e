// What the program can be asked to do: the commands with their flags, and how a command line is read. The
// commands themselves stand in cli/commands.cpp.
#pragma once
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/context.h"

namespace cli {

// The person has been told what is wrong: all that is left is the exit status.
inline constexpr base::ErrorKind ErrTold{"told"};

struct Flag {
    std::string_view Name;
    char Short = 0;
    std::string_view Help;
    enum { Switch, Text, OptionalText } Takes = Switch;  // OptionalText: only as --name=value
};

// A command line that was understood.
class Arguments {
public:
    std::vector<std::string> Words;  // what is no flag

    bool Has(std::string_view flag) const { return flags.contains(flag); }
    std::string Text(std::string_view flag) const;  // empty when it was not given

private:
    friend base::Result<Arguments> parse(const struct Command& command, const std::vector<std::string>& words);
    std::map<std::string, std::string, std::less<>> flags;
};

struct Command {
    std::string_view Usage;  // its name, then what it takes: "run MODEL [PROMPT]"
    std::string_view Short;
    std::string Long{};
    std::vector<std::string_view> Aliases{};
    bool Hidden = false;
    std::size_t Least = 0;  // words after the name
    std::optional<std::size_t> Most{};
    std::vector<Flag> Flags{};
    std::vector<const char*> Variables{};  // of the environment, described at the end of its help
    std::function<base::Result<>(base::Context&, const Arguments&)> Run;

    std::string_view Name() const { return Usage.substr(0, Usage.find(' ')); }
};

base::Result<Arguments> parse(const Command& command, const std::vector<std::string>& words);

// Runs what `words` (without the program's name) ask for. The first command is the program itself.
base::Result<> execute(base::Context& ctx, const std::vector<Command>& commands,
                       std::vector<std::string> words);
void printHelp(const std::vector<Command>& commands, const Command& command);

}  // namespace cli
