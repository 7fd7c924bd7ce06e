// How much of a chat's next request the provider has read already: it goes by the first byte that differs.
#include "desktop/ui/agent/test_window.h"

namespace ui {
namespace {

using namespace testing;

class CachedRequests : public test::AgentSocket {
protected:
    CachedRequests() {
        engine.Server.Answer("GET", "/api/experimental/serverless-status", 200,
                             R"({"model_details":[{"name":"large","context_length":200000}]})");
    }

    // The share of the newest message's first request with which the request before it began.
    double Say(const std::string& words, const std::string& mode) {
        const auto before = asked();
        engine.AnswerWithCall("write", {{"path", (words + ".txt").c_str()}, {"content", text.c_str()}});
        engine.AnswerWith("Done.");
        Converse({.Prompt = words, .Mode = mode});
        const auto now = textOf(before + 1);
        if (before == 0) return 1;
        const auto last = textOf(before);
        const auto same = std::ranges::mismatch(now, last).in1 - now.begin();
        return static_cast<double>(same) / static_cast<double>(now.size());
    }

private:
    const std::string text = std::string(10'000, 'x');

    std::size_t asked() { return engine.Server.Requests("/api/chat").size(); }
    std::string textOf(std::size_t request) {
        const auto chat = engine.WaitForChat(request);
        return sdk::String(chat.Tools) + json::Write(chat.Messages);
    }
};

TEST_F(CachedRequests, BeginLikeTheOnesBefore) {
    for (const auto* words : {"one", "two", "three", "four", "five", "six"})
        EXPECT_GE(Say(words, "acceptEdits"), 0.8);
    EXPECT_GE(Say("plan", "plan"), 0.8);
    EXPECT_GE(Say("do", "acceptEdits"), 0.8);
    const auto last = engine.WaitForChat(engine.Server.Requests("/api/chat").size()).Messages;
    EXPECT_THAT(json::Write(last), AllOf(HasSubstr("Permission mode: plan"), HasSubstr("one.txt")));
}

}  // namespace
}  // namespace ui
