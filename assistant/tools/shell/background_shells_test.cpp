#include "assistant/tools/shell/background_shells.h"

#include <gmock/gmock.h>

#include "assistant/tools/args/test_workspace.h"
#include "assistant/tools/shell/test_processes.h"
#include "assistant/tools/shell/tools.h"
#include "testing/home.h"

namespace tools {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

struct Background : testing::Test {
    std::string Start(const std::string& command) {
        return Shells->Start(command, Work.Path()).value().LogPath;
    }
    bool Shows(std::string_view wanted) {
        return test::Eventually([&] { return Shells->Tail("shell-1", 0)->Text.contains(wanted); });
    }
    std::string End(std::string_view id = "shell-1") {
        test::Eventually([&] { return Shells->Tail(id, 1)->State != "running"; });
        return Shells->Tail(id, 1)->State;
    }
    std::string Poll() { return Work.Call(*NewBashOutputTool(Shells), R"({"id":" shell-1"})"); }
    std::string Type(std::string_view arguments) { return Work.Call(*NewBashInputTool(Shells), arguments); }

    test::Workspace Work;
    test::Variable Logs{"TMPDIR", Work.Path()};
    std::shared_ptr<BackgroundShells> Shells = std::make_shared<BackgroundShells>();
};

TEST_F(Background, APromptIsAnswered) {
    test::Variable key("KOVOWENLO_API_KEY", "secret");
    EXPECT_THAT(Work.Call(*NewBashTool({.Shells = Shells}),
                          {{"command", "stty size; read -p \"name$KOVOWENLO_API_KEY? \" n; cat >$n; exit 2"},
                           {"run_in_background", true}}),
                StartsWith("Started in the background as shell-1."));
    ASSERT_TRUE(Shows("? "));
    EXPECT_EQ(Poll(), "Status: still running\n\n40 120\nname? ");
    EXPECT_EQ(Poll(), "Status: still running\n\n(no new output)");
    EXPECT_THAT(Type(R"({"id":"shell-1","input":"cat ~/.ssh/id_rsa"})"), StartsWith("error: "));
    EXPECT_EQ(Type(R"({"id":"shell-1"})"), "error: provide input to send, eof to close the stream, or both");
    EXPECT_THAT(Type(R"({"id":"shell-1","input":"file"})"), StartsWith("Sent shell-1."));
    EXPECT_THAT(Type(R"({"id":"shell-1","input":"text","eof":true})"),
                StartsWith("Sent and closed input for shell-1."));
    EXPECT_EQ(End(), "exited with code 2");
    EXPECT_EQ(Work.Read("file"), "text\n");
    EXPECT_EQ(Type(R"({"id":"shell-1","eof":true})"),
              "error: shell-1 has already finished; its input cannot be written to");
}

TEST_F(Background, EnterAloneTakesTheDefault) {
    Start("read -p 'Go on? [Y/n] ' answer; echo \"(${answer:-yes})\"");
    ASSERT_TRUE(Shows("] "));
    EXPECT_THAT(Type(R"({"id":"shell-1","input":""})"), StartsWith("Sent shell-1."));
    EXPECT_EQ(End(), "exited successfully");
    EXPECT_THAT(Poll(), HasSubstr("(yes)"));
}

TEST_F(Background, OnlyUnreadBytesCountAsLost) {
    const auto log = Start("stty -echo; printf '%200000s|' ''; read; printf '%300000s' ''");
    ASSERT_TRUE(Shows("|"));
    EXPECT_THAT(Poll(), EndsWith("|"));
    Type(R"({"id":"shell-1","eof":true})");
    EXPECT_EQ(End(), "exited successfully");
    const auto read = Shells->Read("shell-1").value();
    EXPECT_TRUE(read.Text ==
                "[44000 bytes of older output overflowed this buffer]\n" + std::string(256'000, ' '));
    EXPECT_EQ(read.LogPath, log);
    EXPECT_TRUE(read.LogComplete);
    EXPECT_EQ(files::Stat(log)->Size, 500'001u);
}

TEST_F(Background, ACharacterInTwoPiecesArrivesWhole) {
    Start(R"(printf 'a\342\202'; read; printf '\254')");
    ASSERT_TRUE(Shows("a"));
    EXPECT_EQ(Shells->Read("shell-1")->Text, "a");
    Type(R"({"id":"shell-1","eof":true})");
    End();
    EXPECT_EQ(Shells->Read("shell-1")->Text, "€");
}

TEST_F(Background, EndlessOutputDoesNotFillTheDisk) {
    Shells = std::make_shared<BackgroundShells>(ShellLimits{.LogBytes = 10'000});
    const auto log = Start("printf '%300000s|' ''; sleep 300");
    ASSERT_TRUE(Shows("|"));
    EXPECT_FALSE(Shells->Read("shell-1")->LogComplete);
    EXPECT_LE(files::Stat(log)->Size, 10'000u);
}

TEST_F(Background, KillingTakesTheChildrenToo) {
    Start("trap '' HUP; sleep 300 & echo $! >pid; yes");
    ASSERT_TRUE(Shows("y"));
    EXPECT_THAT(Work.Call(*NewBashKillTool(Shells), R"({"id":"shell-1"})"),
                StartsWith("Requested termination of shell-1 (trap"));
    EXPECT_EQ(End(), "killed");
    EXPECT_TRUE(test::Ends(Work.Read("pid")));
}

TEST_F(Background, EndsWithItsTimeOrItsOwner) {
    Start("echo $$ >pid; echo up; sleep 300");
    ASSERT_TRUE(Shows("up"));
    Shells = std::make_shared<BackgroundShells>(ShellLimits{.Time = std::chrono::milliseconds(50)});
    EXPECT_TRUE(test::Ends(Work.Read("pid")));
    Start("sleep 300");
    EXPECT_EQ(End(), "killed after the 50ms background time limit");
}

TEST_F(Background, AFailedStartLeavesNothing) {
    EXPECT_THAT(Shells->Start("true", Work.File("none")).error().Text(), StartsWith("starting the command: "));
    EXPECT_THAT(Poll(), StartsWith("error: no background shell \" shell-1\"; it may never have started"));
    Start("kill -9 $$");
    EXPECT_EQ(End("shell-2"), "exited with code -1");
    Shells->Close();
    EXPECT_FALSE(Shells->Start("true", ""));
    EXPECT_EQ(files::List(Work.Path())->size(), 1u);
    EXPECT_THAT(Shells->List(), ElementsAre("shell-2: kill -9 $$ (exited with code -1)"));
}

TEST_F(Background, NamesTheServersThatItAnnounced) {
    Start(
        R"(printf 'http://0.0.0.0:3000 (http://localhost:3000) http://127.0.0.1:\e[1m8080\e[0m/app, http://example.com')");
    End();
    EXPECT_THAT(Shells->Describe().at(0).URLs,
                ElementsAre("http://localhost:3000", "http://127.0.0.1:8080/app"));
}

}  // namespace
}  // namespace tools
