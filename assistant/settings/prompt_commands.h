// Prompt commands: saved prompts that the person runs with a slash and their name. Built in, or Markdown files.
#pragma once
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "assistant/settings/agent_folders.h"
#include "base/json/json.h"

namespace assistant {

struct SlashCommand {
    std::string Name;  // what follows the slash
    std::string Description;
    std::string Template;  // the prompt; "$ARGUMENTS" stands for what follows the name
    std::string Source;    // "builtin", "plugin:NAME", "user", "project"
    std::function<bool(const std::string& workspace)> Usable{};  // none: everywhere
};
constexpr auto JsonFields(const SlashCommand&) {
    return json::Fields{
        json::Field("name", &SlashCommand::Name),
        json::Field("description", &SlashCommand::Description),
        json::Field("source", &SlashCommand::Source),
    };
}

// A text that begins with a slash, in its parts: "/review the login". What parts them may be a line break.
struct Slash {
    std::string Name;  // as it was typed, without the slash
    std::string Words;
};
std::optional<Slash> ReadSlash(std::string_view typed);

// Every command, by name: a project's before the person's, before a plugin's, before the built-in ones.
std::vector<SlashCommand> LoadSlashCommands(const std::string& workspace);
// Those that make sense in this workspace.
std::vector<SlashCommand> UsableSlashCommands(const std::string& workspace);
// The prompt that a typed text like "/review the login" stands for; none when there is no such command.
std::optional<std::string> ExpandSlashCommand(const std::string& workspace, std::string_view typed);

// The commands of a folder's files, by file name.
std::vector<SlashCommand> ReadCommandFiles(const AgentFolder& folder, const std::string& source);

}  // namespace assistant
