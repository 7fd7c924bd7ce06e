/*
 * Drives the two endpoints of an engine whose cloud is played by a test server, and checks
 * refusals, the chat without messages, and the counts kept in the live statistics.
 */
#include "orchestrator/test_engine.h"

namespace orchestrator {
namespace {

TEST(Endpoints, RefuseWhatTheyCannotRelay) {
    engine engine({.Makers = true});
    const struct {
        const char *path, *body;
        int status;
        std::string error;
    } cases[] = {
        {"/api/chat", "", 400, "missing request body"},
        {"/api/generate", "", 400, "missing request body"},
        {"/api/chat", R"({"model":"m","top_logprobs":21})", 400, "top_logprobs must be between 0 and 20"},
        {"/api/generate", R"({"model":"m","top_logprobs":-1})", 400, "top_logprobs must be between 0 and 20"},
        {"/api/chat", "{}", 400, "model is required"},
        {"/api/generate", "{}", 404, "model '' not found"},
        {"/api/chat", R"({"model":"a/b/c/d/e"})", 400, "invalid model name"},
    };
    // The endpoints differ on a missing model: 400 for chat, 404 for generate.
    for (const auto& c : cases) {
        auto answer = engine.Ask("POST", c.path, c.body);
        EXPECT_EQ(answer.Status, c.status) << c.path << c.body;
        EXPECT_EQ(answer.Error(), c.error);
    }
    EXPECT_TRUE(engine.Ask("POST", "/api/chat", R"({"model":"m:local"})")
                    .Error()
                    .starts_with("local models are not available"));
    EXPECT_EQ(engine.Ask("POST", "/api/chat", R"({"model":)").Status, 400);
    // None of the refused requests above may have reached the cloud.
    EXPECT_TRUE(engine.Cloud.Server.Requests("/v1/chat/completions").empty());
}

TEST(Endpoints, AnswerAnEmptyChatAtOnce) {
    engine engine;
    // 20 is the highest `top_logprobs` allowed, and the `:cloud` suffix must be gone from the
    // answer.
    auto answer = engine.Ask("POST", "/api/chat", R"({"model":"practice:cloud","top_logprobs":20})");
    EXPECT_EQ(answer.Status, 200);
    EXPECT_TRUE(answer.Body.starts_with(R"({"model":"practice","created_at":")")) << answer.Body;
    EXPECT_TRUE(answer.Body.ends_with(
        R"("message":{"role":"assistant","content":""},"done":true,"done_reason":"load"})"))
        << answer.Body;
    // No attempt was begun, so no model appears in the statistics.
    EXPECT_TRUE(engine.Server.LiveStats.Snapshot().Models.empty());
}

TEST(Endpoints, CountWhatWasAnsweredAndWhatFailed) {
    engine engine;
    engine.Chat();
    engine.Chat(R"(,"stream":false)");
    // One refusal, and one answer broken off after its first text, make the two failures.
    engine.Cloud.RefuseWith(500, "no");
    engine.Chat();
    engine.Cloud.BreakOffAfter("Half");
    engine.Chat();
    // The last request is counted after its answer has gone out.
    ASSERT_TRUE(test::Eventually([&] { return engine.Server.LiveStats.Snapshot().Failures == 2; }));
    auto stats = engine.Server.LiveStats.Snapshot();
    // Of four chats two were answered; the 14 prompt tokens come from those two, so failures add
    // to neither count.
    EXPECT_EQ(stats.Requests, 2u);
    EXPECT_EQ(stats.PromptTokens, 14u);
}

}  // namespace
}  // namespace orchestrator
