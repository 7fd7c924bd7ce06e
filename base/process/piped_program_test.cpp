/*
 * Runs small shell scripts as long-lived programs and checks reading, writing from two threads,
 * deadlines and stopping. The tests start a program through the fixture and talk to it under ctx,
 * whose limit bounds their waits.
 */
#include "base/process/piped_program.h"

#include <gtest/gtest.h>

#include "base/files/files.h"
#include "base/text.h"
#include "testing/server.h"

namespace base {
namespace {

using namespace std::chrono_literals;

class PipedProgramTest : public testing::Test {
protected:
    void Start(const std::string& script) {
        // A second Start in one test replaces the first program, whose destructor stops it.
        program = PipedProgram::Start({.Arguments = {"sh", "-c", script}}).value();
    }
    std::string ReadToEnd() {
        std::string all;
        for (std::string piece; !(piece = program->Read(ctx).value()).empty();) all += piece;
        return all;
    }
    // Until somebody clears it away, a process that has ended stays listed as a zombie.
    bool Runs(std::string_view pid) {
        const auto state =
            base::Run(ctx, {.Arguments = {"ps", "-o", "stat=", "-p", std::string(text::Trim(pid))}});
        return state->Status == 0 && !state->Output.contains('Z');
    }

    Context root;
    Context ctx{root, test::Limit};
    std::unique_ptr<PipedProgram> program;
};

TEST_F(PipedProgramTest, WritesOfSeveralThreadsStayWhole) {
    // tr squeezes each run of a letter to one, so two whole lines come out as "a" and "b"; mixed
    // ones would show as "abab" or the like.
    Start("head -n 2 | tr -s ab");
    std::jthread other([&] { EXPECT_TRUE(program->Write(ctx, std::string(500'000, 'a') + "\n")); });
    EXPECT_TRUE(program->Write(ctx, std::string(500'000, 'b') + "\n"));
    const auto heard = ReadToEnd();
    EXPECT_TRUE(heard == "a\nb\n" || heard == "b\na\n") << heard;
}

TEST_F(PipedProgramTest, MuchOnStandardErrorHoldsNothingUp) {
    Start("head -c 3000000 /dev/zero >&2; echo done");
    EXPECT_EQ(ReadToEnd(), "done\n");
    // The output may end a moment before the input is closed, so a first write can still succeed.
    EXPECT_TRUE(test::Eventually([&] { return !program->Write(ctx, "anybody there?"); }));  // and no signal
}

TEST_F(PipedProgramTest, AWriteThatIsNotReadEndsWithItsContextAndNothingFollowsIt) {
    Start("exec sleep 100");
    Context brief(ctx, 300ms);
    // The program reads nothing, so the pipe fills up and the deadline comes half-way through the
    // text.
    EXPECT_TRUE(program->Write(brief, std::string(1 << 20, 'a')).error().Is(ErrDeadline));
    EXPECT_EQ(program->Write(ctx, "more").error().Text(), "write: broken pipe");
}

TEST_F(PipedProgramTest, EndsAlthoughAChildHoldsItsOutputAndLeavesNoChildBehind) {
    // The shell ends at once while sleep holds the output; reading ends through the default grace
    // of 500 ms.
    Start("sleep 100 & echo $!");
    const auto pid = ReadToEnd();
    EXPECT_TRUE(Runs(pid));
    program->Stop(test::Limit);
    EXPECT_TRUE(test::Eventually([&] { return !Runs(pid); }));
}

TEST_F(PipedProgramTest, StopAsksFirstAndKillsThen) {
    const auto farewell = *files::Home() + "/farewell";
    // cat ends when its input is closed, and touch runs only then, so the file shows that the
    // program could finish by itself.
    Start("cat; touch " + farewell);
    program->Stop(test::Limit);
    EXPECT_TRUE(files::Exists(farewell));

    // exec keeps the shell's pid for sleep, which ignores its input and so has to be killed.
    Start("echo $$; exec sleep 100");
    const auto pid = program->Read(ctx).value();
    std::jthread reader([&] { EXPECT_TRUE(program->Read(ctx).error().Is(ErrStopped)); });
    program->Stop(10ms);
    EXPECT_FALSE(Runs(pid));
}

}  // namespace
}  // namespace base
