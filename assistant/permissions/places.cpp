#include "assistant/permissions/places.h"

#include <algorithm>

#include "base/files/files.h"
#include "base/text.h"

namespace assistant {
namespace {

bool liesInAny(const std::vector<std::string>& folders, const std::string& path) {
    return std::ranges::any_of(folders, [&](const std::string& folder) { return LiesIn(folder, path); });
}

bool isConfiguration(std::string_view path) {
    static constexpr std::string_view names[] = {
        ".git",       ".githooks", ".hg",       ".svn",      ".gitmodules",   ".gitconfig",
        ".kovowenlo", ".agents",   ".husky",    ".devin",    ".claude",       ".cursorrules",
        ".mcp.json",  ".vscode",   ".idea",     ".bashrc",   ".bash_profile", ".zshrc",
        ".zshenv",    ".profile",  ".zprofile", ".ripgreprc"};
    return std::ranges::any_of(text::Split(path, "/"),
                               [](std::string_view component) { return IsNamed(component, names); });
}

}  // namespace

Places::Places(const Permissions& permissions, const RealPath& realPath)
    : permissions(permissions),
      realPath(realPath),
      privateFiles(permissions, realPath),
      folders{permissions.Workspace} {
    folders.insert(folders.end(), permissions.Folders.begin(), permissions.Folders.end());
    std::erase(folders, "");
    for (const auto& folder : folders) realFolders.push_back(realPath(folder));
}

std::string Places::written(const std::string& path) const {
    return path.starts_with('/') || folders.empty() ? path : folders.front() + "/" + path;
}

std::string Places::Absolute(const std::string& path) const { return files::Clean(written(path)); }

std::vector<std::string> Places::LeadsTo(const std::string& path) const {
    std::vector<std::string> out{realPath(Absolute(path))};
    if (path.contains("..")) out.push_back(realPath(written(path)));
    return out;
}

std::vector<std::string> Places::AsUsed(const std::vector<std::string>& paths) const {
    std::vector<std::string> out;
    for (const auto& path : paths) {
        out.push_back(Absolute(path));
        std::ranges::move(LeadsTo(path), std::back_inserter(out));
    }
    return out;
}

bool Places::isInside(const std::string& path) const {
    return (liesInAny(folders, path) || liesInAny(realFolders, path)) &&
           std::ranges::all_of(LeadsTo(path), [&](const auto& real) { return liesInAny(realFolders, real); });
}

const std::string* Places::FirstOutside(const std::vector<std::string>& paths, Risk risk) const {
    const auto found = std::ranges::find_if_not(paths, [&](const auto& path) {
        return isInside(path) || (risk == Risk::ReadOnly && isOwnOutput(path));
    });
    return found == paths.end() ? nullptr : &*found;
}

bool Places::isOwnOutput(const std::string& path) const {
    return !permissions.Outputs.empty() &&
           std::ranges::all_of(LeadsTo(path), [outputs = realPath(permissions.Outputs)](const auto& real) {
               return LiesIn(outputs, real);
           });
}

// The part of the path below "worktrees/PROJECT/"; none when it doesn't lie in a worktree.
std::optional<std::string> Places::inWorktree(const std::string& path) const {
    if (permissions.OwnFolder.empty()) return std::nullopt;
    const auto worktrees = files::Join(permissions.OwnFolder, "worktrees");
    for (const auto& root : {worktrees, realPath(worktrees)}) {
        if (!path.starts_with(root + "/")) continue;
        if (const auto slash = path.find('/', root.size() + 1); slash != path.npos) return path.substr(slash);
    }
    return std::nullopt;
}

bool Places::isSensitive(const std::string& path, Risk risk) const {
    const auto full = Absolute(path);
    if (privateFiles.Of(full) == Privacy::Private) return true;
    if (risk == Risk::ReadOnly) return false;
    const auto isAt = [&, folded = text::Fold(full)](const std::string& place) {
        return !place.empty() && full.starts_with('/') &&
               (LiesIn(text::Fold(place), folded) || LiesIn(text::Fold(realPath(place)), folded));
    };
    if (std::ranges::any_of(permissions.Started, isAt)) return true;
    if (const auto below = inWorktree(full)) return isConfiguration(*below);
    return isConfiguration(path) || std::ranges::any_of(permissions.PersonsSettings, isAt);
}

// As it is named, or as its links lead.
template <typename Holds>
std::optional<std::string> Places::firstThat(const std::vector<std::string>& paths, Holds holds) const {
    for (const auto& path : paths) {
        if (holds(path)) return path;
        for (const auto& real : LeadsTo(path))
            if (real != Absolute(path) && holds(real)) return real;
    }
    return std::nullopt;
}

std::optional<std::string> Places::FirstSensitive(const std::vector<std::string>& paths, Risk risk) const {
    return firstThat(paths, [&](const std::string& path) { return isSensitive(path, risk); });
}

std::optional<std::string> Places::FirstHidden(const std::vector<std::string>& paths) const {
    return firstThat(
        paths, [&](const std::string& path) { return privateFiles.Of(Absolute(path)) == Privacy::Hidden; });
}

const std::string* Places::FirstAroundStarted(const std::vector<std::string>& paths) const {
    const auto holds = [&](const std::string& path) {
        return std::ranges::any_of(permissions.Started, [&](const std::string& file) {
            return std::ranges::any_of(LeadsTo(path), [&](const std::string& folder) {
                return LiesIn(text::Fold(folder), text::Fold(realPath(file)));
            });
        });
    };
    const auto found = std::ranges::find_if(paths, holds);
    return found == paths.end() ? nullptr : &*found;
}

std::vector<std::string> Places::ContentsOf(std::string_view content) const {
    const auto fixed = FixedPart(content);
    const auto path = Absolute(std::string(fixed));
    std::vector<std::string> out;
    for (const auto& each : {path, realPath(path)})
        out.push_back(!content.contains('*') ? LiteralContent(each)
                                             : (each == "/" ? "" : EscapeStars(each)) + "/" +
                                                   std::string(content.substr(fixed.size())));
    return out;
}

std::set<std::string> Places::KeptFromReading() const {
    std::set<std::string> out;
    for (const auto& rule : permissions.Rules) {
        const auto content = text::Trim(rule.Content);
        if (rule.Behavior == Behavior::Allow || content.empty() ||
            !text::EqualFold(text::Trim(rule.Tool), "read"))
            continue;
        out.emplace(content);
        for (auto& each : ContentsOf(content)) out.insert(std::move(each));
    }
    return out;
}

std::string_view FixedPart(std::string_view content) {
    const auto star = content.find('*');
    return star == content.npos ? content : content.substr(0, content.rfind('/', star) + 1);
}

bool LiesIn(const std::string& folder, const std::string& path) {
    if (folder.empty()) return false;
    const auto outer = files::Clean(folder);
    const auto inner = path.starts_with('/') ? files::Clean(path) : files::Join(outer, path);
    return inner == outer || inner.starts_with(outer == "/" ? outer : outer + "/");
}

}  // namespace assistant
