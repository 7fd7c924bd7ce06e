/*
 * Runs real shells and system tools to check how programs are run to their end, started detached,
 * found on the path and driven through a pseudo-terminal. Tests that expect a result build options
 * with shell, adjust a few fields and go through run, which records an error as a test failure;
 * tests of errors call base::Run themselves. Where a process is meant to stay behind, the shell
 * prints its pid and isRunning looks it up under /proc, so the order matters: the pid must have
 * been read before anything is asked about it.
 */
#include "base/process/process.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <signal.h>
#include <unistd.h>

#include "base/descriptor.h"
#include "base/files/files.h"
#include "base/text.h"
#include "testing/home.h"
#include "testing/server.h"

namespace base {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

ProcessOptions shell(std::string command) { return {.Arguments = {"sh", "-c", std::move(command)}}; }

// After a failed run the failure is recorded and a result with Status -1 comes back, so the test
// goes on to its comparisons instead of reading a value that is absent.
ProcessResult run(const ProcessOptions& options) {
    Context ctx;
    auto result = base::Run(ctx, options);
    EXPECT_TRUE(result) << result.error().Text();
    return result.value_or(ProcessResult{.Status = -1});
}

bool isRunning(pid_t pid) {
    // A killed orphan stays a while as a zombie when nobody collects it.
    auto state = files::Read(fmt::format("/proc/{}/stat", pid));
    // The state letter follows the command name in parentheses, as in "123 (sleep) Z 1". A stat
    // file that cannot be read counts as not running, since the process is gone.
    return state && state->find(") Z") == state->npos;
}

struct Process : testing::Test {
    test::TemporaryHome home;
};

TEST_F(Process, TellsOutputErrorsAndStatus) {
    auto options = shell("cat; echo \"$NAME\" >&2; pwd >&2; exit 130");
    options.Input = "in";
    options.Folder = "/";
    // The name ends at the first "=", so NAME gets the value "a=b".
    options.Environment = {"NAME=a=b"};
    auto result = run(options);
    EXPECT_EQ(result.Output, "in");
    EXPECT_EQ(result.Errors, "a=b\n/\n");
    // A program killed by SIGINT would give 128 + 2 = 130 as well; the Signal of 0 below tells
    // this ordinary exit from that.
    EXPECT_EQ(result.Status, 130);
    EXPECT_EQ(result.Signal, 0);

    result = run(shell("kill -TERM $$"));
    EXPECT_EQ(result.Signal, SIGTERM);
    EXPECT_EQ(result.Status, 128 + SIGTERM);

    options = shell("echo a; echo b >&2; echo c");
    // With one joined stream the lines must come in the order they were written, which two streams
    // read separately could not promise.
    options.JoinErrors = true;
    EXPECT_EQ(run(options).Output, "a\nb\nc\n");
}

TEST_F(Process, GetsDescriptorsInTheirOrderAndLosesNamedVariables) {
    ASSERT_TRUE(files::Write(home.File("a"), "a") && files::Write(home.File("b"), "b"));
    const Descriptor a(::open(home.File("a").c_str(), O_RDONLY | O_CLOEXEC));
    const Descriptor b(::open(home.File("b").c_str(), O_RDONLY | O_CLOEXEC));
    auto options = shell("cat <&3; cat <&4; echo ${HOME-unset}");
    // The position in this list decides the new number: b becomes 3 and a becomes 4. If a is 3 and
    // b is 4 here, the two must swap, and copying b straight to 3 would overwrite a before it was
    // passed on.
    options.Descriptors = {b.Number(), a.Number()};
    // An entry without "=" removes the variable, so ${HOME-unset} falls back to "unset".
    options.Environment = {"HOME"};
    EXPECT_EQ(run(options).Output, "baunset\n");
}

TEST_F(Process, NeverSeesArgumentsAsShellText) {
    // printf repeats its format for each further argument, so the bars show where one argument
    // ends and the next begins.
    EXPECT_EQ(run({.Arguments = {"printf", "%s|", "$HOME", "a b", "'; exit"}}).Output, "$HOME|a b|'; exit|");
}

TEST_F(Process, MovesMuchDataBothWays) {
    // Far more than a pipe holds. If the input were written to its end before any output was read,
    // tee would block on its full output and both sides would wait forever.
    std::string much(3'000'000, 'x');
    auto both = shell("tee /dev/stderr");
    both.Input = much;
    auto result = run(both);
    EXPECT_EQ(result.Output.size(), much.size());
    EXPECT_EQ(result.Errors.size(), much.size());
    both.OutputLimit = 1000;
    result = run(both);
    EXPECT_EQ(result.Output.size(), 1000u);
    EXPECT_TRUE(result.Truncated);
    // Output beyond the limit is dropped, yet tee still ends normally instead of failing on a
    // stream closed early.
    EXPECT_EQ(result.Status, 0);
}

TEST_F(Process, SurvivesAProgramThatIgnoresItsInput) {
    // The shell closes its input without reading it, so the megabyte cannot be delivered. That
    // must neither fail the run nor lose the output.
    auto deaf = shell("exec <&-; echo done");
    deaf.Input = std::string(1'000'000, 'x');
    EXPECT_EQ(run(deaf).Output, "done\n");
}

TEST_F(Process, LeavesGrandchildrenThatHoldTheOutput) {
    // The sleep inherits the shell's output and holds it open for 1000 seconds after the shell has
    // ended. Grace limits how long the run waits for that output to close.
    auto options = shell("sleep 1000 & echo $!");
    options.Grace = 50ms;
    auto result = run(options);
    EXPECT_TRUE(result.Abandoned);
    EXPECT_EQ(result.Status, 0);
    auto grandchild = text::Parse<pid_t>(text::Trim(result.Output)).value();
    EXPECT_TRUE(isRunning(grandchild));
    // The run left it alive on purpose, so the test has to clear it away.
    kill(grandchild, SIGKILL);
}

TEST_F(Process, LeadsASessionSoThatOurTerminalIsOutOfItsReach) {
    // The sixth field of stat is the session's id, which equals the process's own pid only in the
    // leader of a session. Cutting at spaces works because the command name has none.
    EXPECT_EQ(run(shell("test $(cut -d' ' -f6 /proc/$$/stat) = $$")).Status, 0);
}

TEST_F(Process, KillsTheWholeGroupWhenItsTimeIsUp) {
    Context limited;
    std::string said;
    auto options = shell("sleep 1000 & echo $!; wait");
    // Cancelling with ErrDeadline at the first output stands in for a clock, so the grandchild's
    // pid is known to have been printed before the time is up.
    options.OnOutput = [&](std::string_view piece) {
        said += piece;
        limited.Cancel(ErrDeadline);
    };
    auto result = base::Run(limited, options);
    ASSERT_FALSE(result);
    EXPECT_TRUE(result.error().Is(ErrDeadline));
    auto grandchild = text::Parse<pid_t>(text::Trim(said)).value();
    // The grandchild is not ours to wait for, so its end can only be polled.
    EXPECT_TRUE(test::Eventually([&] { return !isRunning(grandchild); }));
}

TEST_F(Process, KeepsWhatAProgramSaidBeforeItsTimeWasUp) {
    Context ctx;
    Context limited(ctx, 3s);  // the shell must have ended by then
    auto options = shell("sleep 1000 & echo said; exit 2");
    // Longer than the deadline, so it is the deadline that ends the wait for the output held by
    // sleep. As the shell itself has ended by then, that gives an abandoned result and not an
    // error.
    options.Grace = 1h;
    const auto result = base::Run(limited, options);
    ASSERT_TRUE(result);
    EXPECT_EQ(result->Status, 2);
    EXPECT_EQ(result->Output, "said\n");
    EXPECT_TRUE(result->Abandoned);
}

TEST_F(Process, StopsWhenCancelled) {
    Context ctx;
    auto options = shell("echo ready; sleep 1000");
    options.OnOutput = [&](std::string_view) { ctx.Cancel(Error("enough")); };
    auto result = base::Run(ctx, options);
    ASSERT_FALSE(result);
    EXPECT_TRUE(result.error().Is(ErrCancelled));
    EXPECT_EQ(result.error().Text(), "enough");
    // The context stays cancelled, so a second run with it must fail too.
    EXPECT_FALSE(base::Run(ctx, shell("echo never")));
}

TEST_F(Process, HandsDownNeitherFilesNorSignals) {
    // F_DUPFD gives the lowest free number from 77 up and leaves close-on-exec off, so the shell
    // would inherit it unless it is closed on the way.
    int file = open("/etc/passwd", O_RDONLY), leaking = fcntl(file, F_DUPFD, 77);
    // An ignored signal stays ignored across exec, so without a reset the shell would survive its
    // own kill and Signal would be 0.
    auto before = signal(SIGPIPE, SIG_IGN);
    auto result = run(shell(fmt::format("test -e /proc/$$/fd/{} && echo leaked; kill -PIPE $$", leaking)));
    signal(SIGPIPE, before);
    close(leaking);
    close(file);
    EXPECT_EQ(result.Output, "");
    EXPECT_EQ(result.Signal, SIGPIPE);
}

TEST_F(Process, SaysWhatCouldNotBeStarted) {
    Context ctx;
    // A plain name is searched for on the path and ends in ErrNoProgram; a name with a slash goes
    // to the system as it is, whose answer is ErrNotExist.
    EXPECT_TRUE(base::Run(ctx, {.Arguments = {"no-such-program"}}).error().Is(ErrNoProgram));
    EXPECT_TRUE(base::Run(ctx, {.Arguments = {"/no/such"}}).error().Is(ErrNotExist));
    auto error = base::Run(ctx, {.Arguments = {"true"}, .Folder = "/no/folder"}).error();
    EXPECT_EQ(error.Text(), "start true: stat /no/folder: no such file or directory");
    // The error crosses a process in between, which passes the error number on as its exit status.
    EXPECT_TRUE(StartDetached({.Arguments = {"/no/such"}}).error().Is(ErrNotExist));
    EXPECT_FALSE(base::Run(ctx, {}));
}

TEST_F(Process, FindsProgramsOnThePathOnly) {
    ASSERT_TRUE(files::Write(home.File("tool"), "#!/bin/sh\necho mine\n", 0755));
    ASSERT_TRUE(files::Write(home.File("data"), "x", 0644));
    // The empty entry, "." and "relative" do not begin with a slash and are skipped, so "tool" can
    // only come from the home folder.
    test::Variable path("PATH", ":.:relative:" + home.Path() + ":/usr/bin:/bin");
    EXPECT_EQ(*FindProgram("tool"), home.File("tool"));
    EXPECT_EQ(run({.Arguments = {"./tool"}, .Folder = home.Path()}).Output, "mine\n");
    // "data" lacks the execute bit, and an empty name would otherwise be joined to the folder
    // itself.
    for (auto name : {"data", "", "no-such"}) EXPECT_TRUE(FindProgram(name).error().Is(ErrNoProgram)) << name;
}

TEST_F(Process, StartsWhatOutlivesUs) {
    auto note = home.File("note");
    // Written under another name and then moved, so that once the note exists it is complete.
    ASSERT_TRUE(StartDetached(shell("echo $PPID > " + text::ShellQuote(note + ".new") + "; mv " +
                                    text::ShellQuote(note + ".new") + " " + text::ShellQuote(note))));
    ASSERT_TRUE(test::Eventually([&] { return files::Exists(note); }));
    EXPECT_NE(text::Trim(*files::Read(note)), std::to_string(getpid()));
}

// Returns what was read so far, also when the terminal ends, a read fails or test::Limit passes
// first. Callers must therefore check the text for what they wanted.
std::string readUntil(Terminal& terminal, std::string_view wanted) {
    Context ctx;
    Context limited(ctx, test::Limit);
    std::string all;
    while (all.find(wanted) == all.npos) {
        auto piece = terminal.Read(limited);
        if (!piece || piece->empty()) break;
        all += *piece;
    }
    return all;
}

TEST(Terminal, IsTheProgramsOwn) {
    Context ctx;
    auto terminal =
        Terminal::Start(shell("stty size; read line; stty size; echo \"got $line\" > /dev/tty; exit 3"),
                        {.Columns = 120, .Rows = 40});
    ASSERT_TRUE(terminal) << terminal.error().Text();
    // stty prints rows before columns.
    EXPECT_THAT(readUntil(**terminal, "\n"), HasSubstr("40 120"));
    // The shell is held in its read until "hello" arrives, so the new size is in place before the
    // second stty looks.
    ASSERT_TRUE((*terminal)->Resize({.Columns = 100, .Rows = 30}));
    ASSERT_TRUE((*terminal)->Write(ctx, "hello\n"));
    // "never" does not occur in the output, so this reads on to the terminal's end.
    EXPECT_THAT(readUntil(**terminal, "never"), testing::AllOf(HasSubstr("30 100"), HasSubstr("got hello")));
    EXPECT_EQ((*terminal)->Wait(ctx).value_or(-1), 3);
    EXPECT_FALSE((*terminal)->Write(ctx, "x"));
}

TEST(Terminal, EndsWithItsOwner) {
    Context ctx;
    // With HUP ignored, a closing terminal alone does not end this shell; its owner has to kill
    // it.
    auto terminal = Terminal::Start(shell("trap '' HUP; echo ready; while :; do sleep 1000; done"), {}).value();
    // Once "ready" is seen, the trap is in place.
    readUntil(*terminal, "ready");
    auto pid = terminal->Pid();
    Context limited(ctx, 20ms);
    EXPECT_TRUE(terminal->Read(limited).error().Is(ErrDeadline));
    EXPECT_TRUE(terminal->Wait(limited).error().Is(ErrDeadline));
    terminal.reset();
    // Asked without Eventually: the shell must be gone by the time reset returns.
    EXPECT_FALSE(isRunning(pid));
}

}  // namespace
}  // namespace base
