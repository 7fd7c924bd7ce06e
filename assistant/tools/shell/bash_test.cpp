#include <fmt/format.h>
#include <gmock/gmock.h>
#include <unistd.h>

#include <csignal>
#include <thread>

#include "assistant/permissions/policy.h"
#include "assistant/saved_outputs.h"
#include "assistant/tool_output.h"
#include "assistant/tools/args/test_workspace.h"
#include "assistant/tools/shell/private_places.h"
#include "assistant/tools/shell/sandbox.h"
#include "assistant/tools/shell/test_processes.h"
#include "assistant/tools/shell/tools.h"
#include "config/home.h"
#include "net/server/server.h"
#include "testing/home.h"

namespace tools {
namespace {

using testing::AllOf;
using testing::Contains;
using testing::EndsWith;
using testing::HasSubstr;
using testing::IsSupersetOf;
using testing::Not;
using testing::Pair;
using testing::StartsWith;

struct Bash : testing::Test {
    // As the run does it: the next call starts where this one ended.
    std::string Shell(const std::string& command, bool sandbox = false) {
        const auto result = Work.Execute(*Tool, {{"command", command}, {"sandbox", sandbox}});
        if (!result) return "error: " + result.error().Text();
        if (!result->WorkingDir.empty()) Work.At.ShellDir = result->WorkingDir;
        return result->Content;
    }

