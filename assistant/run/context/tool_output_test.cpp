#include "assistant/run/context/tool_output.h"

#include <gmock/gmock.h>

#include <algorithm>

#include "assistant/run/context/estimate.h"
#include "base/files/files.h"
#include "testing/home.h"

namespace assistant {
namespace {

using namespace testing;

class ToolOutput : public Test {
protected:
    test::TemporaryHome folder;
    test::Variable temporary{"TMPDIR", folder.Path()};
    const sdk::ToolCall call{.ID = "../é 1", .Function = {.Name = "my/tool"}};
    const std::string output = std::string(35'000, '<') + std::string(35'000, '>');
};

TEST_F(ToolOutput, ASmallWindowKeepsLess) {
    const std::pair<std::int64_t, int> cases[] = {
        {0, 60'000}, {4'096, 3'200}, {4'097, 6'000}, {8'192, 6'000}, {8'193, 60'000}};
    for (const auto& [window, want] : cases) {
        const auto content = ToolMessageWithBudget(call, output, {.Window = window}).Content;
        EXPECT_EQ(std::ranges::count(content, '<') + std::ranges::count(content, '>'), want) << window;
    }
}

TEST_F(ToolOutput, WhatIsCutIsSaved) {
    const auto message = ToolMessage(call, output);
    const auto name = files::List(folder.Path())->at(0).Name;
    EXPECT_THAT(name, MatchesRegex("kovowenlo-my-tool-output-[0-9a-f]+\\.txt"));
    EXPECT_TRUE(
        message.Content.contains("The full output was saved to " + folder.File(name) + "; read or search"));
    EXPECT_TRUE(files::Read(folder.File(name)).value() == output);
    EXPECT_EQ(files::Stat(folder.File(name))->Mode, 0600);
}

TEST_F(ToolOutput, GoesOnWithoutAPlaceToSaveIt) {
    test::Variable broken("TMPDIR", "/dev/null/tmp");
    EXPECT_TRUE(ToolMessage(call, output).Content.contains("if more detail is needed.]\n\n"));
    EXPECT_TRUE(PersistToolResult("run", call, output) == output);
}

TEST_F(ToolOutput, TakesOnlyTheRoomThatIsLeft) {
    const auto cut = ToolMessageWithBudget(call, output, {.Budget = 10'000, .Used = 9'000});
    EXPECT_THAT(EstimateMessageTokens(cut), AllOf(Gt(900), Lt(1'000)));
    EXPECT_FALSE(ToolOutputFullyOmitted(cut));
    const auto omitted =
        ToolMessageWithBudget(call, std::string(1'000, 'x'), {.Budget = 10'000, .Used = 9'950});
    EXPECT_EQ(omitted.Content,
              "[tool output truncated: output omitted because the context is full; omitted ~250 tokens. Use a "
              "narrower command, line range, or search query if more detail is needed.]");
    EXPECT_TRUE(ToolOutputFullyOmitted(omitted));
}

TEST_F(ToolOutput, ARepeatedIdKeepsTheEarlierFile) {
    const auto path = folder.File("kovowenlo-tool-results/result/_____1.txt");
    EXPECT_EQ(PersistToolResult("", call, output),
              "[The my/tool output was 70000 characters — too large to keep in context. The COMPLETE output is "
              "saved at " +
                  path + "; read that file (or search it) if you need the elided middle.]\n\n" +
                  std::string(2'500, '<') + "\n\n[... 65000 characters elided; full output at " + path +
                  " ...]\n\n" + std::string(2'500, '>'));
    EXPECT_THAT(PersistToolResult("", call, "another"), HasSubstr("_____1-2.txt"));
    EXPECT_TRUE(files::Read(path).value() == output);
    EXPECT_EQ(files::Stat(std::string(files::Folder(path)))->Mode, 0700);
}

TEST_F(ToolOutput, AStoredOutputIsCutOnce) {
    sdk::Message message{.Role = "tool", .Content = std::string(100'000, 'x')};
    LimitToolOutput(message);
    LimitToolOutput(message);
    EXPECT_THAT(message.Content.substr(45'000, 200),
                StartsWith("\n\n[tool output truncated: showing first ~11250 tokens and last ~3750 tokens; "
                           "omitted ~10000 tokens."));
    EXPECT_THAT(files::List(folder.Path()).value(), IsEmpty());
}

}  // namespace
}  // namespace assistant
