/*
 * Sends searches and fetches through a whole engine and compares what the caller gets with what
 * the scripted cloud was asked. The tests cover answers handed on, requests refused, and the local
 * search that steps in when the cloud has no such endpoint.
 */
#include "orchestrator/test_engine.h"

namespace orchestrator {
namespace {

// Carries one header that must not reach the cloud, the caller's Authorization, and one that must,
// X-Trace.
answered search(engine& engine, std::string body = R"({"query":"x"})") {
    return engine.Ask("POST", "/api/experimental/web_search", std::move(body),
                      {{"Authorization", "Bearer callers-own"}, {"X-Trace", "7"}});
}

TEST(Web, AsksTheCloudAndHandsItsAnswerOn) {
    engine engine;
    // The 500 shows that a cloud error is handed on and does not start a local search.
    for (auto [status, body] : {std::pair(200, R"({"results":[]})"), std::pair(500, "broken")}) {
        engine.Cloud.Server.Answer("POST", "/api/web_search", status, body, {{"X-Cloud", "1"}});
        auto answer = search(engine);
        EXPECT_EQ(answer.Status, status);
        EXPECT_EQ(answer.Body, body);
        EXPECT_EQ(answer.Headers.Get("X-Cloud"), "1");
    }
    auto seen = engine.Cloud.Server.WaitFor("/api/web_search");
    EXPECT_EQ(seen.Body, R"({"query":"x"})");
    EXPECT_EQ(seen.Headers.Get("Authorization"), "Bearer test-key");
    EXPECT_EQ(seen.Headers.Get("X-Trace"), "7");

    engine.Cloud.Server.Answer("POST", "/api/web_fetch", 200, R"({"title":"t"})");
    EXPECT_EQ(engine.Ask("POST", "/api/experimental/web_fetch", R"({"url":"x"})").Body, R"({"title":"t"})");
}

TEST(Web, RefusesWhatIsNoSearch) {
    engine engine;
    for (auto path : {"/api/experimental/web_search", "/api/experimental/web_fetch"})
        EXPECT_EQ(engine.Ask("POST", path, " \n").Error(), "missing request body");
    // Broken JSON, no query and a blank query all get the same refusal.
    for (auto body : {"{", "{}", R"({"query":" "})"}) {
        EXPECT_EQ(search(engine, body).Status, 400);
        EXPECT_EQ(search(engine, body).Error(), "query is required");
    }
    // Set while the engine is already running, so the switch has to be looked up for each request.
    test::Variable off("KOVOWENLO_NO_CLOUD", "1");
    EXPECT_EQ(search(engine).Status, 403);
    EXPECT_EQ(search(engine).Error(), "Kovo Wenlo cloud is disabled: web search is unavailable");
    EXPECT_EQ(engine.Ask("POST", "/api/experimental/web_fetch", "{}").Error(),
              "Kovo Wenlo cloud is disabled: web fetch is unavailable");
}

TEST(Web, SearchesByItselfWhenTheCloudCannot) {
    // The proxy's address refuses connections, so its error in the answer proves that the local
    // search was tried.
    test::Variable nobody("https_proxy", "http://127.0.0.1:1");  // no test asks the real search engine
    engine engine;                                               // its cloud answers 404
    for (int i = 0; i < 2; i++) {
        auto answer = search(engine);
        EXPECT_EQ(answer.Status, 502);
        EXPECT_TRUE(answer.Error().starts_with(
            "web search failed: search request failed: connect to the proxy 127.0.0.1:1"))
            << answer.Body;
    }
    // Two searches but one question to the cloud: the first 404 began the pause, and the second
    // search skipped it.
    EXPECT_EQ(engine.Cloud.Server.Requests("/api/web_search").size(), 1u);
}

}  // namespace
}  // namespace orchestrator
