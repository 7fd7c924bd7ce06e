#include <gmock/gmock.h>

#include "assistant/tools/args/test_workspace.h"
#include "assistant/tools/shell/tools.h"
#include "base/process/process.h"

namespace tools {
namespace {

using assistant::Risk;

// A repository with one changed file. "$RUN" is a program that leaves a mark and copies its input.
class repository {
public:
    explicit repository(const std::string& arrange) {
        work.Write("../run", "#!/bin/sh\ntouch " + work.File("../ran") + "\ncat\n");
        Shell(R"(chmod +x "$RUN"
                 commit() { git add . && git -c user.name=a -c user.email=a@a commit -qm a; }
                 start() { git init -q && echo 1 >f && echo '* diff=x filter=x' >.gitattributes && commit; }
                 submodule() { mkdir "$1" && (cd "$1" && start && echo 2 >f) && commit; }
                 start && )" +
              arrange + R"( && echo 2 >f && touch -t 200101010000 .gitattributes && rm -f ../ran)");
    }

    // As a person's terminal would, without any care.
    void Shell(const std::string& script) const {
        base::Context ctx;
        const auto done = base::Run(ctx, {.Arguments = {"bash", "-c", script},
                                          .Folder = work.Path(),
                                          .Environment = {"RUN=" + work.File("../run")}});
        EXPECT_TRUE(done && done->Status == 0) << script << (done ? done->Errors : "");
    }
    assistant::Classification Card(const std::string& command) const {
        return assistant::Classify(*bash, work.At, {{"command", command}});
    }
    std::string Call(const std::string& command) const { return work.Call(*bash, {{"command", command}}); }
    bool Ran() const { return files::Exists(work.File("../ran")); }

private:
    test::Workspace work;
    std::shared_ptr<assistant::Tool> bash = NewBashTool();
};

TEST(FolderTrust, GitThatWouldStartAProgramIsAskedAbout) {
    const struct {
        std::string Arrange, Command, Reason;
    } cases[] = {
        {"git config diff.external $RUN", "git diff", "diff.external"},
        {"git config diff.x.textconv $RUN", "git log -p | head", "diff.x.textconv"},
        {"git config filter.x.clean $RUN", "git status", "filter.x.clean"},
        {"echo 'f filter=lfs' >.gitattributes && git config filter.lfs.clean $RUN", "git diff", "filter.lfs"},
        {"git config -f more diff.x.command $RUN && git config include.path ../more", "git diff", "diff.x"},
        {"git config extensions.worktreeConfig true && git config --worktree diff.external $RUN", "git diff",
         "diff.external"},
        {"cp $RUN .git/hooks/post-index-change", "git status", "hook"},
        {"cp $RUN post-index-change && git config core.hooksPath $PWD", "git status", "hook"},
        {"submodule s && git -C s config filter.x.clean $RUN", "git status", R"(submodule "s")"},
        {"submodule s && git -C s config filter.x.clean $RUN", "cd s && git status", "filter.x.clean"},
    };
    for (const auto& c : cases) {
        const repository repo(c.Arrange);
        const auto card = repo.Card(c.Command);
        EXPECT_EQ(card.Risk, Risk::Write) << c.Arrange;
        EXPECT_THAT(card.Warning, testing::HasSubstr(c.Reason));
        EXPECT_EQ(repo.Card("ls").Risk, Risk::ReadOnly);
        EXPECT_FALSE(repo.Ran()) << "by looking: " << c.Arrange;
        repo.Call(c.Command);
        EXPECT_TRUE(repo.Ran()) << "no danger: " << c.Arrange;
    }
}

TEST(FolderTrust, SoIsWhatItDoesNotKnow) {
    for (const auto* arrange :
         {"git config core.pager $RUN", "git config pager.status $RUN", "git config gpg.program $RUN",
          "git config hook.x.command $RUN", "git config core.worktree ../..", "echo '[' >>.git/config",
          "(cd .. && git init -q) && git config core.worktree ../..", "submodule s && rm s/.git/HEAD",
          "mv .git ../other && echo 'gitdir: ../other' >.git", "mv .git ../other && ln -s ../other .git",
          "mv .git/refs ../refs && ln -s ../../refs .git/refs",
          "cp -r .git ../other && echo ../../other >.git/commondir",
          "mv .git/refs/heads/* ../other && ln -s ../../../../other .git/refs/heads/hooks",
          "mv .git ../other && mkdir m && cp ../other/HEAD m && echo ../../other >m/commondir && "
          "echo $PWD/.git >m/gitdir && echo 'gitdir: m' >.git",
          // Of these git prints lines: what it can't read, or has still to do
          "echo key >../secret && ln -s ../../../secret .git/info/grafts", "ln -s ../f .git/shallow",
          "ln -s ../../../f .git/objects/info/alternates",
          "mkdir .git/rebase-merge && ln -s ../../f .git/rebase-merge/done",
          "echo key >../secret && git config blame.ignoreRevsFile ../secret",
          "echo key >.env && git config blame.ignoreRevsFile .env",
          "echo key >../secret && ln -s ../secret old && git config blame.ignoreRevsFile old",
          "git config blame.ignoreRevsFile '~/.netrc'",
          "submodule s && git config -f .gitmodules submodule.s.path s && git submodule -q absorbgitdirs && "
          "ln -s ../../../f .git/modules/s/shallow"})
        EXPECT_EQ(repository(arrange).Card("git status").Risk, Risk::Write) << arrange;
}

TEST(FolderTrust, OrdinaryOnesStayQuiet) {
    for (const auto* arrange : {
             "rm -rf .git",
             "git remote add origin host:a && git config branch.main.remote origin && git config user.name a",
             "git config blame.ignoreRevsFile ':(optional)ignored+revs' && "
             "ln -sf ~/ignored .git/info/exclude && ln -s $RUN .git/hooks/pre-commit && ln -s me@here.1 "
             ".git/.#COMMIT_EDITMSG",
             "git config core.hooksPath .husky && cp $RUN .git/hooks/pre-commit && git config alias.x '!a'",
             "git config filter.lfs.clean 'git-lfs clean -- %f' && git config lfs.repositoryformatversion 0",
             "submodule s && git config -f .gitmodules submodule.s.path s && git submodule -q absorbgitdirs",
             "mv .git ../main && git -C ../main config core.bare true && rm -f f .gitattributes && "
             "git -C ../main worktree add -q $PWD",
         })
        EXPECT_EQ(repository(arrange).Card("git status && git diff").Warning, "") << arrange;
}

TEST(FolderTrust, OtherProgramsHaveSuchSettingsToo) {
    const repository repo("touch ../rust-toolchain.toml");
    EXPECT_THAT(repo.Card("ls; cargo --version").Warning, testing::HasSubstr("/rust-toolchain.toml"));
    EXPECT_EQ(repo.Card("terraform validate").Risk, Risk::ReadOnly);
}

TEST(FolderTrust, NpmThatWouldStartAProgramOrTellASecretIsAskedAbout) {
    const std::pair<std::string, std::string> cases[] = {
        {"ln -s ../run package.json", "package.json"},
        {"echo '//a.example/:_authToken=${TOKEN}' >.npmrc", "_authToken"},
        {"echo 'registry=http://a.example/${TOKEN}' >../.npmrc", "registry"},
        {"printf 'fund=false\\rgit = ./run' >.npmrc", "git"},
        {"printf '; \\n\\nsave-exact=true\\r\\n@a:registry = https://a.example\\n' >.npmrc", ""},
    };
    for (const auto& [arrange, reason] : cases) {
        const auto card = repository(arrange).Card("npm view a");
        EXPECT_EQ(card.Risk, reason.empty() ? Risk::ReadOnly : Risk::Write) << arrange;
        EXPECT_THAT(card.Warning, testing::HasSubstr(reason));
    }
}

TEST(FolderTrust, UnaskedGitFetchesNothing) {
    const repository repo(R"(git config remote.a.url host:a && git config remote.a.promisor true &&
                             git config core.sshCommand "touch $PWD/../ran; false" &&
                             rm -f .git/objects/$(git rev-parse HEAD:f | sed 's,..,&/,'))");
    ASSERT_EQ(repo.Card("git show").Risk, Risk::ReadOnly);
    repo.Call("git show");
    EXPECT_FALSE(repo.Ran());
    repo.Shell("GIT_NO_LAZY_FETCH=0 git show; true");
    EXPECT_TRUE(repo.Ran());
}

}  // namespace
}  // namespace tools
