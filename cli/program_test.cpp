// The program itself, as a shell starts it: what a person sees on a terminal, how that is left, and how it
// ends.
#include <gmock/gmock.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <functional>
#include <future>
#include <thread>

#include "base/files/files.h"
#include "base/process/process.h"
#include "cli/config/settings.h"
#include "platform/system.h"
#include "testing/engine.h"

namespace cli {
namespace {

using testing::EndsWith;
using testing::HasSubstr;

std::string programPath() {
    return std::string(files::Folder(platform::OwnPath().value_or(""))) + "/bin/kovowenlo";
}

TEST(Program, SaysInItsStatusThatNobodyTookItsWords) {
    for (const auto* command :
         {"$0 --help >/dev/full", "$0 --help >&-", "$0 tidy 2>/dev/full", "$0 tidy 2>&-"}) {
        base::Context ctx;
        const auto ran = base::Run(ctx, {.Arguments = {"sh", "-c", command, programPath()}});
        ASSERT_TRUE(ran) << ran.error().Text();
        EXPECT_EQ(ran->Status, 1) << command;
    }
}

#ifdef __linux__
// Each would slow every start, and a server has none of them.
TEST(Program, NeedsNoLibraryOfTheDesktop) {
    base::Context ctx;
    const auto listed = base::Run(ctx, {.Arguments = {"ldd", programPath()}});
    ASSERT_TRUE(listed) << listed.error().Text();
    ASSERT_THAT(listed->Output, HasSubstr("libc.so"));
    for (const auto* library : {"libX11", "libglib", "libgtk", "libjavascriptcore", "libsqlite"})
        EXPECT_THAT(listed->Output, testing::Not(HasSubstr(library)));
}
#endif

#ifdef __linux__  // elsewhere the system starts only what it knows as an application
TEST(Program, StartsTheApplicationThatItCameWith) {
    const test::TemporaryHome home;
    const auto inside = home.File("KovoWenlo 2.app/Contents"), application = inside + "/MacOS/KovoWenlo";
    ASSERT_TRUE(files::MakeFolders(inside + "/Resources"));
    ASSERT_TRUE(files::MakeFolders(inside + "/MacOS"));
    ASSERT_TRUE(files::Write(inside + "/Info.plist", ""));
    ASSERT_TRUE(files::Write(
        application, "#!/bin/sh\necho \"$@\" >\"$HOME/new\"\nmv \"$HOME/new\" \"$HOME/started\"\n", 0755));
    ASSERT_EQ(::symlink(programPath().c_str(), (inside + "/Resources/kovowenlo").c_str()), 0);
    ASSERT_EQ(::symlink("KovoWenlo 2.app/Contents/Resources/kovowenlo", home.File("kovowenlo").c_str()), 0);

    const auto address = net::Listener::Open("127.0.0.1:0").value().Address();  // free again at once
    auto ran = std::async(std::launch::async, [&] {
        base::Context ctx;
        return base::Run(
            ctx, {.Arguments = {home.File("kovowenlo"), "list"}, .Environment = {"KOVOWENLO_HOST=" + address}});
    });
    EXPECT_TRUE(test::Eventually([&] { return files::Exists(home.File("started")); }));
    EXPECT_EQ(files::Read(home.File("started")).value_or(""), "hidden --fast-startup\n");
    const auto engine = net::Server::Serve(
        net::Listener::Open(address).value(),
        [](net::Request&, net::ResponseWriter& out) { out.Write(R"({"models":[{"name":"m"}]})"); });
    const auto listed = ran.get();
    ASSERT_TRUE(listed);
    EXPECT_EQ(listed->Output, "NAME    SERVED BY\nm       -\n") << listed->Errors;
}
#endif

class OnATerminal : public testing::Test {
protected:
    OnATerminal() : limited(ctx, test::Limit) {
        engine.Server.Answer("POST", "/api/me", 200, R"({"name":"ada"})");
        engine.Server.Answer("POST", "/api/show", 200, R"({"capabilities":["thinking"]})");
    }

    // A shell runs it, with `kovowenlo` on its path.
    void Start(const std::string& command) {
        const auto folder = std::string(files::Folder(programPath())) + ":";
        auto started = base::Terminal::Start(
            {.Arguments = {"sh", "-c", command},
             .Environment = {"TERM=xterm-256color", "PATH=" + folder + std::getenv("PATH")}},
            {});
        ASSERT_TRUE(started) << started.error().Text();
        terminal = *std::move(started);
    }
    void Type(std::string_view keys) { EXPECT_TRUE(terminal->Write(limited, keys)); }
    // Everything up to `text`, or to the end.
    std::string Until(std::string_view text) {
        while (text.empty() || seen.find(text) == seen.npos) {
            const auto piece = terminal->Read(limited);
            EXPECT_TRUE(piece) << seen;
            if (!piece || piece->empty()) break;
            seen += *piece;
        }
        return seen;
    }
    int Status() { return terminal->Wait(limited).value_or(-1); }

