/*
 * Checks that a skill the person chooses enters the conversation as a tool call with its result,
 * and which loads outlive a compaction. The fixture's Activate runs ActivateSkill on a catalogue
 * of one skill, with a sink that records the events and fails at the type named in failAt. The
 * tests hold the returned messages against those events: both must carry the same call ID and
 * text.
 */
#include "assistant/skills/activation.h"

#include <gmock/gmock.h>

#include "assistant/skills/test_skills.h"

namespace assistant {
namespace {

using ::testing::ElementsAre, ::testing::StartsWith;

class Activation : public ::testing::Test {
protected:
    Activation() { EXPECT_TRUE(catalog.AddCloudSkill("notes", "org", test::SkillDocument("notes"))); }

    base::Result<std::vector<sdk::Message>> Activate(std::string_view name) {
        const auto sink = std::make_shared<EventSinkFunc>([&](const Event& event) -> base::Result<> {
            events.push_back(event);
            return event.Type == failAt ? base::Error("sink failed") : base::Result<>();
        });
        return ActivateSkill(ctx, &catalog, name, {sink}, {.RunID = "run", .WorkingDir = "/w"});
    }

    base::Context ctx;
    SkillCatalog catalog;
    std::vector<Event> events;
    std::string failAt;
};

TEST_F(Activation, LooksLikeACallOfTheModelAndSendsNoTextTwice) {
    const auto first = Activate(" notes ").value();
    ASSERT_EQ(first.size(), 2);
    const auto& call = first[0].ToolCalls.at(0);
    EXPECT_EQ(call.Function.Arguments.String(), R"({"name":"notes"})");
    EXPECT_EQ(first[1].ToolCallID, call.ID);
    EXPECT_EQ(first[1].Content, "<skill name=\"notes\">\nDo it.\n</skill>");
    ASSERT_EQ(events.size(), 3);
    EXPECT_EQ(events[0].ToolCalls.at(0).ID, call.ID);
    EXPECT_EQ(json::Write(events[1]), R"({"type":"tool_started","runId":"run","toolCallId":")" + call.ID +
                                          R"(","toolName":"skill","workingDir":"/w","args":{"name":"notes"}})");
    EXPECT_EQ(events[2].ToolStatus, "done");
    EXPECT_EQ(events[2].Content, first[1].Content);

    // The Conversation only points at `first`, so that has to stay alive and unchanged while ctx
    // is used.
    ctx.Set(Conversation{&first});
    const auto second = Activate("notes").value();
    EXPECT_THAT(second[1].Content, StartsWith("The notes skill is already loaded"));
    EXPECT_NE(second[1].ToolCallID, call.ID);
    // What counts is the text, not the name: notes with other instructions is given in full again.
    EXPECT_THAT(SkillLoadResult(ctx, {.Name = "notes", .Instructions = "Changed."}), StartsWith("<skill"));
}

TEST_F(Activation, TellsNothingWhenThereIsNothingToLoad) {
    EXPECT_TRUE(Activate(" ")->empty());
    EXPECT_FALSE(Activate("unknown"));
    EXPECT_EQ(test::ErrorText(ActivateSkill(ctx, nullptr, "notes", {}, {})), "skills are unavailable");
    ctx.Cancel();
    EXPECT_TRUE(Activate("notes").error().Is(base::ErrCancelled));
    EXPECT_TRUE(events.empty());
}

TEST_F(Activation, FailsWithItsSink) {
    failAt = event::ToolFinished;
    EXPECT_EQ(test::ErrorText(Activate("notes")), "sink failed");
}

TEST(CarrySkills, KeepsTheNewestLoadsThatFit) {
    auto load = [](const std::string& name, std::size_t tokens, char fill = 'x') {
        const Skill skill{.Name = name, .Instructions = std::string(tokens * 4, fill)};
        return sdk::Message{.Role = "tool", .Content = skill.Content()};
    };
    const std::vector<sdk::Message> kept = {load("kept", 10)};
    // From the newest back, with 8000 tokens: the quoted text is no tool result, "No Name" is no
    // skill name, "large" is too big alone, and "kept" is still there. The newer "twice" and
    // "small" take about 6000; the older "twice" gives way to the newer, and "last-straw" would
    // make it about 9000. Two skills of two messages each make four, "small" first as the older.
    const std::vector<sdk::Message> summarised = {
        load("last-straw", 3000), load("twice", 10, 'o'),
        load("small", 3000),      load("twice", 3000, 'n'),
        load("kept", 10),         load("large", 9000),
        load("No Name", 10),      {"user", load("quoted", 10).Content},
    };
    const auto carried = CarrySkills(summarised, kept, 8000);
    EXPECT_THAT(carried.Dropped, ElementsAre("large", "last-straw"));
    ASSERT_EQ(carried.Messages.size(), 4);
    EXPECT_EQ(carried.Messages[0].ToolCalls.at(0).ID, "call_skill_carried_small");
    EXPECT_EQ(carried.Messages[3].ToolCallID, "call_skill_carried_twice");
    EXPECT_EQ(carried.Messages[3].Content, summarised[3].Content);
}

}  // namespace
}  // namespace assistant
