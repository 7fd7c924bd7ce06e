#include "assistant/tools/shell/folder_trust.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>
#include <climits>

#include "assistant/permissions/private_files.h"
#include "assistant/settings/git.h"
#include "base/files/files.h"
#include "base/process/process.h"
#include "base/text.h"
#include "config/environment.h"

namespace tools {
namespace {

using assistant::AskGit;

constexpr std::chrono::seconds lookLimit{5};
constexpr int maxSubmoduleDepth = 8;
constexpr std::size_t maxShownKey = 80;
constexpr std::size_t maxSettings = 1 << 16;
constexpr std::string_view nul{"\0", 1};

// Files that name or hold the compiler, the plug-ins or the version of itself that the program starts.
constexpr std::pair<std::string_view, std::string_view> namingPrograms[] = {
    {"cargo", ".cargo/config .cargo/config.toml rust-toolchain rust-toolchain.toml"},
    {"terraform", ".terraform"},
};

// git's commands that only read, and may fetch nothing, start nothing that stands in these. What an include
// brings in is listed, and judged, as the repository's own.
constexpr std::string_view harmlessSections[] = {
    "advice",    "alias",    "am",        "apply",     "author",     "blame",       "branch",     "checkout",
    "color",     "column",   "commit",    "committer", "credential", "difftool",    "extensions", "feature",
    "fetch",     "format",   "gc",        "gitflow",   "github",     "grep",        "gui",        "http",
    "i18n",      "include",  "includeif", "index",     "init",       "maintenance", "mergetool",  "pack",
    "pretty",    "protocol", "pull",      "push",      "rebase",     "receive",     "remote",     "rerere",
    "sendemail", "status",   "submodule", "tag",       "transfer",   "url",         "user",
};

// The harmless ones are listed, not the others: each new version of git brings more of those.
bool isHarmless(std::string_view key, std::string_view value) {
    static const RE2 harmlessKey(
        R"(core\.(abbrev|autocrlf|bare|commentchar|commitgraph|compression|editor|eol|excludesfile|filemode)"
        R"(|fscache|fsmonitor|hookspath|ignorecase|logallrefupdates|longpaths|multipackindex|precomposeunicode)"
        R"(|preloadindex|quotepath|repositoryformatversion|safecrlf|sharedrepository|sparsecheckout(cone)?)"
        R"(|sshcommand|symlinks|trustctime|untrackedcache|whitespace|worktree))"
        R"(|diff\.(algorithm|colormoved|context|ignoresubmodules|mnemonicprefix|noprefix|renamelimit|renames)"
        R"(|submodule|tool|.*\.xfuncname))"
        R"(|gpg\.(format|ssh\.allowedsignersfile)|log\.(date|decorate|follow|showsignature))"
        R"(|merge\.(conflictstyle|ff|renamelimit|tool))"
        R"(|filter\.lfs\.required|lfs\.(repositoryformatversion|url|(.*\.)?(access|locksverify)))",
        RE2::Latin1);
    static const RE2 largeFileFilter(
        R"(git-lfs (clean -- %f|smudge( --skip)? -- %f|filter-process( --skip)?))");
    return text::IsOneOf(key.substr(0, key.find('.')), harmlessSections) || RE2::FullMatch(key, harmlessKey) ||
           (key.starts_with("filter.lfs.") && RE2::FullMatch(value, largeFileFilter));
}

// The nearest one, from `start` upwards.
base::Result<std::string> folderWithGit(const std::string& start) {
    auto folder = TRY(files::Resolve(start));
    while (!files::LStat(folder + "/.git") && files::Folder(folder) != folder)
        folder = std::string(files::Folder(folder));
    return folder;
}

// "git blame" prints a line of the file that is to name the commits to pass over, if it is another one.
bool mayShowAnotherFile(std::string_view key, std::string value, const std::string& top, bool persons) {
    constexpr std::string_view optional = ":(optional)";
    if (key != "blame.ignorerevsfile") return false;
    if (value.starts_with(optional)) value.erase(0, optional.size());
    // A name that the person has set for all repositories is a file of this one.
    if (value.empty() || (persons && (value.starts_with('/') || value.starts_with('~')))) return false;
    const auto path = value.starts_with('/') ? value : files::Join(top, value);
    const auto real = files::Resolve(path).value_or(path);
    // "~" and "%(prefix)" stand for folders.
    return std::string_view("~%").contains(value.front()) || !files::IsInside(top, real) ||
           assistant::NamesCredentials(real);
}

base::Result<> checkConfiguration(base::Context& ctx, const std::string& folder) {
    const auto listed = TRY(AskGit(ctx, folder, {"config", "--list", "--show-scope", "-z"}));
    const auto fields = text::Split(listed, nul);
    const auto top = TRY(folderWithGit(folder));
    for (std::size_t at = 0; at + 1 < fields.size(); at += 2) {
        const auto entry = fields[at + 1], key = entry.substr(0, entry.find('\n'));
        const std::string value(entry.substr(std::min(key.size() + 1, entry.size())));
        const bool persons = fields[at] != "local" && fields[at] != "worktree";
        if ((!persons && !isHarmless(key, value)) || mayShowAnotherFile(key, value, top, persons))
            return base::Error(fmt::format("it sets {}", text::Quote(text::CutBytes(key, maxShownKey))));
    }
    return {};
}

// Looking at the working files refreshes the index.
base::Result<> checkHook(base::Context& ctx, const std::string& top) {
    const auto hook = TRY(AskGit(ctx, top, {"rev-parse", "--git-path", "hooks/post-index-change"}));
    if (files::Exists(hook.starts_with('/') ? hook : top + "/" + hook))
        return base::Error("it has a post-index-change hook");
    return {};
}

// "git log" would print the commits of a repository that the person keeps elsewhere; and of a file that isn't
// what it should be, the lines that it can't read. "git status" prints what a rebase has still to do.
base::Result<> checkLinks(const std::string& history) {
    static constexpr std::string_view harmless[] = {"/info/exclude", "/hooks", "/lfs", "/rr-cache"};
    std::vector<std::string> folders{"",      "/info",         "/objects",     "/objects/info",
                                     "/refs", "/rebase-apply", "/rebase-merge"};
    while (!folders.empty()) {
        const auto folder = std::move(folders.back());
        folders.pop_back();
        for (const auto& entry : files::List(history + folder).value_or(std::vector<files::Entry>{})) {
            auto path = folder + "/" + entry.Name;
            // One that leads nowhere is an editor's lock.
            if (entry.IsLink && !text::IsOneOf(path, harmless) && files::Exists(history + path))
                return base::Error(fmt::format("its history has a part outside of it ({})", entry.Name));
            if (entry.IsFolder && folder.starts_with("/refs")) folders.push_back(std::move(path));
        }
    }
    return {};
}

// A worktree and a submodule have their history elsewhere, but that names them in its turn.
base::Result<> checkHistory(base::Context& ctx, const std::string& top) {
    const auto own = top + "/.git";
    if (TRY(files::LStat(own)).IsFolder) {
        if (files::LStat(own + "/commondir"))
            return base::Error("its history has a part outside of it (commondir)");
        return checkLinks(own);
    }
    const auto history = TRY(AskGit(ctx, top, {"rev-parse", "--absolute-git-dir"}));
    const auto common = TRY(AskGit(ctx, top, {"rev-parse", "--path-format=absolute", "--git-common-dir"}));
    TRY(checkLinks(history));
    TRY(checkLinks(common));
    if (!files::IsInside(common, history)) return base::Error("its history lies somewhere else");
    const auto worktree = files::ReadRegular(history + "/gitdir", PATH_MAX).value_or("");
    if (files::IsSame(std::string(text::Trim(worktree)), own)) return {};
    TRY(AskGit(ctx, top, {"config", "--get", "core.worktree"}), "its history lies somewhere else");
    return {};
}

// git starts itself in each one that is checked out, whether ".gitmodules" names it or not.
base::Result<std::vector<std::string>> submodulesOf(base::Context& ctx, const std::string& top) {
    const auto listed = TRY(AskGit(ctx, top, {"ls-files", "--stage", "-z"}));
    std::vector<std::string> paths;
    for (const auto entry : text::Split(listed, nul)) {
        if (!entry.starts_with("160000 ")) continue;
        const std::string path(entry.substr(entry.find('\t') + 1));
        if (files::LStat(top + "/" + path + "/.git")) paths.push_back(path);
    }
    return paths;
}

base::Result<> checkRepository(base::Context& ctx, const std::string& folder, int depth) {
    if (depth > maxSubmoduleDepth) return base::Error("its submodules go too deep");
    TRY(checkConfiguration(ctx, folder));
    const auto found = AskGit(ctx, folder, {"rev-parse", "--show-toplevel"});
    if (!found && depth == 0) return ctx.Check();  // there are no working files

    // With "core.worktree" naming the home folder, "git diff" prints any file in it.
    const auto top = TRY(found);
    if (!files::IsSame(top, TRY(folderWithGit(folder))))
        return base::Error("its working files lie somewhere else");
    TRY(checkHistory(ctx, top));
    TRY(checkHook(ctx, top));
    for (const auto& path : TRY(submodulesOf(ctx, top)))
        TRY(checkRepository(ctx, top + "/" + path, depth + 1), "submodule " + text::Quote(path));
    return {};
}

// npm starts the git that its settings name, and sends what "${TOKEN}" stands for to the registry that they
// name.
base::Result<> checkPackageSettings(const std::string& path) {
    static const RE2 harmless(
        R"([#;].*|(audit|auto-install-peers|engine-strict|fund|hoist|ignore-scripts|legacy-peer-deps)"
        R"(|link-workspace-packages|lockfile|loglevel|node-linker|optional|package-lock|prefer-[a-z-]+|progress|public-hoist-pattern)"
        R"(|resolution-mode|save|save-[a-z-]+|shamefully-hoist|shared-workspace-lockfile|strict-peer-[a-z]+)"
        R"(|update-notifier|(@[\w.-]+:)?registry)(\[\])?\s*=[^$]*)");
    const auto settings = files::ReadRegular(path, maxSettings);
    if (!settings && settings.error().Is(base::ErrNotExist)) return {};
    const auto lines = text::ReplaceAll(TRY(settings), "\r", "\n");
    for (const auto line : text::Split(lines, "\n"))
        if (const auto entry = text::Trim(line); !entry.empty() && !RE2::FullMatch(entry, harmless))
            return base::Error(fmt::format("{} sets {}", path, text::Quote(entry.substr(0, entry.find('=')))));
    return {};
}

// asdf, mise: a program of the same name stands first on the search path, and starts the one that the folder's
// settings name.
bool isStandIn(std::string_view program) {
    const auto path = base::FindProgram(program);
    return path && path->contains("/shims/");
}

// Versions are harmless. "path:tools" is a folder's own program, and "_" brings in variables.
base::Result<> checkVersions(const std::string& folder) {
    static const RE2 leadsElsewhere(R"((?i)path|\\|\{\{|\b_\b)");
    for (const auto* name : {".tool-versions", "mise.toml", "mise.local.toml", ".mise.toml", ".mise.local.toml",
                             ".config/mise.toml"}) {
        const auto path = files::Join(folder, name);
        const auto versions = files::ReadRegular(path, maxSettings);
        if (!versions && versions.error().Is(base::ErrNotExist)) continue;
        if (RE2::PartialMatch(TRY(versions), leadsElsewhere))
            return base::Error(path + " names more than versions");
    }
    for (const auto* name : {"mise", ".mise", ".config/mise"})
        for (const auto* part : {"config.toml", "mise.toml", "config.local.toml", "conf.d"})
            if (const auto path = files::Join(folder, name) + "/" + part; files::LStat(path))
                return base::Error("there is " + path);
    return {};
}

// In the folder or above it. Those of the home folder are the person's own.
base::Result<> checkSettings(std::string_view program, const std::string& start) {
    const auto* naming =
        std::ranges::find(namingPrograms, program, [](const auto& entry) { return entry.first; });
    const bool isPackager = program == "npm", standsIn = isStandIn(program);
    if (naming == std::end(namingPrograms) && !isPackager && !standsIn) return {};
    const auto home = files::Home().value_or("/");
    for (auto folder = TRY(files::Resolve(start)); folder != "/" && !files::IsSame(folder, home);
         folder = std::string(files::Folder(folder))) {
        if (isPackager) {
            TRY(checkPackageSettings(files::Join(folder, ".npmrc")));
            // "npm view" prints the start of one that isn't what it should be.
            if (const auto info = files::LStat(files::Join(folder, "package.json")); info && info->IsLink)
                return base::Error("its package.json is a link");
        }
        if (standsIn) TRY(checkVersions(folder));
        if (naming == std::end(namingPrograms)) continue;
        for (const auto name : text::Words(naming->second))
            if (files::LStat(files::Join(folder, name)))
                return base::Error("there is " + files::Join(folder, name));
    }
    return {};
}

}  // namespace

base::Result<> CheckFolderStartsNothing(std::string_view program, const std::string& folder) {
    const auto start = folder.empty() ? "." : folder;
    if (program != "git") return checkSettings(program, start);
    base::Context always, ctx(always, lookLimit);
    return checkRepository(ctx, start, 0);
}

std::vector<std::string> CarefulGitEnvironment() {
    const std::pair<const char*, const char*> settings[] = {
        {"safe.bareRepository", "explicit"},
        {"core.fsmonitor", "false"},
        // These two go into submodules that only the history knows.
        {"diff.submodule", "short"},
        {"status.submoduleSummary", "false"},
    };
    // A partial clone and the large-file filter fetch what they miss, through commands that the repository
    // names.
    std::vector<std::string> environment{"GIT_ALLOW_PROTOCOL=none", "GIT_LFS_SKIP_SMUDGE=1"};
    auto count = text::Parse<unsigned>(config::Var("GIT_CONFIG_COUNT")).value_or(0);  // after the person's own
    for (const auto& [key, value] : settings) {
        environment.push_back(fmt::format("GIT_CONFIG_KEY_{}={}", count, key));
        environment.push_back(fmt::format("GIT_CONFIG_VALUE_{}={}", count++, value));
    }
    environment.push_back(fmt::format("GIT_CONFIG_COUNT={}", count));
    return environment;
}

}  // namespace tools
