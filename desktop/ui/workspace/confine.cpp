/*
 * Turns a path as the page sent it into one existing file of the workspace, or into a refusal that
 * says why. ConfineToWorkspace opens the workspace, makes the path relative and lets
 * locateWorkspaceFile look for it, from the most literal reading to the widest search. A guess is
 * accepted only when it is the single candidate. Content is then read through the opened view,
 * while the absolute path serves as a name.
 */
#include "desktop/ui/workspace/confine.h"

#include <fmt/format.h>

#include <algorithm>
#include <ranges>

#include "assistant/tools/args/workspace.h"
#include "base/files/folders.h"
#include "base/text.h"
#include "internal/pathmatch/pathmatch.h"
#include "net/url.h"

namespace ui {
namespace {

constexpr std::size_t mostDirs = 64;
constexpr pathmatch::SearchLimits searchLimits{
    .MaxDepth = 10, .MaxEntries = 200'000, .Timeout = std::chrono::milliseconds(1500), .MaxResults = 5};

// The path itself, or what it was meant to be.
std::optional<std::string> existing(const tools::Root& view, const std::string& workspace,
                                    const std::string& path) {
    if (view.Stat(path)) return path;
    const auto repaired = pathmatch::Correct(workspace, path);
    // A corrected spelling counts only if the view can see it too.
    return repaired && view.Stat(*repaired) ? repaired : std::nullopt;
}

std::vector<std::string> inConversationFolders(const tools::Root& view, const FileRequest& asked,
                                               const std::string& path) {
    std::vector<std::string> found;
    for (const auto& given : asked.Dirs | std::views::take(mostDirs)) {
        const auto folder = WithinWorkspace(asked.Workspace, text::Trim(given));
        if (text::Trim(given).empty() || !folder) continue;
        const auto candidate = existing(view, asked.Workspace, files::Join(*folder, path));
        // Two folders can lead to the same file, as "src" and "./src" do with "a.txt". Counted
        // twice, it would look ambiguous and be refused.
        if (candidate && !std::ranges::count(found, *candidate)) found.push_back(*candidate);
    }
    return found;
}

// Tries the path as sent, then cleaned or repaired, then below the conversation's folders, and
// last as the end of any path in the workspace. The first step that finds something decides, even
// if a later one would find more.
base::Result<std::string> locateWorkspaceFile(base::Context& ctx, const tools::Root& view,
                                              const FileRequest& asked, const std::string& relative) {
    // Before any cleaning, because cleaning "link/../a" to "a" can name a different file when link
    // is a symbolic link.
    if (view.Stat(relative)) return relative;
    const auto path = WithinWorkspace(asked.Workspace, relative);
    if (!path) return NotInWorkspace(asked.Path);
    if (const auto repaired = existing(view, asked.Workspace, *path)) return *repaired;

    const auto several = [&](std::string_view where, const std::vector<std::string>& paths) {
        return Refusal(404, fmt::format("{} matches several files {} ({}); ask for the full path", asked.Path,
                                        where, text::Join(paths, ", ")));
    };
    const auto used = inConversationFolders(view, asked, *path);
    if (used.size() > 1) return several("the conversation used", used);
    if (used.size() == 1) return used[0];

    const auto found = pathmatch::FindBySuffix(ctx, asked.Workspace, *path, searchLimits);
    if (found.Paths.empty()) return NotInWorkspace(asked.Path);
    if (found.Paths.size() > 1) return several("in the workspace", found.Paths);
    // A single hit proves nothing if the search stopped at one of its limits, since a second match
    // may lie in the part it did not reach. It is then named in the refusal but not opened.
    if (found.Complete) return found.Paths[0];
    return Refusal(404, fmt::format("{} was not found where this conversation worked, and the workspace is too "
                                    "large to be sure {} is the one meant; open it from Files",
                                    asked.Path, found.Paths[0]));
}

}  // namespace

FileRequest FileRequestOf(const Call& call) {
    FileRequest asked{call.TrimmedQuery("workspace"), call.TrimmedQuery("path")};
    // The key dir may be repeated, and the order is kept: only the first mostDirs are looked at
    // when a file is searched.
    for (const auto& [key, value] : net::Query::Parse(call.Request.Query))
        if (key == "dir") asked.Dirs.push_back(value);
    return asked;
}

base::Result<OpenedFile> WorkspaceFile::Open() const {
    auto file = View.OpenFile(Path);
    if (!file) return NotInWorkspace(AsSent);
    // Asked of the open descriptor and not of the path, so the answer describes the very file that
    // was opened, even if the name has been given to another since.
    const auto info = tools::StatAt(file->Number());
    if (!info || !info->IsRegular) return Refusal(400, "path is not a regular file");
    return OpenedFile{*std::move(file), *info};
}

base::Result<WorkspaceFile> ConfineToWorkspace(base::Context& ctx, const FileRequest& asked) {
    if (asked.Workspace.empty() || asked.Path.empty()) return Refusal(400, "workspace and path are required");
    auto view = TRY(OpenWorkspace(asked.Workspace));
    auto relative = tools::MeantPath(asked.Workspace, asked.Path);
    if (relative.starts_with('/')) {
        // An absolute path outside the workspace gives none, which becomes ".." and so meets the
        // refusal below.
        relative = WithinWorkspace(asked.Workspace, relative).value_or("..");
        if (relative.starts_with("..")) return Refusal(400, "path is outside the workspace");
    }
    auto path = TRY(locateWorkspaceFile(ctx, view, asked, relative));
    // Not cleaned: after a link, ".." leads elsewhere than it reads.
    auto absolute = fmt::format("{}/{}", TRY(files::Absolute(asked.Workspace)), path);
    return WorkspaceFile{std::move(view), std::move(path), std::move(absolute), asked.Path};
}

base::Result<std::string> ResolveWorkspaceFile(base::Context& ctx, const FileRequest& asked) {
    const auto file = TRY(ConfineToWorkspace(ctx, asked));
    // Opened only to have a missing, unreadable or irregular file refused; the caller gets the
    // name, not the open file.
    TRY(file.Open());
    return file.Absolute;
}

base::Result<tools::Root> OpenWorkspace(const std::string& workspace) {
    // A wrong folder is the request's mistake, 400; one that exists but cannot be opened is told
    // as 500.
    if (!files::IsFolder(workspace)) return Refusal(400, "workspace is not a directory");
    auto view = tools::Root::Open(workspace);
    if (!view) return Refusal(500, "could not open the workspace");
    return view;
}

base::Error NotInWorkspace(std::string_view path) {
    return Refusal(404, fmt::format("{} does not exist in the workspace", path));
}

std::optional<std::string> WithinWorkspace(const std::string& workspace, std::string_view path) {
    if (path.starts_with('/')) return tools::RelativeIfInside(workspace, path);
    auto clean = files::Clean(path);
    // Judged after cleaning: "a/../b" becomes "b" and stays, "a/../../b" becomes "../b" and is
    // refused. A name like "..b" is an ordinary one and passes.
    if (clean == ".." || clean.starts_with("../")) return std::nullopt;
    return clean;
}

}  // namespace ui
