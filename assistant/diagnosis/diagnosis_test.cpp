/*
 * Fills a temporary home with settings, memories and project files, runs Diagnose on the project
 * folder in it and compares the rows or their formatted text. The cases go from an empty folder
 * over an unusable workspace to one where many areas have something to tell.
 */
#include "assistant/diagnosis/diagnosis.h"

#include <gmock/gmock.h>

#include "assistant/prompt/memories.h"
#include "base/files/files.h"
#include "testing/home.h"

namespace assistant {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

class Diagnosis : public testing::Test {
protected:
    Diagnosis() { EXPECT_TRUE(files::MakeFolders(workspace)); }
    // The name is relative to the home, so the project's own files begin with "project/" and the
    // user's don't.
    void Put(const std::string& name, std::string_view content) {
        ASSERT_TRUE(files::WriteAtomic(home.File(name), content));
    }
    std::string Report() { return FormatDiagnostics(Diagnose(workspace)); }

    // Must stay before workspace, which is made from it: members are initialised in the order of
    // their declaration.
    test::TemporaryHome home;
    const std::string workspace = home.File("project");
};

TEST_F(Diagnosis, AnEmptyFolderHasNothingWrong) {
    EXPECT_THAT(Report(),
                StartsWith("workspace      ok       " + workspace +
                           "\npermissions    ok       mode default, 0 rule(s) loaded\nrules          -"));
    EXPECT_THAT(Report(), HasSubstr("memory         -        0 memories\n"));
    EXPECT_THAT(Report(), testing::EndsWith("mcp            -        no server configuration found"));
    EXPECT_THAT(Report(), testing::Not(HasSubstr("warning")));
}

TEST_F(Diagnosis, AWorkspaceThatIsNoneIsAProblem) {
    // A file where a folder is wanted: the path exists but is no directory.
    Put("file", "");
    EXPECT_THAT(FormatDiagnostics(Diagnose(" ")), StartsWith("workspace      PROBLEM  no workspace is set"));
    // The workspace is the first area in the table, so its row is at the front.
    EXPECT_EQ(Diagnose(home.File("file")).front().Detail, home.File("file") + " is not a readable directory");
}

TEST_F(Diagnosis, TellsWhatIsBrokenAndWhatWaits) {
    Put(".kovowenlo/settings.json", R"({"defaultMode":"bypassPermissions","outputStyle":"pirate"})");
    Put(".kovowenlo/mcp.json", "{}");
    Put("project/.mcp.json", "{}");
    Put("project/AGENTS.md", "Be brief.");
    // A lone brace is no valid JSON, which brings the "settings problem" row.
    Put("project/.kovowenlo/settings.local.json", "{");
    // The rule and the hook come from the project and wait for consent, hence 0 rules loaded and 0
    // hooks trusted below. The raw string needs its x delimiter because the rule's text contains a
    // parenthesis followed by a quote.
    Put("project/.kovowenlo/settings.json",
        R"x({"permissions":{"allow":["bash(make)"]},"hooks":[{"event":"Stop","command":"say done"}]})x");
    // One more than the 8 that pass without a hint.
    for (int i = 0; i < 9; i++)
        ASSERT_TRUE(SaveTypedMemory(workspace, {.Title = std::to_string(i), .Content = "x"}));

    const auto report = Report();
    for (const auto* row : {
             "permissions    warning  settings problem: ",
             "mode bypassPermissions, 0 rule(s) loaded — nothing will ask for approval in this mode",
             "consent        warning  ignored until you agree to it: allow rule: bash(make)",
             "bytes of project instructions loaded",
             "hooks          warning  0 trusted, 1 awaiting your approval",
             "9 memories — consider writing a MEMORY.md index",
             "output style   warning  \"pirate\" is configured but no such style exists",
             ".mcp.json (project scope, needs your approval before use), user mcp.json",
         })
        EXPECT_THAT(report, HasSubstr(row));
}

}  // namespace
}  // namespace assistant
