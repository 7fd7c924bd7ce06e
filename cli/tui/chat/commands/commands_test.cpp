/*
 * Checks the messages that the reporting commands build and the files that the writing commands
 * leave behind. One fixed conversation feeds both the context report and the export. Each test
 * that writes has its own temporary home and reads back what was said and what was stored. Order
 * matters inside those tests, since later calls run into files that earlier ones made.
 */
#include <gmock/gmock.h>
#include <unistd.h>

#include "base/files/files.h"
#include "cli/tui/chat/commands/reports.h"
#include "cli/tui/chat/commands/written_files.h"
#include "testing/home.h"

namespace cli::tui::chat {
namespace {

using testing::HasSubstr;

// The sizes are counted in bytes: 中文 gives 6, "Yes\n" gives 4, and the two folded calls give 5 and
// 6. The blank thinking entry must leave no trace in the report or the export.
const std::vector<Entry> entries{
    {.Role = Role::User, .Content = "中文"},
    {.Role = Role::Thinking, .Content = " "},
    {.Role = Role::ToolGroup,
     .Tools = {{.Role = Role::Tool, .Content = "first"}, {.Role = Role::Tool, .Content = "second"}}},
    {.Role = Role::Assistant, .Content = "Yes\n"},
};

// Flattens success and failure into one string, so a single comparison covers either outcome.
std::string said(const base::Result<std::string>& outcome) {
    return outcome ? *outcome : outcome.error().Text();
}

TEST(Reports, TheContextCountsFoldedCallsToo) {
    // Tool output is 11 against 6 + 4 = 10 for the rest, just enough for the closing remark to
    // appear.
    EXPECT_THAT(DescribeContext(entries, "", 1632),
                HasSubstr("  tool output              11 chars (2 calls)\n"
                          "  total                    21 chars\n"
                          "\nWith the system prompt and the tools, the next request holds roughly 1632 tokens.\n"
                          "\nMost of"));
}

TEST(Reports, AnImportTellsOfEverySkill) {
    EXPECT_EQ(SkillsImportSummary({.Source = "pi", .SourceDir = "/d"}), "No pi skills found at /d.");
    EXPECT_EQ(SkillsImportSummary({.SourceDir = "/d",
                                   .Imported = {"a"},
                                   .Existing = {"b", "c"},
                                   .Failures = {{"e", base::Error("bad")}}}),
              "Imported 1 skill from /d.\nAlready present (left unchanged): b, c.\nSkipped e: bad.");
}

TEST(WrittenFiles, AnExportHoldsFoldedCallsAndReplacesNothing) {
    test::TemporaryHome home;
    EXPECT_EQ(said(ExportConversation(entries, "m", home.Path(), " notes.md ")),
              "Wrote " + home.File("notes.md"));
    // A home path and, in the next call, an absolute path both win over the working folder "/".
    EXPECT_EQ(said(ExportConversation({}, "m", "/", "~/own.md")), "Wrote " + home.File("own.md"));
    EXPECT_THAT(said(ExportConversation({}, "m", "/", home.File("notes.md"))), HasSubstr("already exists"));
    // Just the end is compared, because the heading holds the time of the export.
    EXPECT_THAT(
        files::Read(home.File("notes.md")).value_or(""),
        testing::EndsWith(
            " · model m\n\n## You\n\n中文\n\n> tool: first\n\n> tool: second\n\n## Assistant\n\nYes\n"));
    EXPECT_THAT(said(ExportConversation(entries, "", home.Path(), "")),
                testing::ContainsRegex("/conversation-[0-9]{8}-[0-9]{6}.md$"));
    EXPECT_FALSE(ExportConversation(entries, "", home.Path(), "no/such.md"));
}

TEST(WrittenFiles, ARequestIsSavedUnderAPlainName) {
    test::TemporaryHome home;
    // The order counts: "out" fails because "> out" has already made out.json.
    const std::pair<std::string_view, std::string> cases[] = {
        {"> out", "saved as out.json"},
        {"Other.JSON", "saved as Other.JSON"},
        {"out", home.File("out.json") + " already exists; choose another name"},
        {"a b", "usage: /save <filename>"},
        {"", "usage: /save <filename>"},
        {"../x", "save filename must be a file name, not a path"},
    };
    for (const auto& [arguments, outcome] : cases)
        EXPECT_EQ(said(SaveRequest({.Model = "<m>"}, home.Path(), arguments)), outcome);
    EXPECT_EQ(files::Read(home.File("out.json")).value_or(""),
              "{\n  \"model\": \"\\u003cm\\u003e\",\n  \"messages\": null,\n  \"options\": null\n}\n");
    // A lone brace is not complete JSON, so the request is refused before a file is made.
    EXPECT_FALSE(SaveRequest({.Format = {"{"}}, home.Path(), "broken"));
}

TEST(WrittenFiles, TheStarterFileIsNotWrittenThroughALink) {
    test::TemporaryHome home;
    // The link points at nothing, yet its name is taken. Writing through it would create
    // "elsewhere".
    ASSERT_EQ(::symlink("elsewhere", home.File("AGENTS.md").c_str()), 0);
    EXPECT_THAT(said(WriteStarterAgentsFile(home.Path())), HasSubstr("already exists"));
    ASSERT_TRUE(files::Remove(home.File("AGENTS.md")));
    EXPECT_THAT(said(WriteStarterAgentsFile(home.Path())), HasSubstr("Wrote AGENTS.md."));
    // The size includes the newline added behind the starter text, so an edit that changes the
    // text's length must change this number too.
    EXPECT_EQ(files::Stat(home.File("AGENTS.md"))->Size, 599u);
}

}  // namespace
}  // namespace cli::tui::chat
