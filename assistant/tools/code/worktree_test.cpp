#include <gmock/gmock.h>

#include "assistant/settings/git.h"
#include "assistant/tools/args/test_workspace.h"
#include "assistant/tools/code/code.h"
#include "testing/home.h"

namespace tools {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

struct repository : test::Workspace {
    repository() {
        base::Context ctx;
        Write("src/a", "a");
        EXPECT_TRUE(assistant::RunGit(ctx, Path(), {"init"}));
        EXPECT_TRUE(assistant::RunGit(ctx, Path(), {"add", "."}));
        EXPECT_TRUE(
            assistant::RunGit(ctx, Path(), {"-c", "user.name=a", "-c", "user.email=a@a", "commit", "-m", "a"}));
    }

    std::string Enter(std::string_view arguments) { return follow(*NewEnterWorktreeTool(), arguments); }
    std::string Exit(std::string_view arguments) { return follow(*NewExitWorktreeTool(), arguments); }

private:
    std::string follow(assistant::Tool& tool, std::string_view arguments) {
        const auto result = Execute(tool, test::Args(arguments));
        if (result && !result->Workspace.empty()) At.WorkingDir = result->Workspace;
        return result ? result->Content : result.error().Text();
    }
};

TEST(Worktree, MovesTheSessionThereAndBack) {
    const test::TemporaryHome home;
    repository app;
    EXPECT_THAT(app.Enter(R"({"branch":"feature/big"})"), StartsWith("Created worktree "));
    const auto worktree = app.At.WorkingDir;
    EXPECT_TRUE(files::IsSame(worktree, home.File(".kovowenlo/worktrees/work/feature/big")));
    EXPECT_THAT(app.Exit("{}"), HasSubstr("is kept for merging"));
    EXPECT_EQ(app.At.WorkingDir, app.Path());
    EXPECT_THAT(repository().Enter(R"({"branch":"feature/big"})"), HasSubstr("belongs to another repository"));

    EXPECT_THAT(app.Enter(R"({"branch":"feature/big"})"), StartsWith("Re-entered "));
    ASSERT_TRUE(files::Write(worktree + "/new", "not committed"));
    EXPECT_THAT(app.Exit(R"({"remove":true})"), StartsWith("git worktree remove "));
    ASSERT_TRUE(files::Remove(worktree + "/new"));
    EXPECT_THAT(app.Exit(R"({"remove":true})"), StartsWith("Removed the worktree "));
    EXPECT_FALSE(files::Exists(worktree));
    EXPECT_THAT(app.Enter(R"({"branch":"feature/big"})"), HasSubstr("already exists"));
}

TEST(Worktree, RefusesNamesThatGitOrThePathWouldMisread) {
    repository app;
    for (const std::string name : {"a/../../b", "-f", "a b", ".a"})
        EXPECT_THAT(app.Enter(R"({"branch":")" + name + "\"}"), HasSubstr("is not a usable branch name"));
    EXPECT_EQ(app.Enter(R"({"branch":"a","base":"HEAD~1"})"), "base \"HEAD~1\" is not a usable ref name");
}

TEST(Worktree, LeavingNeverWidensTheSession) {
    repository app;
    app.At.WorkingDir = app.File("src");
    EXPECT_THAT(app.Exit("{}"), StartsWith("Already in the main checkout"));
    app.At.WorkingDir = app.File("../downloaded");
    app.Write("../downloaded/a", "");
    EXPECT_THAT(app.Exit("{}"), StartsWith("not inside a git repository: "));
    app.Write("../downloaded/.git", "gitdir: ../work/.git\n");
    EXPECT_THAT(app.Exit("{}"), HasSubstr("is not a worktree of the repository"));
    EXPECT_EQ(app.At.WorkingDir, app.File("../downloaded"));
}

}  // namespace
}  // namespace tools
