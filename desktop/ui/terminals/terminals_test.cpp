/*
 * Runs a whole test desktop and drives its terminal routes as the page would, with /bin/sh as the
 * shell. A test makes a session by POST, or attaches without an id, types lines as binary messages
 * and reads until a wanted text or the socket's end. Reads and writes share one context with a
 * deadline, so a shell that hangs ends in a failed check. Wanted texts are spelled so that the
 * terminal's echo of the typed line cannot match them.
 */
#include "desktop/ui/terminals/terminals.h"

#include <gmock/gmock.h>

#include "base/files/files.h"
#include "base/text.h"
#include "testing/desktop/desktop.h"
#include "testing/server.h"

namespace ui {
namespace {

using testing::EndsWith;
using testing::HasSubstr;

constexpr auto sessions = "/api/v1/term/sessions";

class Terminal : public testing::Test {
protected:
    using Socket = std::unique_ptr<net::WebSocket>;

    TerminalSessionView Create(const TerminalRequest& asked = {}) const {
        return desktop.Post(sessions, json::Write(asked)).As<TerminalSessionView>();
    }
    std::vector<TerminalSessionView> List() const {
        return desktop.Get(sessions).As<TerminalSessionsResponse>().Sessions;
    }
    // A refused connection fails the test here through value(); tests that expect a refusal call
    // desktop.Connect themselves.
    Socket Attach(const std::string& id = {}) const { return desktop.Connect("/api/v1/term?id=" + id).value(); }
    // The true makes the message binary, which means keys; as text it would be read as a resize.
    void Type(const Socket& socket, const std::string& line) { socket->Write(ctx, line + '\n', true).value(); }

    // With the code of the socket's end behind it, when that comes first.
    std::string ReadUntil(const Socket& socket, std::string_view wanted = {}) {
        std::string all;
        // The whole text so far is searched, as a wanted text may be split over two messages. With
        // nothing wanted, this reads until the socket ends.
        while (wanted.empty() || !all.contains(wanted)) {
            const auto message = socket->Read(ctx);
            if (!message) return all + message.error().Text();
            all += message->Data;
        }
        return all;
    }
    void WaitForFile(const std::string& name) const {
        // One Eventually that gives up is tried again until ctx ends. Running out of time is not
        // reported here, so the checks that follow must notice it.
        while (!ctx.Cancelled() && !test::Eventually([&] { return files::Exists(desktop.Home.File(name)); })) {
        }
    }

