// enter_worktree and exit_worktree: move the session into a checkout of its own, and back.
#include <fmt/format.h>
#include <re2/re2.h>

#include "assistant/settings/git.h"
#include "assistant/tools/args/arguments.h"
#include "assistant/tools/args/workspace.h"
#include "assistant/tools/code/code.h"
#include "base/text.h"
#include "config/home.h"

namespace tools {
namespace {

constexpr std::chrono::seconds gitLimit{60};

bool isUsableName(const std::string& name) { return RE2::FullMatch(name, "[A-Za-z0-9][A-Za-z0-9._/-]{0,120}"); }

base::Result<std::string> runGit(base::Context& ctx, const std::string& folder,
                                 const std::vector<std::string>& arguments) {
    base::Context limited(ctx, gitLimit);
    return assistant::RunGit(limited, folder, arguments);
}

// A folder that git names, absolute and with its links resolved.
base::Result<std::string> gitPath(base::Context& ctx, const std::string& folder, const std::string& which) {
    const auto path = TRY(runGit(ctx, folder, {"rev-parse", which}), "not inside a git repository");
    return CanonicalPath(path.starts_with('/') ? path : files::Join(folder, path));
}

base::Result<std::string> mainWorktreeRoot(base::Context& ctx, const std::string& folder) {
    const auto common = TRY(gitPath(ctx, folder, "--git-common-dir"));
    if (files::Base(common) == ".git") return std::string(files::Folder(common));
    // A submodule's lies inside its parent's ".git": the session must not be moved there.
    return gitPath(ctx, folder, "--show-toplevel");
}

base::Result<std::string> worktreeHome(const std::string& main, const std::string& branch) {
    return files::Resolve(
        fmt::format("{}/worktrees/{}/{}", TRY(config::HomeFolder()), files::Base(main), branch));
}

ToolResult movedTo(const std::string& folder, std::string text) {
    return {.Content = std::move(text), .WorkingDir = folder, .Workspace = folder};
}

class enterWorktreeTool : public Described, public Classifier, public AlwaysAsks {
public:
    enterWorktreeTool()
        : Described(
              "enter_worktree",
              "Create a git worktree on a new branch and move this session into it: every later file and "
              "shell operation happens there, and the user's main checkout stays untouched. Use it for "
              "large or risky changes worth isolating. Return with exit_worktree.",
              {"branch"},
              {{"branch", schema::String("The branch to create for the worktree, e.g. "
                                         "\"feature/big-refactor\". Reused if this session already "
                                         "created it.")},
               {"base", schema::String("The commit or branch to start from. Defaults to the current HEAD.")}}) {
    }

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        const auto branch = OptionalString(arguments, "branch");
        return {.Risk = Risk::Write,
                .Summary = "enter a new worktree on branch " + branch,
                .Warning =
                    "Creates a branch and a separate working directory; later changes land there, not "
                    "in the main checkout.",
                .Scope = branch};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext& at,
                                     const Arguments& arguments) override {
        const auto branch = TRY(RequiredString(arguments, "branch"));
        if (!isUsableName(branch) || branch.contains(".."))
            return base::Error(fmt::format("branch {} is not a usable branch name", text::Quote(branch)));
        const auto main = TRY(mainWorktreeRoot(ctx, TRY(WorkingDirAbs(at.WorkingDir))));
        const auto folder = TRY(worktreeHome(main, branch));
        if (gitPath(ctx, folder, "--show-toplevel") == folder) return reenter(ctx, main, branch, folder);

        std::vector<std::string> add{"worktree", "add", folder, "-b", branch};
        if (const auto base = OptionalString(arguments, "base"); !base.empty()) {
            if (!isUsableName(base))
                return base::Error(fmt::format("base {} is not a usable ref name", text::Quote(base)));
            add.push_back(base);
        }
        TRY(files::MakeFolders(TRY(config::HomeFolder()), config::HomeFolderMode));
        TRY(files::MakeFolders(std::string(files::Folder(folder))));
        TRY(runGit(ctx, main, add));
        return movedTo(folder, fmt::format("Created worktree {} on new branch {}. The session now works there; "
                                           "the main checkout at {} is untouched. Return with exit_worktree.",
                                           folder, branch, main));
    }

private:
    // Two repositories whose folders have one name share their place for worktrees.
    static base::Result<ToolResult> reenter(base::Context& ctx, const std::string& main,
                                            const std::string& branch, const std::string& folder) {
        if (TRY(gitPath(ctx, folder, "--git-common-dir")) != TRY(gitPath(ctx, main, "--git-common-dir")))
            return base::Error(folder + " belongs to another repository; choose another branch name");
        return movedTo(folder, fmt::format("Re-entered the existing worktree for {} at {}. Changes now land on "
                                           "that branch; exit_worktree returns to {}.",
                                           branch, folder, main));
    }
};

class exitWorktreeTool : public Described, public Classifier, public NeverConcurrent {
public:
    exitWorktreeTool()
        : Described("exit_worktree",
                    "Leave the current git worktree and return the session to the repository's main checkout. "
                    "The worktree and its branch are kept by default so the work can be merged; set remove to "
                    "true to discard a worktree whose changes are all committed or unwanted.",
                    {},
                    {{"remove", schema::Boolean("Also remove the worktree directory (the branch remains). "
                                                "Refused if it holds uncommitted changes.")}}) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        if (!OptionalBool(arguments, "remove")) return {.Summary = "return to the main checkout"};
        return {.Risk = Risk::Destructive,
                .Summary = "leave and remove the current worktree",
                .Warning = "The worktree directory is deleted; only committed work survives on its branch."};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext& at,
                                     const Arguments& arguments) override {
        const auto working = TRY(WorkingDirAbs(at.WorkingDir));
        const auto main = TRY(mainWorktreeRoot(ctx, working));
        // The checkout, not the working folder: this runs unasked, and must not widen a session that the person
        // began in a sub-folder to the whole repository.
        const auto current = TRY(gitPath(ctx, working, "--show-toplevel"));
        if (current == main) return ToolResult{.Content = "Already in the main checkout at " + main + "."};
        TRY(checkBelongs(ctx, main, current));
        if (!OptionalBool(arguments, "remove"))
            return movedTo(main, fmt::format("Back in the main checkout at {}. The worktree at {} is kept for "
                                             "merging.",
                                             main, current));
        TRY(runGit(ctx, main, {"worktree", "remove", current}));
        return movedTo(main,
                       fmt::format("Removed the worktree at {}; its branch remains. The session is back in "
                                   "{}.",
                                   current, main));
    }

private:
    // A downloaded folder's ".git" file can name any repository of the person's as its main checkout.
    static base::Result<> checkBelongs(base::Context& ctx, const std::string& main,
                                       const std::string& worktree) {
        constexpr std::string_view label = "worktree ";
        const auto listed = TRY(runGit(ctx, main, {"worktree", "list", "--porcelain"}));
        for (const auto line : text::Split(listed, "\n"))
            if (line.starts_with(label) && files::IsSame(std::string(line.substr(label.size())), worktree))
                return {};
        return base::Error(fmt::format("{} is not a worktree of the repository at {}", worktree, main));
    }
};

}  // namespace

std::shared_ptr<Tool> NewEnterWorktreeTool() { return std::make_shared<enterWorktreeTool>(); }
std::shared_ptr<Tool> NewExitWorktreeTool() { return std::make_shared<exitWorktreeTool>(); }

}  // namespace tools
