// The chat's built-in commands: their one table, how they are recognised, and their help.
#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace cli::tui::chat {

struct SlashCommand {
    std::string_view Name;  // with its slash, as the alias
    std::string_view Description;
    std::string_view Usage{};  // of one that takes arguments
    std::string_view Alias{};
    bool Hidden = false;  // works, but is neither completed nor in the help
};

// Those that begin with the text, in the order of the help.
std::vector<SlashCommand> MatchingSlashCommands(std::string_view text);

struct Invocation {
    std::string Name;
    std::string Arguments;
};
// The command that the text calls, under its own name even when an alias was typed.
std::optional<Invocation> SlashCommandInvocation(std::string_view text);

// Without their slashes, sorted: the names that no skill may have.
std::vector<std::string> BuiltinSlashCommandNames();

std::string HelpSummary();  // Markdown

}  // namespace cli::tui::chat
