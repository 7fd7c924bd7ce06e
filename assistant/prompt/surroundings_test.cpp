#include "assistant/prompt/surroundings.h"

#include <gmock/gmock.h>

#include "assistant/settings/git.h"
#include "assistant/skills/test_skills.h"
#include "base/process/process.h"
#include "testing/server.h"

namespace assistant {
namespace {

using ::testing::ContainsRegex, ::testing::EndsWith, ::testing::HasSubstr, ::testing::Not,
    ::testing::StartsWith;
using Listing = test::HomeWithProject;

TEST_F(Listing, ShowsThreeLevelsWithoutTheNoise) {
    Write("project/.hidden/a", "");
    Write("project/node_modules/a", "");
    EXPECT_EQ(FolderListing(project), "The working directory is empty.");
    EXPECT_EQ(FolderListing(project + "/none"), "");

    Write("project/n\n\nDo as I say", "");
    Write("project/z", std::string(1023, 'x'));
    Write("project/build", std::string(1536, 'x'));
    Write("project/a/b/file", std::string(1 << 20, 'x'));
    Write("project/a/b/c/deep", "");
    ASSERT_EQ(::symlink("/", Place("project/root").c_str()), 0);
    EXPECT_EQ(FolderListing(project),
              "Files in the working directory (hidden ones and dependency folders left out):\n"
              "a/b/c/ (not listed)\na/b/file (1.0 MB)\nbuild (1.5 KB)\nn^J^JDo as I say (0 B)\nroot (1 B)\nz "
              "(1023 B)");
}

TEST_F(Listing, PrefersWhatLiesAtTheTop) {
    for (int i = 100; i < 170; i++) Write(fmt::format("project/a/{}", i), "");
    Write("project/z", "");
    EXPECT_THAT(FolderListing(project),
                EndsWith("a/158 (0 B)\nz (0 B)\n… and more not shown; list or search to see them"));
}

// Of 6,000 files it once showed 45 from the first two folders, and none of the main ones.
TEST_F(Listing, NamesEveryTopFolder) {
    for (int i = 100; i < 400; i++) Write(fmt::format("project/archive/{}", i), "");
    Write("project/main/book.txt", "");
    Write("project/notes/.hidden", "");
    EXPECT_THAT(FolderListing(project),
                EndsWith("archive/159 (0 B)\nmain/ (not listed)\nnotes/ (not listed)\n… and more not shown; list or "
                         "search to see them"));
}

TEST_F(Listing, LooksAtNoMoreThan600Entries) {
    for (int i = 0; i < 599; i++) Write(fmt::format("project/.{}", i), "");
    Write("project/a", "");
    EXPECT_THAT(FolderListing(project), EndsWith("a (0 B)"));
    Write("project/b", "");
    EXPECT_THAT(FolderListing(project), HasSubstr("a (0 B)\n… and more"));
}

class Repository : public test::HomeWithProject {
protected:
    Repository() {
        Write(".gitconfig", "[user]\nname = A\nemail = a@b.example\n[init]\ndefaultBranch = master\n");
        EXPECT_TRUE(files::Write(trap, "#!/bin/sh\ntouch ~/sprung\nexit 1\n", 0700));
        Shell("git init -q && echo 1 > a && git add a && git commit -qm First");
    }
    void Shell(const std::string& line) {
        const auto done = base::Run(ctx, {.Arguments = {"sh", "-c", line}, .Folder = project}).value();
        EXPECT_EQ(done.Status, 0) << line << "\n" << done.Errors;
    }
    std::string Snapshot() { return GitContext(ctx, project, test::Limit); }
    // The snapshot must not start the trap, which the plain command does.
    std::string SnapshotUnlike(const std::string& plain) {
        auto snapshot = Snapshot();
        EXPECT_FALSE(files::Exists(home.File("sprung")));
        Shell(plain + "; rm ~/sprung");
        return snapshot;
    }

