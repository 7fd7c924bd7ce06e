/*
 * Runs the real Serve inside the test process and checks how it starts, ends and shares the engine
 * note. Requests go over a real connection, while the end comes from a signal to the process or a
 * closed pipe. Environment variables have to be set before the engine is made, and each test has
 * to end its engine, since the destructor joins a thread that only returns when Serve does.
 */
#include "orchestrator/serve.h"

#include <signal.h>
#include <unistd.h>

#include <thread>

#include "config/engine_address.h"
#include "orchestrator/test_engine.h"

namespace orchestrator {
namespace {

// Serve itself, on a thread of the test; a signal to the process ends it.
class runningEngine {
public:
    runningEngine() {
        auto listener = *net::Listener::Open("127.0.0.1:0");
        // Port 0 lets the system pick a free port. The address must be read here, before the
        // listener moves into the thread.
        address = "http://" + listener.Address();
        thread = std::jthread(
            [this, listener = std::move(listener)]() mutable { result.emplace(Serve(std::move(listener))); });
        // Waits until Serve answers, by which time its signal watch stands. A SIGTERM sent earlier
        // would meet the default action and end the test program.
        EXPECT_TRUE(test::Eventually([&] { return Ask("/").Status == 200; }));
    }
    // A status of 0 means that no answer came, which the tests take as the sign that the engine is
    // gone.
    answered Ask(const std::string& path) {
        base::Context ctx;
        auto answer = net::Client().Do(ctx, {.Url = address + path});
        if (!answer) return {};
        auto body = net::ReadAll(ctx, **answer);
        return {(*answer)->Status, (*answer)->Headers, body ? *body : ""};
    }
    // Also waits for the end, so a test calls either this or Wait on an engine, and once: a thread
    // can be joined only one time.
    base::Result<> Signal(int number) {
        kill(getpid(), number);
        return Wait();
    }
    // The thread writes the result, so it may be read only after the join.
    base::Result<> Wait() {
        thread.join();
        return *result;
    }
    std::string address;

private:
    // Stands before the thread, so it is destroyed after the thread has been joined and can no
    // longer write to it.
    std::optional<base::Result<>> result;
    std::jthread thread;
};

TEST(Serve, EndsWellOnASignalWhateverIsStillOpen) {
    test::TemporaryHome home;
    test::Cloud cloud;
    cloud.FallSilentAfter("one");
    runningEngine engine;
    base::Context ctx;
    auto chat = net::Client().Do(ctx, {.Method = "POST",
                                       .Url = engine.address + "/api/chat",
                                       .Body = R"({"model":"m","messages":[{"role":"user","content":"hi"}]})"});
    ASSERT_TRUE(chat);
    // One read proves that the chat is under way before the signal comes; the cloud then stays
    // silent, so only the stop can end it.
    EXPECT_TRUE((*chat)->Read(ctx));
    EXPECT_TRUE(engine.Signal(SIGTERM));
    EXPECT_FALSE(net::ReadAll(ctx, **chat));
    EXPECT_TRUE(cloud.WaitForAbandoned());
    EXPECT_EQ(engine.Ask("/").Status, 0);

    // The chat that was cut off counts as one failure, which must be on disk once Serve has
    // returned, without waiting for a tick of the 30 second flusher.
    auto usage = files::Read(home.File(".kovowenlo/usage.json"));
    ASSERT_TRUE(usage) << usage.error().Text();
    EXPECT_NE(usage->find("\"failures\": 1"), std::string::npos) << *usage;
}

TEST(Serve, EndsWithTheWindowThatStartedIt) {
    test::TemporaryHome home;
    test::Cloud cloud;
    // The engine reads from one end and the test holds the other, as the window would. Closing the
    // write end finishes that read, and Serve cancels itself with no signal sent.
    auto held = *base::NewPipe();
    test::Variable lifeline("KOVOWENLO_LIFELINE", std::to_string(held.Read.Number()));
    runningEngine engine;
    held.Write.Close();
    EXPECT_TRUE(test::Eventually([&] { return engine.Ask("/").Status == 0; }));
    EXPECT_TRUE(engine.Wait());
}

TEST(Serve, EndsAtOnceThoughTheModelListIsStillDue) {
    test::TemporaryHome home;
    test::Cloud cloud;
    cloud.Server.On("GET", "/v1/models", [](auto& request, auto&) { (void)request.Ctx.Sleep(test::Limit); });
    runningEngine engine;
    std::jthread person([&] { engine.Ask("/api/tags"); });
    // The list must already be in flight when the signal comes, or the test would show nothing
    // about abandoning it.
    cloud.Server.WaitFor("/v1/models");
    auto asked = std::chrono::steady_clock::now();
    // Signal returns only after Serve has ended, so the time measured covers the whole stop.
    // Waiting out the list's 12 seconds would break the bound of 10.
    EXPECT_TRUE(engine.Signal(SIGTERM));
    EXPECT_LT(std::chrono::steady_clock::now() - asked, std::chrono::seconds(10))
        << "the list's own limit is 12";
}

TEST(Serve, BesideTheWindowsEngineItLeavesThatOnesNote) {
    test::TemporaryHome home;
    const auto note = home.File(".kovowenlo/engine.address");
    engine windows({.Token = "the window's"});
    const auto address = windows.Url("").substr(std::string_view("http://").size());
    // The test's engine does not go through Serve and so writes no note; the test writes it, as
    // host and port without the scheme.
    const auto noted = config::EngineNote::Write(address);
    // Serve leaves the note alone for two reasons: without a token it writes none, and with one it
    // first finds that the noted engine still answers.
    for (const auto* secret : {"", "of its own"}) {
        test::Variable token("KOVOWENLO_GATEWAY_TOKEN", secret);
        runningEngine second;
        EXPECT_EQ(*files::Read(note), address + "\n") << secret;
        EXPECT_TRUE(second.Signal(SIGTERM));
        EXPECT_EQ(*files::Read(note), address + "\n") << secret;
    }

    // The note remains but nobody answers at its address, so the next engine with a token may put
    // its own there.
    windows.Stop();  // killed, say
    test::Variable token("KOVOWENLO_GATEWAY_TOKEN", "of its own");
    runningEngine next;
    EXPECT_EQ("http://" + *files::Read(note), next.address + "\n");
    EXPECT_TRUE(next.Signal(SIGTERM));
}

TEST(Serve, ShowsProfilesOnlyToThoseWhoDebug) {
    test::TemporaryHome home;
    test::Cloud cloud;
    {
        runningEngine engine;
        EXPECT_EQ(engine.Ask("/debug/pprof/").Status, 404);
        EXPECT_TRUE(engine.Signal(SIGINT));
    }
    test::Variable debug("KOVOWENLO_DEBUG", "1");
    runningEngine engine;
    EXPECT_EQ(engine.Ask("/debug/pprof/").Status, 200);
    // The engine shares the test's process, so the command line it reports is that of the test
    // program.
    EXPECT_NE(engine.Ask("/debug/pprof/cmdline").Body.find("orchestrator_tests"), std::string::npos);
    EXPECT_TRUE(engine.Ask("/debug/pprof/symbol").Body.starts_with("num_symbols: 1\n"));
    auto profile = engine.Ask("/debug/pprof/profile?seconds=1");
    EXPECT_EQ(profile.Status, 200);
    EXPECT_NE(profile.Body.find("orchestrator_tests"), std::string::npos);  // where the code lay in memory
    EXPECT_TRUE(engine.Signal(SIGTERM));
}

TEST(Serve, SendsNothingWhereAKeyWouldGoToAnotherCloud) {
    test::TemporaryHome home;
    test::Variable address("KOVOWENLO_CLOUD_BASE_URL", "http://cloud.test"), key("KOVOWENLO_API_KEY", "k");
    runningEngine engine;
    const std::string why = "KOVOWENLO_CLOUD_BASE_URL: non-loopback cloud override must use https";
    EXPECT_NE(engine.Ask("/api/tags").Body.find(why), std::string::npos);
    EXPECT_TRUE(engine.Signal(SIGTERM));
}

}  // namespace
}  // namespace orchestrator
