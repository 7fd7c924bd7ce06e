/*
 * Reads plugin folders from the person's configuration and from the project, and hands out what
 * they bring. Both sides go through pluginsIn and readPlugin, which carry the workspace along in
 * Within so that paths can be confined to it. LoadPlugins joins the two maps by name, and the
 * functions for commands, styles and skills build on it; PluginHooks reads each side by itself.
 * What can't be read counts as absent, except for single hooks, which are reported.
 */
#include "assistant/settings/plugins.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>

#include "assistant/settings/hooks.h"
#include "base/files/confined.h"
#include "base/files/files.h"
#include "base/files/folders.h"
#include "base/text.h"

namespace assistant {
namespace {

constexpr std::uint64_t maxFileSize = 65536;

struct manifest {
    std::string Name, Description, Version;
};
constexpr auto JsonFields(const manifest&) {
    return json::Fields{
        json::Field("name", &manifest::Name),
        json::Field("description", &manifest::Description),
        json::Field("version", &manifest::Version),
    };
}

base::Result<std::string> pathIn(const Plugin& plugin, std::string_view name) {
    return files::Confined(plugin.Within, files::Join(plugin.Dir, name));
}

// Nothing when the file is missing, too large or wrong.
template <typename T>
T readSmall(const Plugin& plugin, std::string_view name) {
    const auto path = pathIn(plugin, name);
    // A failed path is passed on as the failed text, so both failures end in the same empty value
    // below.
    const auto text = path ? files::ReadRegular(*path, maxFileSize) : path;
    return text ? json::ReadHandwritten<T>(*text).value_or(T{}) : T{};
}

bool isFolder(const base::Result<std::string>& path) { return path && files::IsFolder(*path); }

std::vector<files::Entry> entriesOf(const base::Result<std::string>& folder) {
    return folder ? files::List(*folder).value_or(std::vector<files::Entry>{}) : std::vector<files::Entry>{};
}

Plugin readPlugin(const std::string& folder, const std::string& within) {
    // Dir and Within have to be set first: the reads below find and confine their files by them.
    Plugin out{.Dir = folder, .Source = within.empty() ? "user" : "project", .Within = within};
    const auto about = readSmall<manifest>(out, "plugin.json");
    // A blank name counts as none, so {"name":" "} in the folder "two" gives "two".
    out.Name = text::Trim(about.Name).empty() ? std::string(files::Base(folder)) : about.Name;
    out.Description = about.Description;
    out.Version = about.Version;
    // Each folder counts as a skill; a loose readme.md beside them doesn't.
    out.Skills = std::ranges::count_if(entriesOf(pathIn(out, "skills")), &files::Entry::IsFolder);
    out.Commands = std::ssize(out.Folder("commands").Files());
    out.OutputStyles = std::ssize(out.Folder("output-styles").Files());
    // Counts hooks that can be parsed, including those for unknown events, which PluginHooks then
    // turns down.
    out.Hooks = std::ssize(readSmall<json::Entries<Hook>>(out, "hooks.json").Readable());
    return out;
}

using pluginsByName = std::map<std::string, Plugin>;

pluginsByName pluginsIn(const AgentFolder& root) {
    pluginsByName out;
    if (root.Path.empty()) return out;
    for (const auto& entry : entriesOf(root.Path)) {
        // Resolved before anything is read, so a link in a project that leads out of its workspace
        // is skipped.
        const auto folder = files::Confined(root.Within, files::Join(root.Path, entry.Name));
        if (!isFolder(folder)) continue;
        auto plugin = readPlugin(*folder, root.Within);
        // Of two plugins with one name in the same root, the one listed later stays. The plugin is
        // copied, since its name is the key in the same call.
        out.insert_or_assign(plugin.Name, plugin);
    }
    return out;
}

pluginsByName personsPlugins() { return pluginsIn(PersonsFolder("plugins")); }

pluginsByName projectsPlugins(const std::string& workspace) {
    const auto root = ProjectsFolder(workspace, "plugins");
    // Working in the home folder doesn't make the person's own plugins foreign.
    return files::IsSame(root.Path, PersonsFolder("plugins").Path) ? pluginsByName{} : pluginsIn(root);
}

}  // namespace

// Checks neither existence nor links; Within goes along for whoever reads the folder.
AgentFolder Plugin::Folder(std::string_view name) const { return {files::Join(Dir, name), Within}; }

std::vector<Plugin> LoadPlugins(const std::string& workspace) {
    auto found = projectsPlugins(workspace);
    // merge leaves keys that are already there untouched, so the project's plugins win. The order
    // of these two lines decides that.
    found.merge(personsPlugins());
    std::vector<Plugin> out;
    for (auto& [name, plugin] : found) out.push_back(std::move(plugin));
    return out;
}

std::vector<SlashCommand> PluginCommands(const std::string& workspace) {
    std::vector<SlashCommand> out;
    for (const auto& plugin : LoadPlugins(workspace)) {
        auto commands = ReadCommandFiles(plugin.Folder("commands"), "plugin:" + plugin.Name);
        std::ranges::stable_sort(commands, {}, &SlashCommand::Name);
        for (auto& command : commands) {
            // Added after sorting, which it can't upset, as the prefix is the same for the whole
            // plugin: "review" of "acme" becomes "acme:review".
            command.Name = plugin.Name + ":" + command.Name;
            out.push_back(std::move(command));
        }
    }
    return out;
}

std::vector<AgentFolder> PluginOutputStyleDirs(const std::string& workspace) {
    std::vector<AgentFolder> out;
    for (const auto& plugin : LoadPlugins(workspace)) out.push_back(plugin.Folder("output-styles"));
    return out;
}

// Unlike the style folders, a skills folder that is missing or leads out of the workspace is left
// out here.
std::vector<std::string> PluginSkillDirs(const std::string& workspace) {
    std::vector<std::string> out;
    for (const auto& plugin : LoadPlugins(workspace))
        if (auto folder = pathIn(plugin, "skills"); isFolder(folder)) out.push_back(*std::move(folder));
    return out;
}

Loaded<std::vector<Hook>> PluginHooks(const std::string& workspace) {
    Loaded<std::vector<Hook>> out;
    // A bad entry costs only itself: it becomes an error, and the plugin's other hooks are still
    // taken.
    auto add = [&](const pluginsByName& plugins, RuleSource source) {
        for (const auto& [name, plugin] : plugins) {
            for (auto& entry : readSmall<json::Entries<Hook>>(plugin, "hooks.json")) {
                if (!entry.Value) {
                    out.Errors.push_back(UnreadableHook("plugin " + name, entry));
                    continue;
                }
                auto& hook = *entry.Value;
                // Set from the side where the plugin was found, so that callers can tell the
                // project's hooks from the person's own.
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
