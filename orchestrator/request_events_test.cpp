#include "orchestrator/relay/attempt.h"
#include "orchestrator/test_engine.h"
#include "sdk/metrics.h"

namespace orchestrator {
namespace {

using namespace std::chrono_literals;

class RequestEvents : public testing::Test {
protected:
    // The `count`th event, waiting for it: it is written after the answer has gone out.
    sdk::WenloRequestEvent event(std::size_t count) {
        telemetry::RequestEventSpool written(home.File(".kovowenlo"));
        auto path = home.File(".kovowenlo/request-events.jsonl");
        std::vector<sdk::WenloRequestEvent> events;
        EXPECT_TRUE(test::Eventually([&] {
            events = written.LoadSegment(path).value_or(events);
            return events.size() >= count;
        }));
        return events.size() < count ? sdk::WenloRequestEvent() : events[count - 1];
    }

    test::TemporaryHome home;
    orchestrator::engine engine;
};

TEST_F(RequestEvents, TellHowEachRequestEnded) {
    engine.Chat();
    auto answered = event(1);
    EXPECT_TRUE(answered.Success);
    EXPECT_TRUE(answered.Streaming);
    EXPECT_EQ(answered.Model, "practice");
    EXPECT_EQ(answered.Endpoint, "/api/chat");
    EXPECT_EQ(answered.PromptTokens, 7);
    EXPECT_TRUE(answered.TTFTMillis);

    engine.Cloud.RefuseWith(500, "no");
    engine.Chat(R"(,"stream":false)");
    EXPECT_FALSE(event(2).Success);
    EXPECT_FALSE(event(2).Streaming);
    EXPECT_EQ(event(2).ErrorKind, "server_error");

    engine.Cloud.FallSilentAfter("Half");
    {
        auto left =
            engine.Open("POST", "/api/chat", R"({"model":"m","messages":[{"role":"user","content":"x"}]})");
    }
    EXPECT_EQ(event(3).ErrorKind, "canceled");

    auto file = files::Read(home.File(".kovowenlo/request-events.jsonl"));
    for (auto secret : {"\"hi\"", "Hello", "test-key"}) EXPECT_EQ(file->find(secret), file->npos) << secret;
}

TEST_F(RequestEvents, TakeTheAnswersOwnTimesWhereItHasThem) {
    base::Context ctx;
    net::Request request{.Ctx = ctx};
    const sdk::Metrics measured{.TotalDuration = 1999us, .PromptEvalDuration = 251ms};
    inferenceAttempt attempt{.model = "m", .started = base::Time::Now() + -5s};
    setAttempt(request, attempt);
    engine.Server.RecordRequestEvent(request, attempt, measured);
    EXPECT_TRUE(attemptOf(request)->completed);
    EXPECT_EQ(event(1).TotalDurationMS, 1);
    EXPECT_EQ(event(1).TTFTMillis, 251);
    EXPECT_EQ(event(1).Endpoint, "unmatched");

    attempt.streaming = false;
    engine.Server.RecordRequestEvent(request, attempt, {.PromptEvalDuration = 251ms});
    EXPECT_GE(event(2).TotalDurationMS, 5000);
    EXPECT_FALSE(event(2).TTFTMillis);
}

}  // namespace
}  // namespace orchestrator