    base::Context always;
    base::Context ctx{always, 5 * test::Limit};
    // Declared before desktop, so SHELL is set before the server starts and restored only after it
    // has gone.
    const test::Variable shell{"SHELL", "/bin/sh"};
    test::Desktop desktop;
};

TEST_F(Terminal, ViewersShareTheOldestShellWhichOutlivesThem) {
    // Set before the first shell starts, so that it could inherit them. The expected text has
    // nothing between the blank and the dot, which shows that it did not.
    const test::Variable token("KOVOWENLO_GATEWAY_TOKEN", "secret"), key("KOVOWENLO_API_KEY", "secret");
    auto first = Attach(), second = Attach();
    first->Write(ctx, R"({"type":"resize","cols":101,"rows":33})").value();
    // None of these may change the size or reach the shell. 65586 is 65536 + 50 and would pass for
    // 50 columns if it were cut to 16 bits; "exit" as a text message is not typed.
    for (const auto* ignored :
         {R"({"type":"resize","cols":0,"rows":5})", R"({"type":"resize","cols":65586,"rows":5})",
          R"({"type":"other","cols":5,"rows":5})", "exit\n"})
        first->Write(ctx, ignored).value();
    Type(first, "echo $(stty size) $TERM $KOVOWENLO_GATEWAY_TOKEN$KOVOWENLO_API_KEY.");
    // stty prints rows before columns. It is read from the second socket though the first one
    // typed, which proves that both show the same shell.
    const std::string printed = "33 101 xterm-256color .";
    EXPECT_THAT(ReadUntil(second, printed), HasSubstr(printed));

    // One byte more than 32 KiB ends this socket with 1009, message too big. With the second gone
    // as well, the shell has no viewer left and must still be listed.
    first->Write(ctx, std::string(32769, 'x'), true).value();
    EXPECT_THAT(ReadUntil(first), HasSubstr("(1009)"));
    second.reset();
    ASSERT_EQ(List().size(), 1u);
    EXPECT_EQ(List()[0].Title, "shell");
    EXPECT_THAT(Attach(List()[0].ID)->Read(ctx)->Data, HasSubstr(printed));
}

TEST_F(Terminal, AShellThatHasEndedKeepsItsStatusAndItsLastOutput) {
    const auto id = Create().ID;
    const auto socket = Attach(id);
    // The numbers take 288,894 bytes and their line ends 120,000 more, so the output is larger
    // than the 262,144 bytes that are replayed below.
    Type(socket, "seq 60000; exit 3");
    const auto all = ReadUntil(socket);
    ASSERT_THAT(all, EndsWith("60000\r\nthe WebSocket was closed (1000)"));
    EXPECT_TRUE(List()[0].Exited);
    EXPECT_EQ(List()[0].ExitCode, 3);

    const auto late = Attach(id);
    const auto replay = late->Read(ctx)->Data;
    EXPECT_EQ(replay.size(), 262144u);
    // The replay and what follows it must be the exact tail of what the first viewer read, closing
    // code included.
    EXPECT_TRUE(all.ends_with(replay + ReadUntil(late)));

    // An ended shell is not adopted: attaching without an id starts a second one, listed at index
    // 1. Death by a signal leaves no exit status and is told as -1.
    const auto fresh = Attach();
    Type(fresh, "kill -9 $$");
    ReadUntil(fresh);
    EXPECT_EQ(List().at(1).ExitCode, -1);
}

TEST_F(Terminal, AViewerThatSleepsIsClosedWithoutAGap) {
    const auto id = Create().ID;
    const auto sleeper = Attach(id);
    // Without opost a line ends in a plain "\n". The quotes in be''gin keep the echo from matching
    // "begin". Each number is padded to 99 digits, so 300,000 lines make 30,000,000 bytes, while
    // the viewer reads nothing.
    Type(sleeper, "stty -opost; echo be''gin; seq -f %099.0f 300000; touch ~/done");
    WaitForFile("done");

    const auto all = ReadUntil(sleeper);
    ASSERT_TRUE(all.contains("begin\n"));
    auto lines = text::Split(text::Cut(all, "begin\n")->second, "\n");
    // The last piece holds the closing text, perhaps after a line that was cut short, so it is
    // dropped before the numbers are compared.
    EXPECT_THAT(lines.back(), HasSubstr("the WebSocket was closed"));
    lines.pop_back();
    EXPECT_LT(lines.size(), 300000u);
    // The viewer may miss the end, but what it did get must count 1, 2, 3 without a hole.
    for (std::size_t i = 0; i < lines.size(); i++) ASSERT_EQ(text::Parse<std::size_t>(lines[i]), i + 1);
    EXPECT_THAT(ReadUntil(Attach(id), "0300000\n"), HasSubstr("0300000\n"));
}

TEST_F(Terminal, TheContextIsPlainTextAndWhereTheShellIsNow) {
    const auto made = Create({" ", " /none "});
    EXPECT_EQ(made.Title, "sh");
    EXPECT_EQ(made.Dir, "/none");
    const auto socket = Attach(made.ID);
    // The title, colour, character set and keypad sequences must vanish from the context. "la%s"
    // keeps the echo from containing "last", and exec cat keeps a new prompt from following it.
    Type(socket, R"(cd /usr; seq 200; printf '\033]0;title\007\033[31mred\033[0m\033(B\033=\nla%s' st; exec cat)");
    ReadUntil(socket, "last");
    const auto context = [&](const std::string& lines) {
        return desktop.Get("/api/v1/term/context?id=" + made.ID + "&lines=" + lines);
    };
    EXPECT_THAT(context("3").Text(), EndsWith(R"("dir":"/usr","output":"200\nred\nlast","lines":3})"));
    // A count out of range gives the default of 120; 501 is not lowered to a maximum.
    for (const auto* lines : {"0", "abc", "501", "-1"})
        EXPECT_EQ(context(lines).As<TerminalContextResponse>().Lines, 120u) << lines;
    EXPECT_EQ(desktop.Get("/api/v1/term/context?id=t0").Text(), "404 no terminal session t0");
}

TEST_F(Terminal, TwelveAtMostUntilOneIsClosed) {
    {
        // SHELL is broken only within this block. The failed start must not use up a place, since
        // twelve more have to fit afterwards.
        const test::Variable broken("SHELL", "/none");
        EXPECT_EQ(desktop.Post(sessions).Text(), "429 start the shell: start /none: no such file or directory");
    }
    for (int i = 0; i < 12; i++) Create();
    EXPECT_EQ(desktop.Post(sessions).Text(), "429 at most 12 terminal sessions at once");
    const auto id = List()[0].ID;
    const auto socket = Attach(id);
    EXPECT_EQ(desktop.Ask("DELETE", sessions + ("?id=" + id)).Text(), R"(200 {"closed":true})");
    // Closing an id that is already gone is no error; the answer just says that nothing was
    // closed.
    EXPECT_EQ(desktop.Ask("DELETE", sessions + ("?id=" + id)).Text(), R"(200 {"closed":false})");
    EXPECT_THAT(ReadUntil(socket), EndsWith("(1000)"));
    EXPECT_FALSE(desktop.Connect("/api/v1/term?id=" + id));
    // The closed session has freed a place, and a body that is not JSON does not stop a shell from
    // being made.
    EXPECT_EQ(desktop.Post(sessions, "no JSON").Status, 200);
}

TEST_F(Terminal, NothingIsLeftWhenTheServerEnds) {
    const auto socket = Attach();
    // Both jobs hold a shared lock on ~/held, one in the background and one that ignores HUP and
    // floods the terminal. Waiting for their files makes sure that both hold it before the
    // restart.
    Type(socket, "flock -s ~/held sh -c 'touch ~/job; sleep 600' &");
    Type(socket, "trap '' HUP; flock -s ~/held sh -c 'touch ~/flood; yes'");
    WaitForFile("job");
    WaitForFile("flood");
    desktop.Restart();
    // An exclusive lock is granted only when no holder is left, so status 0 within 20 seconds
    // means that both jobs are dead.
    EXPECT_EQ(base::Run(ctx, {.Arguments = {"flock", "-w", "20", desktop.Home.File("held"), "true"}})->Status,
              0);
}

TEST_F(Terminal, NoOtherSiteGetsAShellEvenFromADeveloper) {
    EXPECT_FALSE(desktop.Connect("/api/v1/term", {}));
    // A plain GET without an upgrade is told 426, Upgrade Required. The empty list then shows that
    // neither attempt started a shell.
    EXPECT_EQ(desktop.Get("/api/v1/term").Status, 426);
    EXPECT_TRUE(List().empty());
    const test::Desktop open({.Dev = true});
    // Developer mode adds one origin, port 5173 on localhost, to the server's own; another port or
    // "null" is still turned away.
    EXPECT_FALSE(open.Connect("/api/v1/term", {{"Origin", "http://localhost:3000"}}));
    EXPECT_FALSE(open.Connect("/api/v1/term", {{"Origin", "null"}}));
    EXPECT_TRUE(open.Connect("/api/v1/term", {{"Origin", "http://localhost:5173"}}));
    EXPECT_TRUE(open.Connect("/api/v1/term", {{"Origin", open.Url()}}));
}

}  // namespace
}  // namespace ui