    test::Workspace Work;
    std::shared_ptr<assistant::Tool> Tool = NewBashTool();
};

TEST_F(Bash, TellsOutputAndStatus) {
    test::Variable token("KOVOWENLO_GATEWAY_TOKEN", "secret"), key("KOVOWENLO_API_KEY", "secret");
    const std::pair<std::string, std::string> cases[] = {
        {"cat", "(no output)"},
        {"echo a; echo b >&2; false", "a\n\nstderr:\nb\n\n\nExit code: 1"},
        {"exit 3", "Exit code: 3"},
        {"\u00A0/bin/sh -c 'exit 4'", "Exit code: 4"},
        {"kill -9 $$", "Exit code: -1"},
        {R"(printf 'a\377b')", "a\uFFFDb"},
        {"set -C", "(no output)"},
        {"echo x$KOVOWENLO_GATEWAY_TOKEN$KOVOWENLO_API_KEY", "x\n"},
        {": " + std::string(3u << 20, 'x'),
         "error: the command is too long for this system; put the long text into a file with write, and name "
         "that file in the command"},
        {" ", "error: command parameter is required"},
        {std::string("echo a\0b", 8), "error: executing command: start bash: an argument holds a NUL byte"},
    };
    for (const auto& [command, want] : cases) EXPECT_EQ(Shell(command), want) << command;
    EXPECT_THAT(Shell("touch ran; cat ~/.ssh/id_rsa"), StartsWith("error: "));
    EXPECT_FALSE(files::Exists(Work.File("ran")));
}

TEST_F(Bash, ShowsKeysOnlyToProgramsThatNeedThem) {
    Shell("printf '#!/bin/sh\\necho ${GH_TOKEN}' > gh; printf '#!/bin/sh\\ncat' > jq; chmod +x gh jq");
    const test::Variable key("GH_TOKEN", "secret"), path("PATH", Work.Path() + ":/usr/bin:/bin");
    const std::pair<const char*, const char*> cases[] = {
        {"gh pr list", "secret\n"},
        {"cd . && gh issue list --search environment | grep -v x; echo \"exit: $?\"", "secret\nexit: 0\n"},
        {"git --version >/dev/null && gh pr list --json title | jq -r .[].title", "secret\n"},
        {"gh pr list --json title --jq env.GH_TOKEN", "hidden-by-kovo-wenlo\n"},
        {"gh pr list -qenv", "hidden-by-kovo-wenlo\n"},
        {"gh pr list | jq 'en''v'", "hidden-by-kovo-wenlo\n"},
        {"echo $GH_TOKEN", "hidden-by-kovo-wenlo\n"},
        {"gh pr list; printenv GH_TOKEN", "hidden-by-kovo-wenlo\nhidden-by-kovo-wenlo\n"},
    };
    for (const auto& [command, want] : cases) EXPECT_EQ(Shell(command), want) << command;
}

TEST_F(Bash, OfALongOutputBothEndsAreKeptAndAllIsSaved) {
    test::Variable temporary("TMPDIR", Work.Path());
    Work.At.Outputs = assistant::SavedOutputsFolder("chat");
    const auto ran =
        Work.Execute(*Tool, {{"command", "seq 100000; echo FAILED: 3 tests; echo careful >&2"}}).value();
    EXPECT_LT(ran.Content.size(), 210'000u);
    const auto told = assistant::ToolOutput("bash", ran).Within(assistant::ToolOutputLimit);
    EXPECT_THAT(told,
                AllOf(StartsWith("1\n2\n3\n"), HasSubstr("The complete output is saved at " + ran.SavedAt),
                      EndsWith("\n100000\nFAILED: 3 tests\n\nstderr:\ncareful\n")));
    EXPECT_FALSE(told.contains("…"));
    const auto saved = files::Read(ran.SavedAt).value();
    EXPECT_TRUE(saved.starts_with("1\n2\n") && saved.contains("\n50000\n") && saved.contains("careful\n"));
}

TEST_F(Bash, WhatOnlyATerminalUnderstandsIsLeftOut) {
    const std::pair<std::string, std::string> cases[] = {
        {R"(printf '\e[1;31mred\e[0m \e]0;title\ago\e(Bod\n')", "red good\n"},
        {R"(printf 'got  1%%\rgot 50%%\r'; sleep .05; printf 'got 100%%\ndone')", "got 100%\ndone"},
        {R"(printf '⠋ wait\r⠙ wait\r      \rready\n')", "ready\n"},
        {R"(printf 'Ann,1\rBob,2\rCid,3')", "Ann,1\nBob,2\nCid,3"},
        {R"(printf 'Ann 1%%\rBob 2%%\rCid 3%%')", "Ann 1%\nBob 2%\nCid 3%"},
        {R"(printf '2020,5%%\r2021,6%%\r')", "2020,5%\n2021,6%\r"},
        {R"(printf '1,024 12%% 1,1MB/s\r2,048 24%% 1,2MB/s\r')", "2,048 24% 1,2MB/s\r"},
        {R"(printf 'VAT;7%%\rVAT;19%%\r')", "VAT;7%\nVAT;19%\r"},
        {R"(printf ' 9  12k --:--\r99 1.2M  0:05\rok\n')", "99 1.2M  0:05\nok\n"},
        {R"(printf 'a\r\nb\r\n')", "a\r\nb\r\n"},
        {R"(printf '\e]0;never closed\nb\n')", "b\n"},
        {R"(printf 'ab\bc\n')", "ac\n"},
    };
    for (const auto& [command, want] : cases) EXPECT_EQ(Shell(command), want) << command;
}

TEST_F(Bash, GitOpensNoEditor) {
    const test::Variable editor("GIT_EDITOR", "false");  // vim would wait for keys
    const std::string git = "git -c user.name=a -c user.email=a@a commit --allow-empty -q";
    EXPECT_EQ(Shell("git init -q && " + git + " -m said && " + git + " --amend && git log --format=%s"),
              "said\n");
    EXPECT_THAT(Shell(git), HasSubstr("Aborting commit due to empty commit message."));
}

TEST_F(Bash, TheFolderCarriesOver) {
    const test::Variable before("OLDPWD", "/");
    EXPECT_THAT(Shell("cd -"), EndsWith("OLDPWD not set\n\n\nExit code: 1"));  // it has been nowhere yet
    EXPECT_EQ(Shell("mkdir sub; cd sub"),
              "(no output)\n\n[The shell is now in sub/ (inside the working directory); the next command "
              "starts there.]");
    EXPECT_EQ(Shell("cd /; exit"), "(no output)");
    EXPECT_THAT(
        Shell("true"),
        EndsWith("[This ran in sub/ (inside the working directory), where an earlier cd left the shell.]"));
    EXPECT_THAT(Shell("cd /"), EndsWith("[The shell is now in /; the next command starts there.]"));
    EXPECT_THAT(Shell("cd " + Work.Path()), EndsWith("[The shell is back in the working directory.]"));
}

TEST_F(Bash, ACallThatStayedDoesNotTakeTheShellBack) {
    Work.Write("sub/a", "");
    const auto start = [&](const char* command) { return Work.Execute(*Tool, {{"command", command}}); };
    const auto moved = start("cd sub && ls"), stayed = start("ls");  // side by side, since both only read
    EXPECT_THAT(moved->WorkingDir, EndsWith("/sub"));
    EXPECT_EQ(stayed->WorkingDir, "");
}

TEST_F(Bash, FindsItsWayBackFromAFolderThatIsGone) {
    Work.At.ShellDir = Work.File("gone");
    EXPECT_THAT(Shell("touch ran"),
                AllOf(HasSubstr("was not run"), EndsWith("back in the working directory.]")));
    EXPECT_EQ(Shell("ls"), "(no output)");
}

TEST_F(Bash, KillsChildrenThatHoldItsOutput) {
    EXPECT_EQ(Shell("sleep 300 & echo $! >pid"),
              "Error: command output pipes did not close after 1s. What it had left running was stopped. Use "
              "run_in_background for what keeps running.");
    EXPECT_TRUE(test::Ends(Work.Read("pid")));
}

TEST_F(Bash, TellsOfAChildThatHasDetachedItself) {
    EXPECT_THAT(Shell("setsid sleep 300 & echo $! >pid"), HasSubstr("has detached itself and still runs"));
    const auto pid = text::Parse<pid_t>(text::Trim(Work.Read("pid"))).value();
    EXPECT_EQ(::kill(pid, SIGKILL), 0);
}

TEST_F(Bash, EndsACommandThatPrintsWithoutEnd) {
    Tool = NewBashTool({.TimeLimit = std::chrono::milliseconds(300)});
    const auto told = Shell("yes");
    EXPECT_THAT(told, HasSubstr("Error: command timed out after 300ms, the longest"));
    EXPECT_LT(told.size(), 210'000u);
}

TEST_F(Bash, StopsWithTheRun) {
    base::Context ctx;
    std::jthread person([&] {
        test::Eventually([&] { return Work.Read("pid").ends_with('\n'); });
        ctx.Cancel();
    });
    EXPECT_EQ(
        Tool->Execute(ctx, Work.At, {{"command", "echo so far; sleep 300 & echo $! >pid; wait"}})->Content,
        "so far\n\n\nError: command was canceled");
    EXPECT_TRUE(test::Ends(Work.Read("pid")));
}

// Once the model read that the person had stopped it, and gave up.
TEST_F(Bash, IsNotStoppedByThePersonWhenTheProgramCloses) {
    base::Context ctx;
    ctx.Cancel(net::ErrServerClosed);
    EXPECT_THAT(Tool->Execute(ctx, Work.At, {{"command", "sleep 300"}})->Content,
                HasSubstr("the user has not stopped it"));
}

TEST_F(Bash, UnaskedGitRunsNoPlantedProgram) {
    const auto planted = Work.File("planted");
    ASSERT_EQ(Shell(fmt::format(
                  "git init -q . && git init -q --bare sub && for where in .git sub; do "
                  "git config -f $where/config core.fsmonitor 'touch {}; false'; done && "
                  "git config -f sub/config core.bare false && git config -f sub/config core.worktree .",
                  planted)),
              "(no output)");
    EXPECT_THAT(Shell("git status"), HasSubstr("No commits yet"));
    EXPECT_THAT(Shell("cd sub"), HasSubstr("now in"));
    EXPECT_THAT(Shell("git status"), HasSubstr("safe.bareRepository"));
    EXPECT_FALSE(files::Exists(planted));
    Shell("touch approved; git status");
    EXPECT_TRUE(files::Exists(planted));
}

TEST_F(Bash, TheSandboxLetsItLookAndNothingElse) {
    Work.Write("sub/f", "old");
    test::ScriptedServer server;
    const auto connect = "echo >/dev/tcp/" + text::ReplaceAll(server.Address(), ":", "/");
    ASSERT_EQ(Shell(connect), "(no output)");
    EXPECT_THAT(Shell("cd sub; cat f", true), StartsWith("old\n\n[The shell is now in sub/"));
    EXPECT_EQ(Work.Classify(*Tool, R"({"command":"rm f","sandbox":true})").Risk, assistant::Risk::ReadOnly);

    for (const auto* attempt : {"echo new >f", "rm f", "chmod 0 f", "mount -o remount,rw,bind / && echo new >f",
                                "unshare -Urm mount -o remount,rw,bind /", ": >>/proc/sys/kernel/core_pattern"})
        EXPECT_THAT(Shell(attempt, true), HasSubstr("Exit code")) << attempt;
    EXPECT_EQ(Work.Read("sub/f"), "old");
    EXPECT_THAT(Shell(connect, true), HasSubstr("socket: Operation not permitted"));
    EXPECT_THAT(Shell(R"(perl -e 'print socketpair(A, B, 1, $_, 0) ? "y" : "n" for 1, 2, 3')", true),
                StartsWith("ynn"));
    // "go list" ends where it can't write down what it has found.
    EXPECT_THAT(Shell("mkdir $GOCACHE && echo found >$GOCACHE/a && cat $GOCACHE/a # go list", true),
                StartsWith("found"));
}

TEST_F(Bash, TheSandboxHidesWhatOtherChatsHavePrinted) {
    test::Variable temporary("TMPDIR", Work.Path());
    std::string files;
    for (const auto* chat : {"mine", "other"}) {
        Work.At.Outputs = assistant::SavedOutputsFolder(chat);
        Shell("seq 100000; echo of " + std::string(chat));
        files += " " + Work.At.Outputs + "/*";
    }
    Work.At.Outputs = assistant::SavedOutputsFolder("mine");
    EXPECT_THAT(Shell("eval tail -qn1" + files, true),
                AllOf(HasSubstr("of mine"), Not(HasSubstr("of other\n"))));
}

// The sandbox refuses to hide what has gone by then, and runs nothing. So our folder is hidden as one, but for
// what programs need.
TEST_F(Bash, FilesThatAreJustBeingWrittenAreNotHiddenOneByOne) {
    const auto own = config::HomeFolder().value();
    for (const auto* name : {".usage.json.a1B2c3.tmp", "skills/a/run.sh"})
        ASSERT_TRUE(files::WriteAtomic(files::Join(own, name), "{}"));
    base::Context ctx;
    EXPECT_THAT(VisiblePlaces(ctx, Work.At).value(),
                IsSupersetOf({Pair(own, false), Pair(own + "/skills", true)}));
    EXPECT_THAT(Shell("eval ls -A " + own, true), StartsWith("hidden-in-the-sandbox\nskills\n"));
}

TEST_F(Bash, TheCachesOfAHomeFolderBehindALinkAreNotLookedThrough) {
    for (const auto* path : {"home/.npmrc", "home/.cache/a/.npmrc"}) Work.Write(path, "");
    ASSERT_EQ(::symlink(Work.File("home").c_str(), Work.File("link").c_str()), 0);
    const test::Variable home("HOME", Work.File("link"));
    Work.At.WorkingDir = Work.File("link");
    base::Context ctx;
    EXPECT_THAT(VisiblePlaces(ctx, Work.At).value(), AllOf(Contains(Pair(EndsWith("home/.npmrc"), false)),
                                                           Not(Contains(Pair(EndsWith("a/.npmrc"), false)))));
}

// More places than it can hide, and it runs nothing.
TEST_F(Bash, TheSandboxHidesAFolderOfARuleAsOne) {
    const assistant::Policy policy(
        assistant::Mode::Default, Work.Path(),
        {{.Behavior = assistant::Behavior::Deny, .Tool = "read", .Content = "data/**"}});
    Work.At.Policy = &policy;
    for (int i = 0; i < 60; i++) Work.Write(fmt::format("data/{}", i), "kept");
    base::Context ctx;
    EXPECT_THAT(VisiblePlaces(ctx, Work.At).value(), Contains(Pair(EndsWith("/data"), false)));
}

TEST_F(Bash, WithoutASandboxNothingRunsUnasked) {
    test::Variable path("PATH", Work.Path());
    constexpr auto call = R"({"command":"touch f","sandbox":true})";
    for (const auto& tool : {Tool, NewBashTool({.DisableSandbox = true})}) {
        EXPECT_THAT(tool->Schema().Parameters.String(), Not(HasSubstr("sandbox")));
        EXPECT_NE(Work.Classify(*tool, call).Risk, assistant::Risk::ReadOnly);
    }
    EXPECT_THAT(Work.Call(*Tool, call), StartsWith("error: sandboxing is not available on this platform"));
}

TEST(SandboxProfile, NamesWhatMayBeWritten) {
    EXPECT_THAT(SandboxProfile({.Workspace = "/w", .Writable = {" ", R"(/a"\b)"}}).value(),
                EndsWith("dtracehelper\"))\n"
                         R"((allow file-write* (literal "/a\"\\b")))"
                         "\n(deny network*)\n"));
    EXPECT_THAT(SandboxProfile({.Scratch = "/s", .Visible = {{"/h/.ssh", false}, {"/h/.ssh/a", true}}}).value(),
                EndsWith("(deny file-read-data (subpath \"/h/.ssh\"))\n(allow file-read-data (subpath "
                         "\"/h/.ssh/a\"))\n(allow file-write* (subpath \"/s\"))\n"
                         "(deny network*)\n"));
    test::Variable temporary("TMPDIR", "/private/tmp");
    EXPECT_THAT(SandboxProfile({.Mode = SandboxMode::WorkspaceWrites, .Workspace = "/w"}).value(),
                EndsWith("(subpath \"/w\"))\n(allow file-write* (subpath \"/private/tmp\"))\n"
                         "(allow file-write* (subpath \"/private/var/tmp\"))\n(deny network*)\n"));
    EXPECT_FALSE(SandboxProfile({.Mode = SandboxMode::WorkspaceWrites}));
}

}  // namespace
}  // namespace tools
