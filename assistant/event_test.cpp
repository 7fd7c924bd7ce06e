/*
 * Checks how failures of several sinks are joined or forgiven, and what an event's JSON contains.
 */
#include "assistant/event.h"

#include <gmock/gmock.h>

namespace assistant {
namespace {

// A kind of this test's own, to show that Is still finds it after Wrap and Join.
inline constexpr base::ErrorKind errPageClosed{"the page was closed"};

std::shared_ptr<EventSink> sink(std::function<base::Result<>(const Event&)> function) {
    return std::make_shared<EventSinkFunc>(std::move(function));
}

TEST(Emit, ReachesTheSinksAfterAFailedOne) {
    std::vector<std::string> seen;
    // A failing sink, a null one, one with an empty function, a working one and another that
    // fails: the working one must be reached, and both errors kept.
    const EventSinks sinks{
        sink([](const Event&) { return base::Error(errPageClosed).Wrap("send"); }),
        nullptr,
        sink(nullptr),
        sink([&](const Event& event) { return seen.push_back(event.Content), base::Result<>(); }),
        sink([](const Event&) { return base::Error(base::ErrPermission, "disk full"); }),
    };
    const auto done = Emit(sinks, {.Type = event::MessageDelta, .Content = "hello"});
    EXPECT_THAT(seen, testing::ElementsAre("hello"));
    ASSERT_FALSE(done);
    // The texts stand in the order of the sinks, one on each line.
    EXPECT_EQ(done.error().Text(), "send: the page was closed\ndisk full");
    EXPECT_TRUE(done.error().Is(errPageClosed));
    EXPECT_TRUE(done.error().Is(base::ErrPermission));
    EXPECT_TRUE(Emit({}, {}));

    base::Context ctx;
    EXPECT_FALSE(EmitIgnoringCancelled(ctx, sinks, {}));
    ctx.Cancel();
    // The same sinks fail again, but now the context is cancelled.
    EXPECT_TRUE(EmitIgnoringCancelled(ctx, sinks, {}));
}

TEST(Event, WritesOnlyWhatIsSet) {
    EXPECT_EQ(json::Write(Event{.Type = "retry"}), R"({"type":"retry"})");
    // The arguments are given with b first and written with a first.
    EXPECT_EQ(json::Write(Event{.Type = "tool_started", .Args = {{"b", 1}, {"a", "x"}}, .Tokens = 5}),
              R"({"type":"tool_started","args":{"a":"x","b":1},"tokens":5})");
}

TEST(Event, CarriesPicturesWithTheirType) {
    // Only the empty picture is dropped; "?" stays, though it is no picture format.
    const auto media = MediaOf({{"\x89PNG\r\n\x1a\n..."}, {""}, {"?"}});
    ASSERT_EQ(media.size(), 2u);
    EXPECT_EQ(json::Write(media[0]), R"({"type":"image/png"})");
    EXPECT_EQ(media[0].Data, "\x89PNG\r\n\x1a\n...");
}

}  // namespace
}  // namespace assistant
