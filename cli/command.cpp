/*
 * Turns the words of a command line into a call of one command's Run. execute takes the command's
 * name out of the words, looks it up, lets parse sort the rest into flags and plain words, and
 * checks how many there are before it runs anything. A request for help leaves that path after
 * parsing and prints a text built from the same table, so the flags that help lists are those that
 * parse accepts. The table must not be empty: its first entry stands for the program.
 */
#include "cli/command.h"

#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>

#include "base/process/console.h"
#include "base/text.h"
#include "config/variables.h"

namespace cli {
namespace {

constexpr int widestHelp = 80;
constexpr Flag helpFlag{.Name = "help", .Short = 'h', .Help = "Show this help"};

std::vector<Flag> flagsOf(const Command& command) {
    auto flags = command.Flags;
    flags.push_back(helpFlag);
    return flags;
}

// Skips the first entry, so the program's own name is no command. The result points into
// `commands` and is valid no longer than that vector.
const Command* find(const std::vector<Command>& commands, std::string_view name) {
    const auto found = std::find_if(commands.begin() + 1, commands.end(), [&](const Command& command) {
        return command.Name() == name || std::ranges::count(command.Aliases, name) > 0;
    });
    return found == commands.end() ? nullptr : &*found;
}

// An unset Most equals no number, so a command without it has a lower bound only. With Least and
// Most both 0, a single word is already refused.
base::Result<> checkCount(const Command& command, std::size_t given) {
    if (command.Most == command.Least && given != command.Least)
        return base::Error(fmt::format("accepts {} arg(s), received {}", command.Least, given));
    if (given < command.Least)
        return base::Error(fmt::format("requires at least {} arg(s), only received {}", command.Least, given));
    return {};
}

// The first word that is no flag: flags may stand before the command's name, too.
std::optional<std::string> takeName(std::vector<std::string>& words) {
    const auto found = std::ranges::find_if(words, [](const auto& word) { return !word.starts_with('-'); });
    if (found == words.end()) return std::nullopt;
    auto name = std::move(*found);
    words.erase(found);
    return name;
}

// `text` for the place behind `indent` columns, where its further lines begin as well.
std::string wrapped(std::string_view text, int indent, int columns) {
    constexpr int leastRoom = 20;  // in less the terminal's own way to break lines reads better
    if (columns - indent < leastRoom) return std::string(text);
    std::string out;
    int at = indent;
    for (const auto word : text::Words(text)) {
        const int width = text::Width(word);
        if (!out.empty()) {
            // With 80 columns and 70 used, a word of 9 still fits, as 70 + 1 + 9 = 80; one of 10
            // goes to the next line.
            const bool fits = at + 1 + width <= columns;
            out += fits ? " " : '\n' + std::string(static_cast<std::size_t>(indent), ' ');
            at = fits ? at + 1 : indent;
        }
        out += word;
        at += width;
    }
    return out;
}

std::string helpText(const std::vector<Command>& commands, const Command& command, int columns) {
    const auto& program = commands.front();
    // Compared by address: `command` has to be an element of `commands`, as a copy of the first
    // entry would get the help of an ordinary command.
    const bool isProgram = &command == &program;
    std::string out = command.Long.empty() ? std::string(command.Short) : command.Long;
    out += "\n\nUsage:\n";
    out += isProgram ? fmt::format("  {0} [flags]\n  {0} [command]\n", program.Name())
                     : fmt::format("  {} {} [flags]\n", program.Name(), command.Usage);

    if (!command.Aliases.empty())
        out += fmt::format("\nAliases:\n  {}, {}\n", command.Name(), fmt::join(command.Aliases, ", "));

    if (isProgram) {
        out += "\nCommands:\n";
        // The indent given to wrapped is the width of what stands before the text: here 2 + 10 + 1
        // = 13, for the flags 2 + 4 + 2 + 17 + 1 = 26, for the variables 6 + 27 + 3 = 36. A format
        // and its number have to change together.
        for (const auto& listed : commands)
            if (!listed.Hidden && &listed != &program)
                out += fmt::format("  {:<10} {}\n", listed.Name(), wrapped(listed.Short, 13, columns));
        out += fmt::format("  {:<10} {}\n", "help", "Help about any command");
    }

    out += "\nFlags:\n";
    for (const auto& flag : flagsOf(command)) {
        std::string_view value = flag.Takes == Flag::Text           ? " TEXT"
                                 : flag.Takes == Flag::OptionalText ? "[=VALUE]"
                                                                    : "";
        auto shown = flag.Short ? fmt::format("-{}, ", flag.Short) : "    ";
        out += fmt::format("  {}--{:<17} {}\n", shown, fmt::format("{}{}", flag.Name, value),
                           wrapped(flag.Help, 26, columns));
    }
    if (isProgram)
        out += fmt::format("\nUse \"{} [command] --help\" for more about a command.\n", program.Name());

    if (!command.Variables.empty()) {
        const auto described = ::config::AsMap();
        out += "\nEnvironment Variables:\n";
        for (const auto* name : command.Variables)
            out +=
                fmt::format("      {:<27}   {}\n", name, wrapped(described.at(name).Description, 36, columns));
    }
    return out;
}

}  // namespace

// A flag typed as --name= gives an empty text too; Has tells the two cases apart.
std::string Arguments::Text(std::string_view flag) const {
    const auto found = flags.find(flag);
    return found == flags.end() ? std::string() : found->second;
}

base::Result<Arguments> parse(const Command& command, const std::vector<std::string>& words) {
    const auto known = flagsOf(command);
    Arguments out;
    for (std::size_t at = 0; at < words.size(); at++) {
        std::string_view word = words[at];
        if (word == "--") {
            out.Words.insert(out.Words.end(), words.begin() + static_cast<std::ptrdiff_t>(at) + 1, words.end());
            break;
        }
        if (word.size() < 2 || word[0] != '-') {
            out.Words.emplace_back(word);
            continue;
        }
        const bool longForm = word.starts_with("--");
        // In "--think=high" the '=' is at 7, and 7 - 2 leaves the 5 letters of "think". Without
        // '=' the length is huge, and substr stops at the word's end.
        const auto name = word.substr(longForm ? 2 : 1, word.find('=') - (longForm ? 2 : 1));
        // A single dash takes exactly one letter, so "-vh" is an unknown flag and not two known
        // ones.
        const auto flag = std::ranges::find_if(known, [&](const Flag& flag) {
            return longForm ? flag.Name == name : name.size() == 1 && flag.Short == name[0];
        });
        if (flag == known.end()) return base::Error(fmt::format("unknown flag: {}", word));

        std::optional<std::string> value;
        if (const auto equals = word.find('='); equals != word.npos) value = word.substr(equals + 1);
        // A Text flag takes the following word even if that begins with a dash. An OptionalText
        // flag leaves it alone and is stored as "true" when it has no '='.
        if (flag->Takes == Flag::Text && !value) {
            if (at + 1 == words.size()) return base::Error(fmt::format("flag needs an argument: {}", word));
            value = words[++at];
        }
        if (flag->Takes == Flag::Switch && value) {
            const auto on = text::ParseBool(*value);
            if (!on)
                return base::Error(fmt::format("invalid value {} for --{} (must be true or false)",
                                               text::Quote(*value), flag->Name));
            // Has looks only for presence, so "false" must remove the entry: "--verbose
            // --verbose=false" ends switched off.
            if (!*on) {
                out.flags.erase(std::string(flag->Name));
                continue;
            }
        }
        out.flags[std::string(flag->Name)] = value.value_or("true");
    }
    return out;
}

base::Result<> execute(base::Context& ctx, const std::vector<Command>& commands,
                       std::vector<std::string> words) {
    const Command* command = &commands.front();
    auto name = takeName(words);
    // "help run" drops "help" and takes "run" as the name; "help" alone leaves no name and so
    // shows the program's help.
    const bool asksForHelp = name == "help";
    if (asksForHelp) name = takeName(words);
    if (name && !(command = find(commands, *name)))
        return base::Error(
            fmt::format("unknown command {} for \"{}\"", text::Quote(*name), commands.front().Name()));
    const auto arguments = TRY(parse(*command, words));
    // Help comes before the count is checked, so "run --help" works without a model.
    if (asksForHelp || arguments.Has("help")) {
        printHelp(commands, *command);
        return {};
    }
    TRY(checkCount(*command, arguments.Words.size()));
    return command->Run(ctx, arguments);
}

void printHelp(const std::vector<Command>& commands, const Command& command) {
    const auto terminal = base::TerminalSize(STDOUT_FILENO);
    base::Print(stdout, "{}",
                helpText(commands, command, terminal ? std::min(terminal->Columns, widestHelp) : widestHelp));
}

}  // namespace cli
