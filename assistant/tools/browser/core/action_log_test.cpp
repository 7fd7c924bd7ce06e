#include "assistant/tools/browser/core/action_log.h"

#include <gtest/gtest.h>

namespace tools {
namespace {

std::string texts(const ActionLog& log) {
    std::string all;
    for (const auto& step : log.All("chat")) all += step.Text + (step.Decision ? "!" : "");
    return all;
}

TEST(ActionLog, KeepsTheNewestOfEachChat) {
    ActionLog log;
    log.Add("other", {.Action = "open", .At = base::Time::Unix(5)});
    for (int i = 0; i <= 400; i++) log.Add("chat", {.Action = "type", .Text = std::to_string(i)});
    EXPECT_EQ(log.Size("chat"), 400);
    EXPECT_EQ(log.All("chat").front().Text, "1");
    EXPECT_FALSE(log.All("chat").front().At.IsZero());
    EXPECT_EQ(log.All("other").at(0).At, base::Time::Unix(5));
    for (int i = 0; i < 49; i++) log.Add(std::to_string(i), {.Action = "open"});
    EXPECT_EQ(log.Size("other"), 0);
    EXPECT_EQ(log.Size("chat"), 400);
}

TEST(ActionLog, ForgetsADetourAndMarksDecisions) {
    ActionLog log;
    log.Add("chat", {.Text = "a", .After = "http://s/list"});
    log.Add("chat", {.Text = "b", .Before = "http://s/list", .After = "http://s/1"});
    log.Add("chat", {.Text = "c", .Before = "http://s/1", .After = "http://s/list"});
    log.Add("chat", {.Text = "d", .Before = "http://s/list", .After = "http://s/2"});
    log.Add("chat", {.Text = "e", .Before = "http://s/2", .After = "http://s/2"});
    for (const auto* neverLeft : {"", "http://s/2", "http://s/list?page=2"}) log.Back("chat", neverLeft);
    EXPECT_EQ(texts(log), "abcde");
    log.Back("chat", "http://s/list/#");
    EXPECT_EQ(texts(log), "abc");

    log.MarkDecisions("chat", 3, {});
    log.MarkDecisions("chat", 1, {.Action = "decide"});
    EXPECT_EQ(texts(log), "ab!c!");
    EXPECT_EQ(log.All("chat").back().Template.value().Action, "decide");
}

TEST(ActionLog, HoldsThePathToTheTabThatTheAgentIsIn) {
    ActionLog log;
    const auto add = [&](const char* text) { log.Add("chat", {.Text = text}); };
    log.Enter("chat", "A", false);
    add("a");
    add("t");
    log.Enter("chat", "Terms", true);
    add("b");
    EXPECT_EQ(texts(log), "atb");
    log.Enter("chat", "A", false);  // it came back, and neither has to open them nor to read them
    EXPECT_EQ(texts(log), "a");
    add("c");
    log.Enter("chat", "Terms", false);
    EXPECT_EQ(texts(log), "atb");
    log.Leave("chat", "Terms");
    log.Enter("chat", "A", false);
    EXPECT_EQ(texts(log), "ac");

    add("s");
    log.Enter("chat", "Sign-in", true);
    add("d");
    log.GoOn("chat", "A");  // which only it could lead to
    EXPECT_EQ(texts(log), "acsd");
}

TEST(ActionLog, ReadsPaths) {
    EXPECT_EQ(PathOf("https://s.example/book?x=1#step2"), "/book#step2");
    EXPECT_EQ(PathOf("https://s.example"), "");
}

}  // namespace
}  // namespace tools
