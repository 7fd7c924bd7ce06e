/*
 * Tests how outputs are cut, what the text tells the model about the rest, and which saved files
 * stay on disk. The fixture points TMPDIR at a temporary home and provides a call, a long output
 * and a folder for saved outputs. Lengths are checked through Within and WithinRoom, the files
 * through the folder's listing after outputs have been saved or new files made.
 */
#include "assistant/run/context/tool_output.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <algorithm>

#include "assistant/run/context/estimate.h"
#include "assistant/saved_outputs.h"
#include "testing/home.h"

namespace assistant {
namespace {

using namespace testing;

class ToolOutputs : public Test {
protected:
    static std::string linesOf(int count) {
        std::string text;
        for (int i = 1; i <= count; i++) text += fmt::format("line {}\n", i);
        return text;
    }

    test::TemporaryHome home;
    // Members are built in this order, so the variable is set by the time `folder` is worked out.
    test::Variable temporary{"TMPDIR", home.Path()};
    const sdk::ToolCall call{.ID = "1", .Function = {.Name = "my/tool"}};
    // Two different halves, so that a test can tell the beginning from the end. Its 70,000
    // characters exceed even the largest limit, 50,000.
    const std::string output = std::string(35'000, '<') + std::string(35'000, '>');
    const std::string folder = SavedOutputsFolder("chat/../x");
};

TEST_F(ToolOutputs, ASmallWindowKeepsLess) {
    // Both sides of each border: 4,096 is still the smallest class, 8,192 still the middle one.
    const std::pair<std::int64_t, std::int64_t> cases[] = {
        {0, 50'000}, {4'096, 3'200}, {4'097, 6'000}, {8'192, 6'000}, {8'193, 50'000}};
    for (const auto& [window, most] : cases) {
        ToolOutput whole("tool", {output});
        const auto length = RuneCount(WithinRoom(whole, call, {.Window = window}).value());
        // The marker counts towards the limit, and a result may fall short by less than 300, too
        // little to be mistaken for another row.
        EXPECT_THAT(length, AllOf(Le(most), Gt(most - 300))) << window;
    }
}

TEST_F(ToolOutputs, OnlyWhatWasSavedIsCalledSaved) {
    ToolOutput saved("my/tool", {output}, folder);
    saved.Add("A note.");
    // The note was added apart from the output, so it follows the cut text whole, and the saved
    // file below does not contain it.
    const auto told = saved.Within(10'000);
    EXPECT_THAT(told, AllOf(ContainsRegex("complete output is saved at .*/my_tool-......\\.txt: search it"),
                            EndsWith(">\n\nA note.")));
    (void)saved.Within(5'000);  // the second cut saves nothing anew
    const auto kept = files::List(folder).value();
    ASSERT_THAT(kept, SizeIs(1));
    EXPECT_EQ(files::Read(files::Join(folder, kept[0].Name)).value(), output);

    EXPECT_THAT(ToolOutput("tool", {output}).Within(10'000), HasSubstr("if more detail is needed.]"));
    // A million characters never reached the content, so a file of it would not be complete and
    // must not be called so. The limit of 80,000 is above the output's length: the gap alone
    // brings the marker.
    const Passage withGap{.Length = output.size(), .Missing = 1'000'000};
    EXPECT_THAT(ToolOutput("tool", {.Content = output, .Passages = {withGap}}, folder).Within(80'000),
                AllOf(HasSubstr("omitted ~250"), HasSubstr("if more detail is needed.]")));
    // Another account may have taken the name in a folder that all share.
    ASSERT_EQ(::chmod(std::string(files::Folder(folder)).c_str(), 0755), 0);
    // With the folder open to others nothing is saved there, so the text must not name a file.
    EXPECT_THAT(ToolOutput("tool", {output}, folder).Within(10'000), HasSubstr("if more detail is needed.]"));
}

// A model that asks for many long pages at once reads on in them afterwards.
TEST_F(ToolOutputs, ManySmallOnesAreAllKept) {
    // The files are empty, which shows that their number alone removes none.
    for (int i = 0; i < 30; i++) ASSERT_TRUE(NewSavedOutput(folder, "web_fetch"));
    EXPECT_THAT(files::List(folder).value(), SizeIs(30));
}

// Each may have 64 MB.
TEST_F(ToolOutputs, OnlyTheLatestAreKeptAndThoseThatGoOn) {
    // Held until the end of the test, so its file stays open while the others come and go.
    const auto first = NewSavedOutput(folder, "shell").value();  // of a command that still runs
    std::string second, last;
    for (int i = 0; i < 20; i++) {
        const auto file = NewSavedOutput(folder, "bash").value();
        (i == 0 ? second : last) = file.Path;
        // Sets the size without writing 64 MB. Twenty of them claim 1,280 MB.
        ASSERT_EQ(::ftruncate(file.File.Number(), 64 << 20), 0);
        // Dates one second apart make the order certain, however quickly the files are made:
        // `second` is the oldest of the twenty and `last` the newest.
        const timespec date{.tv_sec = 1'000'000'000 + i, .tv_nsec = 0}, dates[2] = {date, date};
        ASSERT_EQ(::futimens(file.File.Number(), dates), 0);
    }
    EXPECT_THAT(files::List(folder).value(), SizeIs(Lt(15)));
    EXPECT_TRUE(files::Exists(first.Path) && files::Exists(last));
    EXPECT_FALSE(files::Exists(second));
}

TEST_F(ToolOutputs, TakeOnlyTheRoomThatIsLeft) {
    ToolOutput large("tool", {output}), small("tool", {std::string(1'000, 'x')});
    // Of the 1,000 tokens left, the message around the output and the margin are paid first, so
    // the whole stays below 1,000 but uses more than 800.
    const auto cut = WithinRoom(large, call, {.Budget = 10'000, .Used = 9'000});
    EXPECT_THAT(EstimateMessageTokens(ToolMessage(call, cut.value())), AllOf(Gt(800), Lt(1'000)));
    // Only 50 tokens are left, fewer than the margin.
    const ToolOutputRoom full{.Budget = 10'000, .Used = 9'950};
    EXPECT_FALSE(WithinRoom(small, call, full));
}

TEST_F(ToolOutputs, AFileIsCutAtALineAndTellsHowToGoOn) {
    const auto text = linesOf(1'000);
    ToolResult read{.Content = text, .Passages = {{.Length = text.size(), .FirstLine = 11, .LastLine = 5'010}}};
    EXPECT_THAT(
        ToolOutput("read", read).Within(1'000),
        EndsWith(
            "line 88\n[Lines 11 to 98 are shown, and the text goes on to line 5010. Go on with start=99.]"));
    // Nothing is cut here, yet the file has more than the content, so the hint is still needed.
    EXPECT_THAT(ToolOutput("read", read).Within(50'000),
                EndsWith("line 1000\n[Lines 11 to 1010 are shown, and the text "
                         "goes on to line 5010. Go on with start=1011.]"));
    // Now the content reaches the passage's last line, and the text comes back unchanged.
    read.Passages[0].LastLine = 1'010;
    EXPECT_EQ(ToolOutput("read", read).Within(50'000), text);
}

TEST_F(ToolOutputs, SeveralFilesShareTheRoomFairly) {
    ToolResult read;
    for (const auto count : {1'000, 3, 1'000}) {
        const auto text = linesOf(count);
        read.Content += "= a =\n";
        // Taken after the heading and before the text, so that the heading lies outside the
        // passage.
        read.Passages.push_back({.Begin = read.Content.size(),
                                 .Length = text.size(),
                                 .FirstLine = 1,
                                 .LastLine = count,
                                 .File = "a"});
        read.Content += text;
    }
    const auto told = ToolOutput("read_files", read).Within(2'000);
    EXPECT_LE(told.size(), 2'000u);
    // The file of three lines is shown whole, and the two long ones share the rest evenly, with 70
    // to 89 lines each.
    const std::string cut =
        R"(\[Lines 1 to (7|8)[0-9] are shown, and the text goes on to line 1000\. Go on with read, path="a", start=..\.\])";
    EXPECT_THAT(told, ContainsRegex("= a =\nline 1\n(.|\n)*" + cut +
                                    "= a =\nline 1\nline 2\nline 3\n= a =\nline 1\n(.|\n)*" + cut));
}

TEST_F(ToolOutputs, AStoredOutputIsCutOnce) {
    sdk::Message message{.Role = "tool", .Content = std::string(100'000, 'x')};
    LimitToolOutput(message);
    const auto once = message.Content;
    LimitToolOutput(message);
    EXPECT_EQ(message.Content, once);
    // Three quarters of 50,000 characters stay in front, so the marker starts at 37,500, which is
    // about 9,375 tokens.
    EXPECT_THAT(once.substr(37'500, 200), StartsWith("\n\n[tool output truncated: showing first ~9375 tokens"));
}

}  // namespace
}  // namespace assistant