    base::Context ctx, limited;
    test::TemporaryHome home;
    test::Engine engine;
    std::unique_ptr<base::Terminal> terminal;
    std::string seen;
};

TEST_F(OnATerminal, AnAnswerTakesTheSpinnersPlace) {
    std::promise<void> spinning;
    engine.Server.On("POST", "/api/generate", [&](net::Request&, net::ResponseWriter& out) {
        spinning.get_future().wait();
        out.Write("{\"thinking\":\"Hm\"}\n{\"response\":\"Ja\\u001b[2J\"}\n{\"done\":true}\n");
    });
    Start("exec kovowenlo run m hi");
    Until("⠹");
    spinning.set_value();
    EXPECT_THAT(Until(""), EndsWith("\x1b[2K\x1b[1G\x1b[?25h"
                                    "\x1b[38;5;245m\x1b[1mThinking...\r\n\x1b[0m\x1b[38;5;245mHm\r\n"
                                    "\x1b[38;5;245m\x1b[1m...done thinking.\r\n\r\n\x1b[0mJa^[[2J\r\n\r\n"));
    EXPECT_EQ(Status(), 0);
}

TEST_F(OnATerminal, NoEscapesReachATerminalThatWouldShowThem) {
    engine.Server.Answer("POST", "/api/generate", 200,
                         "{\"thinking\":\"Hm\"}\n{\"response\":\"Ja\"}\n{\"done\":true}\n");
    Start("export TERM=dumb; kovowenlo; kovowenlo run m; exec kovowenlo run m hi");
    const auto all = Until("");
    EXPECT_THAT(all, testing::Not(HasSubstr("\x1b")));
    EXPECT_THAT(all, HasSubstr("Error: a conversation can't be shown"));
    EXPECT_THAT(all, EndsWith("...done thinking.\r\n\r\nJa\r\n\r\n"));
}

TEST_F(OnATerminal, CtrlCEndsTheAnswerAndItsColour) {
    engine.Server.On("POST", "/api/generate", [&](net::Request& request, net::ResponseWriter& out) {
        out.Write("{\"thinking\":\"Hm\"}\n");
        if (out.Flush()) (void)request.Ctx.Sleep(test::Limit);
    });
    Start("exec kovowenlo run m hi");
    Until("Hm");
    Type("\x03");
    EXPECT_THAT(Until(""), EndsWith("Hm^C\r\n\x1b[0m"));
    EXPECT_EQ(Status(), 128 + SIGINT) << "so that a shell's loop ends too";
}

TEST_F(OnATerminal, TheBareCommandOffersAModelThatExistsAndLeavesTheTerminalAsItWas) {
    ASSERT_TRUE(config::SetLastModel("retired"));
    engine.Server.On("POST", "/api/show", [](net::Request& request, net::ResponseWriter& out) {
        if (request.Body.find("retired") != std::string::npos) out.Status(404);
        out.Write("{}");
    });
    engine.Server.Answer("GET", "/api/tags", 200, R"({"models":[{"name":"first"},{"name":"second"}]})");
    Start("stty -g; kovowenlo; stty -g");
    Until("Select model");
    Type("sec\r/bye\r");
    const auto all = Until("");
    EXPECT_THAT(all, EndsWith("\x1b[?25h" + all.substr(0, all.find('\n') + 1)));
    EXPECT_EQ(config::LastModel(), "second");
}

TEST_F(OnATerminal, ASignalEndsTheAgentTogetherWithItsCommands) {
    ASSERT_TRUE(config::SetLastModel("m"));
    engine.Server.Answer("POST", "/api/show", 200, R"({"capabilities":["tools"]})");
    engine.AnswerWithCall("bash", {{"command", "echo $$ >new; mv new pid; exec sleep 600"}});
    const auto endsBy = [&](const std::function<void(pid_t)>& signalled) {
        Start("cd; exec kovowenlo");
        seen.clear();
        Until("╭");
        Type("go\r");
        Until("Approve once");
        ASSERT_TRUE(test::Eventually([&] {
            Type("1");  // a new question takes no key at first
            return files::Exists(home.File("pid"));
        }));
        signalled(terminal->Pid());
        Until("");
        EXPECT_NE(Status(), 0);
        EXPECT_NE(::kill(std::stoi(files::Read(home.File("pid")).value()), 0), 0);
        EXPECT_TRUE(files::Remove(home.File("pid")));
    };
    endsBy([](pid_t agent) { ::kill(agent, SIGTERM); });
    EXPECT_THAT(seen, HasSubstr("\x1b[?25hError: "));
    // As a terminal does that is closed.
    endsBy([](pid_t agent) {
        for (int i = 0; i < 200; i++) {
            ::kill(agent, SIGHUP);
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
    });
}

}  // namespace
}  // namespace cli
