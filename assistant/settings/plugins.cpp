#include "assistant/settings/plugins.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>

#include "assistant/settings/hooks.h"
#include "base/files.h"
#include "base/text.h"

namespace assistant {
namespace {

constexpr std::uint64_t maxFileSize = 65536;

struct manifest {
    std::string Name, Description, Version;
};
constexpr auto JsonFields(const manifest&) {
    return std::tuple{
        json::Field("name", &manifest::Name),
        json::Field("description", &manifest::Description),
        json::Field("version", &manifest::Version),
    };
}

// Nothing when the file is missing, too large or wrong.
template <typename T>
T readSmall(const std::string& path) {
    const auto text = files::ReadRegular(path, maxFileSize);
    return text ? json::Read<T>(*text).value_or(T{}) : T{};
}

bool isFolder(const std::string& path) {
    const auto info = files::Stat(path);
    return info && info->IsFolder;
}

std::int64_t count(const std::string& folder, bool (*counts)(const files::Entry&)) {
    return std::ranges::count_if(files::List(folder).value_or(std::vector<files::Entry>{}), counts);
}

Plugin readPlugin(const std::string& folder, std::string_view source) {
    const auto about = readSmall<manifest>(files::Join(folder, "plugin.json"));
    const bool named = !text::Trim(about.Name).empty();
    return {
        .Name = named ? about.Name : std::string(files::Base(folder)),
        .Description = about.Description,
        .Version = about.Version,
        .Dir = folder,
        .Source = std::string(source),
        .Skills =
            count(files::Join(folder, "skills"), [](const files::Entry& entry) { return entry.IsFolder; }),
        .Commands = count(files::Join(folder, "commands"), IsMarkdownFile),
        .OutputStyles = count(files::Join(folder, "output-styles"), IsMarkdownFile),
        .Hooks = std::ssize(readSmall<std::vector<Hook>>(files::Join(folder, "hooks.json"))),
    };
}

using pluginsByName = std::map<std::string, Plugin>;

pluginsByName pluginsIn(const std::string& root, std::string_view source) {
    pluginsByName out;
    if (root.empty()) return out;
    for (const auto& entry : files::List(root).value_or(std::vector<files::Entry>{})) {
        const auto folder = files::Join(root, entry.Name);
        if (!isFolder(folder)) continue;
        auto plugin = readPlugin(folder, source);
        out.insert_or_assign(plugin.Name, plugin);
    }
    return out;
}

std::string personsRoot() {
    const auto config = UserConfigDir();
    return config ? files::Join(*config, "plugins") : "";
}

pluginsByName personsPlugins() { return pluginsIn(personsRoot(), "user"); }

pluginsByName projectsPlugins(const std::string& workspace) {
    if (workspace.empty()) return {};
    const auto root = files::Join(workspace, ".kovowenlo/plugins");
    // Working in the home folder doesn't make the person's own plugins foreign.
    return files::IsSame(root, personsRoot()) ? pluginsByName{} : pluginsIn(root, "project");
}

}  // namespace

std::vector<Plugin> LoadPlugins(const std::string& workspace) {
    auto found = projectsPlugins(workspace);
    found.merge(personsPlugins());
    std::vector<Plugin> out;
    for (auto& [name, plugin] : found) out.push_back(std::move(plugin));
    return out;
}

std::vector<SlashCommand> PluginCommands(const std::string& workspace) {
    std::vector<SlashCommand> out;
    for (const auto& plugin : LoadPlugins(workspace)) {
        auto commands = ReadCommandFiles(files::Join(plugin.Dir, "commands"), "plugin:" + plugin.Name);
        std::ranges::stable_sort(commands, {}, &SlashCommand::Name);
        for (auto& command : commands) {
            command.Name = plugin.Name + ":" + command.Name;
            out.push_back(std::move(command));
        }
    }
    return out;
}

std::vector<std::string> PluginOutputStyleDirs(const std::string& workspace) {
    std::vector<std::string> out;
    for (const auto& plugin : LoadPlugins(workspace)) out.push_back(files::Join(plugin.Dir, "output-styles"));
    return out;
}

std::vector<std::string> PluginSkillDirs(const std::string& workspace) {
    std::vector<std::string> out;
    for (const auto& plugin : LoadPlugins(workspace))
        if (auto folder = files::Join(plugin.Dir, "skills"); isFolder(folder)) out.push_back(std::move(folder));
    return out;
}

Loaded<std::vector<Hook>> PluginHooks(const std::string& workspace) {
    Loaded<std::vector<Hook>> out;
    auto add = [&](const pluginsByName& plugins, RuleSource source) {
        for (const auto& [name, plugin] : plugins) {
            for (auto& hook : readSmall<std::vector<Hook>>(files::Join(plugin.Dir, "hooks.json"))) {
                hook.Source = source;
                if (text::Trim(hook.Command).empty())
                    out.Errors.push_back(
                        base::Error(fmt::format("plugin {} has a hook with no command", name)));
                else if (!IsHookEvent(hook.Event))
                    out.Errors.push_back(base::Error(fmt::format("plugin {} has a hook for unknown event {}",
                                                                 name, text::Quote(hook.Event))));
                else
                    out.Value.push_back(std::move(hook));
            }
        }
    };
    // Not by LoadPlugins: a project could drop the person's own hooks by taking their plugin's name.
    add(personsPlugins(), RuleSource::UserSettings);
    add(projectsPlugins(workspace), RuleSource::ProjectSettings);
    return out;
}

}  // namespace assistant