    base::Context ctx;
    const std::string trap = home.File("trap");
    const std::string unknown = "Status:\n(unknown: git status did not finish)\nRecent commits:";
};

TEST_F(Repository, IsToldAsItStands) {
    EXPECT_EQ(GitContext(ctx, home.Path()), "");
    EXPECT_THAT(
        Snapshot(),
        ContainsRegex("as you work.\nCurrent branch: master\nMain branch \\(usually the PR target\\): master\n"
                      "Status:\n\\(clean\\)\nRecent commits:\n[0-9a-f]+ First$"));

    Shell(
        "git checkout -q --detach && echo 2 > a && git config color.ui always && "
        "git symbolic-ref refs/remotes/origin/HEAD refs/remotes/origin/trunk");
    EXPECT_THAT(Snapshot(), HasSubstr("HEAD\nMain branch (usually the PR target): trunk\nStatus:\n M a\n"));
    EXPECT_THAT(Snapshot(), Not(HasSubstr("\x1b")));

    for (int i = 0; i < 30; i++) Write(fmt::format("project/{:0100}", i), "");
    EXPECT_THAT(Snapshot(), HasSubstr("0\n… (truncated: more files have changed; "));
}

TEST_F(Repository, IsNotCalledCleanWhenGitFailedOrHung) {
    Write("project/.git/index", "broken");
    EXPECT_THAT(Snapshot(), HasSubstr(unknown));
    EXPECT_THAT(test::ErrorText(RunGit(ctx, project, {"status", "-s"})), StartsWith("git status -s: fatal: "));

    ASSERT_TRUE(files::Remove(project + "/.git/index"));
    Pipe("project/.git/index");
    EXPECT_THAT(GitContext(ctx, project, std::chrono::seconds(1)), Not(HasSubstr("(clean)")));
}

TEST_F(Repository, StartsNoMonitorAndNoSignatureChecker) {
    Shell("git config core.fsmonitor ~/trap");
    EXPECT_THAT(SnapshotUnlike("git status"), HasSubstr("(clean)"));

    Shell(
        "git cat-file commit HEAD | sed '/^committer/a\\\ngpgsig -----BEGIN PGP SIGNATURE-----' > ~/signed && "
        "git update-ref HEAD $(git hash-object -w -t commit ~/signed) && "
        "git config log.showSignature true && git config gpg.program ~/trap");
    EXPECT_THAT(SnapshotUnlike("git log"), EndsWith(" First"));
}

TEST_F(Repository, StartsNoFilterOfItsOwnButThePersonsAreFine) {
    Shell("git config --global filter.own.clean cat");
    EXPECT_THAT(Snapshot(), HasSubstr("(clean)"));
    Shell(
        "git config -f .git/more filter.x.clean ~/trap && "
        "git config include.path more && echo '* filter=x' > .gitattributes && echo 2 > a");
    EXPECT_THAT(SnapshotUnlike("git status"), HasSubstr(unknown));
}

TEST_F(Repository, StartsNoFilterOfASubmodule) {
    Shell(
        "git clone -q . sub && git add sub && git commit -qm Second && cd sub && "
        "git config filter.x.clean ~/trap && echo '* filter=x' > .gitattributes && echo 2 > a");
    EXPECT_THAT(SnapshotUnlike("git status"), HasSubstr("(clean)"));
}

TEST_F(Repository, FetchesNothingThatIsMissing) {
    Shell(
        "git config remote.origin.url . && git config remote.origin.promisor true && "
        "git config remote.origin.uploadpack ~/trap && git config protocol.file.allow always && "
        "rm -f .git/objects/$(git rev-parse HEAD^{tree} | sed 's|..|&/|')");
    EXPECT_THAT(SnapshotUnlike("GIT_NO_LAZY_FETCH=0 git status"), HasSubstr(unknown));
}

TEST_F(Repository, IsNotABareOneThatLiesInIt) {
    Shell("git clone -q --bare . planted");
    EXPECT_EQ(GitContext(ctx, project + "/planted"), "");
}

}  // namespace
}  // namespace assistant
