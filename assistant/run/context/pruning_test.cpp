/*
 * Checks that pruning takes away only what may go, and that a conversation built message by
 * message loses its pictures several at a time. The picture tests pass messages through
 * PruneImages or AppendAsSent and then read from the pictures and notes that are left what
 * happened to each. Where sizes matter, filler strings of a known length stand for the pictures.
 */
#include "assistant/run/context/pruning.h"

#include <gmock/gmock.h>

namespace assistant {
namespace {

using namespace testing;

// The length must be at least 4, that of the fixed beginning, or the subtraction wraps around. The
// two line breaks make the three lines that the note reports.
sdk::Message output(std::string tool, std::size_t length) {
    return {.Role = "tool", .Content = "a\nb\n" + std::string(length - 4, 'c'), .ToolName = std::move(tool)};
}

TEST(MicroCompact, ClearsOnlyOldOutputThatCanBeHadAgain) {
    Messages messages{output("write", 500), output("read", 199), output(" bash ", 200)};
    messages.insert(messages.end(), 7, output("read", 500));
    // A keep of 0 means six, so of the seven long reads only the oldest, at index 3, goes,
    // together with the bash output of exactly 200 characters. The read of 199 is too short.
    const auto result = MicroCompact(messages, 0);
    EXPECT_EQ(result.Cleared, 2);
    // A quarter of the characters, less 30 tokens for the note that takes their place.
    EXPECT_EQ(result.SavedTokens, (50 - 30) + (125 - 30));
    EXPECT_EQ(result.Messages[2].Content,
              "[Earlier tool output cleared to free context. Re-run the tool if you need this detail again.] "
              "( bash  output, ~3 lines)");
    for (const auto kept : {0, 1, 4, 9}) EXPECT_EQ(result.Messages[kept].Content, messages[kept].Content);
    EXPECT_FALSE(MicroCompact(result.Messages, 6).Changed());
}

// A letter for each message: "a" is an answer, "p" the person's picture, "s" a screenshot; capital ones
// have 1.5 MB.
TEST(PruneImages, KeepsWhatIsNewAndThenTheNewest) {
    // News is the newest message with pictures and those after the last answer. In "psa" the s is
    // answered but still the newest, so it becomes u. In "SSSa" two of 1.5 MB would exceed 2.5 MB,
    // so one stays.
    const struct {
        std::string_view Given;
        ImageLimits Limits;
        std::string_view Want;  // kept, pruned, or left out of the upload
    } cases[] = {
        {"sssssssss", EveryRequest, "kkkkkkkkk"},
        {"sssssssssa", EveryRequest, "pppppkkkka"},
        {"SSS", EveryRequest, "kkk"},
        {"SSSa", EveryRequest, "ppka"},
        {"ppsassssssa", EveryRequest, "kkpappkkkka"},
        {"PPPPPa", EveryRequest, "pkkkka"},
        {"ssa", SmallUploads, "pka"},
        {"Sss", SmallUploads, "uuk"},
        {"psa", NoImages, "pua"},
    };
    for (const auto& c : cases) {
        Messages messages;
        for (const auto letter : c.Given) {
            auto& message = messages.emplace_back();
            message.Role = letter == 'a' ? "assistant" : std::tolower(letter) == 'p' ? "user" : "tool";
            if (letter != 'a') message.Images = {{std::string(std::isupper(letter) ? 1'500'000 : 1, '?')}};
        }
        PruneImages(messages, c.Limits);
        // Pictures kept along with a note add two letters, and pictures lost without one add none,
        // so either mistake shows in the comparison.
        std::string got;
        for (const auto& message : messages) {
            if (message.Role == "assistant") got += 'a';
            if (!message.Images.empty()) got += 'k';
            if (message.Content.contains(" was here")) got += 'p';
            if (message.Content.starts_with("[The screenshot attached here is left out")) got += 'u';
        }
        EXPECT_EQ(got, c.Want) << c.Given;
    }
}

// The cloud reads anew all that follows a message which has changed.
TEST(PruneImages, SeveralGoAtOnceAndThenNoneForAWhile) {
    Messages sent;
    bool pictured = false;
    std::string changes;
    for (int picture = 1; picture <= 14; picture++) {
        // Not ||, which would skip the answer when the picture's message has already changed
        // something.
        const bool changed = AppendAsSent(sent, {.Role = "tool", .Images = {{"?"}}}, pictured) |
                             AppendAsSent(sent, {.Role = "assistant", .Content = "Seen."}, pictured);
        changes += changed ? '!' : '.';
    }
    // The fifth picture is one more than four, and two stay. The sixth and seventh make four
    // again, so the eighth is the next to change anything.
    EXPECT_EQ(changes, "....!..!..!..!");
    EXPECT_EQ(std::ranges::count_if(sent, [](const auto& message) { return !message.Images.empty(); }), 2);
}

TEST(PruneImages, TheNoteTellsWhatWasThereAndHowToSeeItAgain) {
    const sdk::ToolCall call{"1", {.Name = "read", .Arguments = {{"path", "cat.png"}}}};
    // It has the ID of the call before but another path: the note on an output must name the file
    // of the call that precedes it, not of a later one.
    const sdk::ToolCall other{"1", {.Name = "read", .Arguments = {{"path", "dog.png"}}}};
    Messages messages{{.Role = "user", .Content = "These.", .Images = {{"a"}, {"bb"}}},
                      {.Role = "assistant", .ToolCalls = {call}},
                      {.Role = "tool", .Images = {{"c"}}, .ToolCallID = "1"},
                      {.Role = "tool", .Images = {{"d"}, {"e"}}},
                      {.Role = "assistant", .Content = "Seen.", .ToolCalls = {other}},
                      {.Role = "tool", .Content = "Three windows.", .Images = {{"f"}, {"g"}, {"h"}}}};
    // One character for each picture but "bb": 1 + 2 + 6.
    EXPECT_EQ(PruneImages(messages, NoImages).Bytes, 9);
    EXPECT_THAT(messages[0].Content, StartsWith("These.\n\n[2 pictures that the person sent were here"));
    EXPECT_THAT(messages[2].Content, StartsWith("[What \"cat.png\" shows was here"));
    EXPECT_THAT(messages[3].Content, StartsWith("[An earlier 2 screenshots was here"));
    EXPECT_THAT(messages[5].Content,
                StartsWith("Three windows.\n\n[The 3 screenshots attached here are left out"));
}

}  // namespace
}  // namespace assistant
