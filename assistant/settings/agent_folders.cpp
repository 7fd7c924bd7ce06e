/*
 * Finds the Markdown folders of the person and of a project, and lists their files. ProjectsFolder
 * keeps the workspace in Within, and Files holds every path against it; PersonsFolder leaves
 * Within empty. A folder that can't be had becomes an empty Path, for which Files gives an empty
 * list instead of an error.
 */
#include "assistant/settings/agent_folders.h"

#include "base/files/confined.h"
#include "base/files/files.h"
#include "base/log.h"
#include "base/text.h"
#include "config/home.h"

namespace assistant {

std::vector<MarkdownFile> AgentFolder::Files() const {
    constexpr std::string_view extension = ".md";
    if (Path.empty() || !files::Confined(Within, Path)) return {};
    std::vector<MarkdownFile> out;
    for (const auto& entry : files::List(Path).value_or(std::vector<files::Entry>{})) {
        if (entry.IsFolder || !entry.Name.ends_with(extension)) continue;
        // Each file is checked by itself, since a link in a good folder can still lead out of the
        // workspace.
        if (auto path = files::Confined(Within, files::Join(Path, entry.Name)))
            out.push_back({entry.Name.substr(0, entry.Name.size() - extension.size()), *std::move(path)});
    }
    return out;
}

AgentFolder PersonsFolder(std::string_view name) {
    const auto folder = config::UserConfigDir();
    return {folder ? files::Join(*folder, name) : ""};
}

AgentFolder ProjectsFolder(const std::string& workspace, std::string_view name) {
    if (text::Trim(workspace).empty()) return {};
    return {files::Confined(workspace, files::Join(config::FolderName, name)).value_or(""), workspace};
}

void KeepFromGit(const std::string& folder, std::string_view patterns) {
    const auto path = files::Join(folder, ".gitignore");
    // LStat looks at a link itself, so even a dangling .gitignore link counts as present and
    // stays.
    if (files::LStat(path)) return;
    if (auto written = files::WriteAtomic(path, patterns); !written)
        base::log::Warn("git will see private files", {{"folder", folder}, {"error", written.error()}});
}

}  // namespace assistant
