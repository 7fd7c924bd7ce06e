#include "desktop/supervisor/supervisor.h"

#include <gmock/gmock.h>
#include <signal.h>

#include "base/log.h"
#include "base/process/child.h"
#include "base/text.h"
#include "config/engine_address.h"
#include "config/gateway_token.h"
#include "config/support_folder.h"
#include "desktop/store/store.h"
#include "desktop/supervisor/processes.h"
#include "testing/home.h"
#include "testing/server.h"

namespace supervisor {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

class Supervision : public testing::Test {
protected:
    Supervision() {
        base::log::Configure({.Sink = [this](auto line) { (void)files::Append(home.File("log"), line); }});
    }
    ~Supervision() override {
        stop();
        base::log::Configure({});
    }

    void start(const std::string& script, bool dev = false) {
        ASSERT_TRUE(files::Write(home.File("engine"), "#!/bin/sh\necho >>\"$HOME/starts\"\n" + script, 0755));
        thread = std::jthread([this, dev] {
            (void)Supervisor(store, {home.File("engine"), dev, 5ms, 100ms}).Run(ctx);  // until it is stopped
        });
    }
    void stop() {
        ctx.Cancel();
        if (thread.joinable()) thread.join();
    }
    bool waitForStarts(std::size_t count) {
        return test::Eventually([&] { return files::Read(home.File("starts")).value_or("").size() >= count; });
    }
    std::string log() { return files::Read(home.File("log")).value_or(""); }

    // What ps takes for an engine. It is the only one that pgrep shows: the machine's own are not ours to end.
    std::unique_ptr<base::Child> startStray() {
        EXPECT_TRUE(files::Write(home.File("serve"), "sleep 100; :"));
        EXPECT_EQ(::symlink("/bin/sh", home.File("kovowenlo").c_str()), 0);
        auto stray =
            base::Child::Start({.Arguments = {home.File("kovowenlo"), "serve"}, .Folder = home.Path()}, {})
                .value();
        EXPECT_TRUE(files::Write(home.File("pgrep"), "#!/bin/sh\necho " + std::to_string(stray->Pid()), 0755));
        return stray;
    }
    static bool hasEnded(const base::Child& child) {
        pollfd end{.fd = child.Ended(), .events = POLLIN};
        return ::poll(&end, 1, 0) > 0;
    }

    test::TemporaryHome home;
    test::Variable path{"PATH", home.Path() + ":" + std::getenv("PATH")};
    std::optional<test::ScriptedServer> portHolder{std::in_place};
    test::Variable host{"KOVOWENLO_HOST", portHolder->Address()};
    const std::unique_ptr<base::Child> stray = startStray();
    store::Store store;
    base::Context ctx;
    std::jthread thread;
};

TEST(EngineCommand, IsToldFromOthers) {
    const std::pair<std::string_view, bool> cases[] = {
        {"/a/kovowenlo serve", true}, {"\"kovowenlo.exe\" -v \"start\"", true},
        {"kovowenlo", false},         {"kovowenlo run serve", false},
        {"KovoWenlo serve", false},   {"vim kovowenlo serve", false},
    };
    for (const auto& [line, want] : cases) EXPECT_EQ(IsEngineCommand(text::Words(line)), want) << line;
}

TEST_F(Supervision, KillsAnEngineThatIgnoresTheInterrupt) {
    start("trap '' INT; echo $1 $KOVOWENLO_NO_CLOUD $KOVOWENLO_GATEWAY_TOKEN >&2; exec sleep 100");
    ASSERT_TRUE(test::Eventually([] { return files::Read(LogPath()).value_or("") != ""; }));
    stop();
    EXPECT_EQ(files::Read(LogPath()).value(), "serve 0 " + config::GatewayToken() + "\n");
    EXPECT_THAT(log(), HasSubstr("timeout waiting for graceful shutdown"));
    EXPECT_TRUE(Terminated(std::stoi(files::Read(PidPath()).value())).value());
}

TEST_F(Supervision, EndsWhenThereIsNoEngine) {
    const auto ended = Supervisor(store, {.Program = "no-such-engine", .Pause = 0ms}).Run(ctx);
    EXPECT_TRUE(ended.error().Is(base::ErrNoProgram));
}

TEST_F(Supervision, StopsStraysAndThenNamesWhoHoldsThePortOnce) {
    start("exit 1");
    ASSERT_TRUE(waitForStarts(4));
    EXPECT_EQ(base::ExitStatus(stray->Wait()), 128 + SIGTERM);
    const auto logged = log();
    EXPECT_EQ(text::Split(logged, "the engine cannot bind its port").size(), 2u) << logged;
    EXPECT_THAT(logged, HasSubstr("(pid " + std::to_string(::getpid()) + "). Quit that program"));
}

TEST_F(Supervision, LeavesOtherEnginesAloneWhileThePortIsFree) {
    portHolder.reset();
    start("exit 1");
    ASSERT_TRUE(waitForStarts(3));
    EXPECT_FALSE(hasEnded(*stray));
}

TEST_F(Supervision, LeavesOtherEnginesAloneForADeveloper) {
    start("exit 1", true);
    ASSERT_TRUE(waitForStarts(3));
    EXPECT_FALSE(hasEnded(*stray));
}

TEST_F(Supervision, StopsTheEngineOfAKilledApplication) {
    ASSERT_TRUE(files::WriteAtomic(PidPath(), std::to_string(stray->Pid())));
    start("exec sleep 100");
    ASSERT_TRUE(waitForStarts(1));
    EXPECT_TRUE(test::Eventually([&] { return hasEnded(*stray); }));
}

TEST_F(Supervision, LetsItsEngineTakeThePlaceOfAnother) {
    const auto other = config::EngineNote::Write("127.0.0.1:20001");
    start("exec sleep 100");
    ASSERT_TRUE(waitForStarts(1));
    EXPECT_EQ(config::NotedEngine(), "");
}

TEST_F(Supervision, SparesAnotherProgramThatGotTheOldEnginesId) {
    const auto other = base::Child::Start({.Arguments = {"sleep", "100"}}, {}).value();
    ASSERT_TRUE(files::WriteAtomic(PidPath(), std::to_string(other->Pid())));
    start("exec sleep 100");
    ASSERT_TRUE(waitForStarts(1));
    EXPECT_FALSE(hasEnded(*other));
}

}  // namespace
}  // namespace supervisor
