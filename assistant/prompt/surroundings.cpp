#include "assistant/prompt/surroundings.h"

#include <fmt/format.h>
#include <sys/utsname.h>

#include <algorithm>
#include <map>

#include "assistant/settings/git.h"
#include "assistant/settings/repository.h"
#include "base/files/folders.h"
#include "base/text_forms.h"
#include "config/environment.h"

namespace assistant {
namespace {

constexpr int listedLevels = 3;
constexpr std::size_t maxEntriesMet = 600;
constexpr std::size_t maxListedLines = 60;
constexpr std::size_t maxNamedLines = 150;  // with the folders that are only named
constexpr std::string_view skippedFolders[] = {"node_modules", "vendor", "__pycache__", "venv",
                                               "dist",         "build",  "target",      "Library"};

constexpr std::size_t maxStatusSize = 2000;
constexpr std::size_t maxCommitsSize = 4000;  // a commit's first line can be of any length

std::string humanSize(std::uint64_t bytes) {
    if (bytes < 1024) return fmt::format("{} B", bytes);
    if (bytes < 1024 * 1024) return fmt::format("{:.1f} KB", static_cast<double>(bytes) / 1024);
    return fmt::format("{:.1f} MB", static_cast<double>(bytes) / (1024 * 1024));
}

std::string lineOf(const std::string& root, const std::string& path, const files::Entry& entry) {
    const auto name = text::VisibleName(path);
    if (entry.IsFolder) return name + "/ (not listed)";
    const auto info = files::LStat(files::Join(root, path));
    return info ? fmt::format("{} ({})", name, humanSize(info->Size)) : name;
}

struct listing {
    std::map<std::string, std::string> Lines;  // by path
    std::vector<std::string> Top;              // the folders of the first level
    bool More = false;                         // something is not shown
};

// Level by level, so that one large sub-folder can't crowd out the files at the top.
void walk(const std::string& root, listing& out) {
    std::size_t met = 0;
    std::vector<std::string> folders{""};
    for (int level = 1; level <= listedLevels; level++) {
        std::vector<std::string> next;
        for (const auto& folder : folders) {
            const auto entries = files::ListAtMost(files::Join(root, folder));
            if (!entries) continue;
            for (const auto& entry : *entries) {
                if (++met > maxEntriesMet) {
                    out.More = true;
                    return;
                }
                if (entry.Name.starts_with('.') ||
                    (entry.IsFolder && text::IsOneOf(entry.Name, skippedFolders)))
                    continue;
                const auto path = files::Join(folder, entry.Name);
                if (entry.IsFolder && level == 1) out.Top.push_back(path);
                if (entry.IsFolder && level < listedLevels) {
                    next.push_back(path);
                    continue;
                }
                if (out.Lines.size() == maxListedLines) {
                    out.More = true;
                    return;
                }
                out.Lines[path] = lineOf(root, path, entry);
            }
        }
        std::ranges::sort(next);
        folders = std::move(next);
    }
}

// One that was not reached, or shows nothing, would seem not to be there: often it is the one that matters.
void nameTopFolders(listing& out) {
    for (const auto& folder : out.Top) {
        const auto within = folder + "/";
        const auto next = out.Lines.lower_bound(within);
        if (next != out.Lines.end() && next->first.starts_with(within)) continue;
        if (out.Lines.size() == maxNamedLines) {
            out.More = true;
            return;
        }
        out.Lines[within] = within + (out.More ? " (not listed)" : " (nothing to list)");
    }
}

std::string gitMainBranch(base::Context& ctx, const std::string& folder) {
    constexpr std::string_view origin = "origin/";
    const auto head = AskGit(ctx, folder, {"symbolic-ref", "--short", "refs/remotes/origin/HEAD"}).value_or("");
    if (!head.empty()) return head.substr(head.starts_with(origin) ? origin.size() : 0);
    for (const std::string name : {"main", "master"})
        if (AskGit(ctx, folder, {"rev-parse", "--verify", "--quiet", "refs/heads/" + name})) return name;
    return "";
}

std::string gitStatus(base::Context& ctx, const std::string& folder) {
    const std::string unknown = "(unknown: git status did not finish)";
    if (NamesGitFilter(ctx, folder).value_or(true)) return unknown;
    // A submodule has a configuration of its own, so git must not look at its files.
    const auto status =
        AskGit(ctx, folder, {"-c", "color.status=false", "status", "--short", "--ignore-submodules=dirty"});
    if (!status) return unknown;
    if (status->empty()) return "(clean)";
    if (status->size() <= maxStatusSize) return *status;
    return fmt::format("{}\n… (truncated: more files have changed; run `git status` to see them all)",
                       text::CutBytes(*status, maxStatusSize));
}

}  // namespace

std::string FolderListing(const std::string& folder) {
    // Nothing is said of a folder that can't be read: it need not be empty.
    if (text::Trim(folder).empty() || !files::ListAtMost(folder, 1)) return "";

    listing found;
    walk(folder, found);
    nameTopFolders(found);
    const auto& [lines, top, more] = found;
    if (lines.empty() && !more) return "The working directory is empty.";
    std::string out = "Files in the working directory (hidden ones and dependency folders left out):";
    for (const auto& [path, line] : lines) out += "\n" + line;
    return more ? out + "\n… and more not shown; list or search to see them" : out;
}

std::string GitContext(base::Context& ctx, const std::string& folder, std::chrono::seconds limit) {
    if (!IsGitRepository(folder)) return "";
    base::Context limited(ctx, limit);
    const auto branch = AskGit(limited, folder, {"rev-parse", "--abbrev-ref", "HEAD"}).value_or("");
    if (branch.empty()) return "";
    const auto mainBranch = gitMainBranch(limited, folder);
    const auto commits = AskGit(limited, folder, {"log", "--no-color", "--oneline", "-n", "5"}).value_or("");
    // Last, because it alone can use up all the time.
    const auto status = gitStatus(limited, folder);

    std::string out =
        "This is the git status of the working directory at the start of the conversation. It is a snapshot: "
        "it does not update as you work.\n";
    out += fmt::format("Current branch: {}\n", branch);
    if (!mainBranch.empty()) out += fmt::format("Main branch (usually the PR target): {}\n", mainBranch);
    out += "Status:\n" + status;
    if (!commits.empty()) out += fmt::format("\nRecent commits:\n{}", text::CutBytes(commits, maxCommitsSize));
    return out;
}

std::string OsVersionString() {
    utsname system{};
    if (::uname(&system) != 0) return "";
    return std::string(text::Trim(fmt::format("{} {}", system.sysname, system.release)));
}

std::string LoginShellName() {
    const auto shell = config::QuotedVar("SHELL");
    const auto name = files::Base(shell);
    return name == "." || name == "/" ? "" : std::string(name);
}

}  // namespace assistant
