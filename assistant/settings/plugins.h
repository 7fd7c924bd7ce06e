// Plugins: folders that bring skills, prompt commands, output styles, agents and hooks under one name. They lie
// in the person's configuration folder and in the project's ".kovowenlo", and are read anew at each call.
#pragma once
#include <string>
#include <vector>

#include "assistant/settings/loaded.h"
#include "assistant/settings/prompt_commands.h"
#include "assistant/settings/settings.h"

namespace assistant {

struct Plugin {
    std::string Name;  // by plugin.json, or the folder's
    std::string Description;
    std::string Version;
    std::string Dir;
    std::string Source;  // "user", "project"
    // How many of each it brings.
    std::int64_t Skills = 0, Commands = 0, OutputStyles = 0, Hooks = 0;
    std::string Within;  // the workspace that it came with, which no link may leave; empty: the person's own

    AgentFolder Folder(std::string_view name) const;
};
constexpr auto JsonFields(const Plugin&) {
    return json::Fields{
        json::Field("name", &Plugin::Name),
        json::Field("description", &Plugin::Description, json::WhenSet),
        json::Field("version", &Plugin::Version, json::WhenSet),
        json::Field("dir", &Plugin::Dir),
        json::Field("source", &Plugin::Source),
        json::Field("skills", &Plugin::Skills),
        json::Field("commands", &Plugin::Commands),
        json::Field("outputStyles", &Plugin::OutputStyles),
        json::Field("hooks", &Plugin::Hooks),
    };
}

// By name. A project's plugin replaces the person's of the same name.
std::vector<Plugin> LoadPlugins(const std::string& workspace);

// What they bring, in the order of their names.
std::vector<SlashCommand> PluginCommands(const std::string& workspace);        // named "plugin:command"
std::vector<AgentFolder> PluginOutputStyleDirs(const std::string& workspace);  // also those that don't exist
std::vector<std::string> PluginSkillDirs(const std::string& workspace);
// Those of the person's plugins first; a project's plugin never takes the place of one of these.
Loaded<std::vector<Hook>> PluginHooks(const std::string& workspace);

}  // namespace assistant
