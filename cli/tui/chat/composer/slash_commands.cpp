#include "cli/tui/chat/composer/slash_commands.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/settings/prompt_commands.h"
#include "base/text.h"

namespace cli::tui::chat {
namespace {

constexpr SlashCommand commands[] = {
    {"/model", "switch models"},
    {"/new", "start a new chat"},
    {"/think", "set thinking mode"},
    {"/tools", "toggle tools on or off"},
    {"/system", "show or set the built-in system prompt", "/system [on|off]"},
    {"/skills", "list or import skills", "/skills [import codex|claude|pi]"},
    {"/compact", "summarize older context"},
    {"/vim", "toggle vim editing in the composer"},
    {"/doctor", "check what is configured and what is broken"},
    {"/init", "write a starter AGENTS.md for this project"},
    {"/agents", "list the agent types of tasks in the window"},
    {"/context", "show what is filling the context window"},
    {"/export", "write the conversation to a file"},
    {.Name = "/help", .Description = "show commands", .Alias = "/?"},
    {.Name = "/bye", .Description = "exit", .Alias = "/exit"},
    {"/prompt", "show full prompt, tools, and messages"},
    {"/save", "save request JSON; saved as <filename>.json", "/save <filename>"},
};

}  // namespace

std::vector<SlashCommand> MatchingSlashCommands(std::string_view text) {
    const auto typed = text::Lower(text::Trim(text));
    std::vector<SlashCommand> matching;
    if (typed.empty()) return matching;
    for (const auto& command : commands)
        if (!command.Hidden && (command.Name.starts_with(typed) || command.Alias.starts_with(typed)))
            matching.push_back(command);
    return matching;
}

std::optional<Invocation> SlashCommandInvocation(std::string_view text) {
    const auto slash = assistant::ReadSlash(text);
    if (!slash) return std::nullopt;
    const auto word = "/" + text::Lower(slash->Name);
    for (const auto& command : commands)
        if (word == command.Name || word == command.Alias)
            return Invocation{std::string(command.Name), slash->Words};
    return std::nullopt;
}

std::vector<std::string> BuiltinSlashCommandNames() {
    std::vector<std::string> names;
    for (const auto& command : commands) {
        names.emplace_back(command.Name.substr(1));
        if (!command.Alias.empty()) names.emplace_back(command.Alias.substr(1));
    }
    std::ranges::sort(names);
    return names;
}

std::string HelpSummary() {
    std::string help = "**Commands**\n\n";
    for (const auto& command : commands)
        if (!command.Hidden)
            help += fmt::format("- `{}`: {}\n", command.Usage.empty() ? command.Name : command.Usage,
                                command.Description);
    return help +
           "\n**Shortcuts**\n\n"
           "- `ctrl+j`, or `shift+enter` where the terminal tells it: insert a newline\n"
           "- `esc`: stop the model\n"
           "- `shift+tab`: full access, or to be asked before all that does more than read in this folder\n"
           "- `ctrl+o`: toggle transcript details\n"
           "- `↑/↓`: previous or next prompt\n"
           "- `ctrl+a/e`: move to line start or end";
}

}  // namespace cli::tui::chat
