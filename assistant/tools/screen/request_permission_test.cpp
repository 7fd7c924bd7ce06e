#include <gmock/gmock.h>

#include "assistant/tools/args/test_workspace.h"
#include "assistant/tools/screen/tools.h"

namespace tools {
namespace {

using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

// Logs each question as "id: reason" before it returns Answer, so a question that ends in an error
// is logged as well.
struct person : PermissionAsker {
    base::Result<PermissionAnswer> AskPermission(base::Context&, const std::string& id,
                                                 const std::string& reason) override {
        Asked.push_back(id + ": " + reason);
        return Answer;
    }
    std::vector<screen::Access> Permissions(base::Context&) override { return Known; }

    // The order counts: the description test expects this sequence, and another test changes
    // accessibility as Known[1]. Grantable is left at its default, which has to allow asking, or
    // WordsTheAnswer would never get its answers.
    std::vector<screen::Access> Known{
        {.ID = "screen-recording", .Name = "Screen Recording", .Status = "granted"},
        {.ID = "accessibility", .Name = "Accessibility", .Status = "not-granted"},
    };
    // A Result, so that a test can store an error such as ErrCancelled as well as an answer.
    base::Result<PermissionAnswer> Answer;
    std::vector<std::string> Asked;
};

class RequestPermission : public testing::Test {
protected:
    test::Workspace workspace;
    // Must be declared before tool, which is built from it; members are initialised in the order
    // of their declaration.
    const std::shared_ptr<person> asker = std::make_shared<person>();
    const std::shared_ptr<assistant::Tool> tool = NewRequestPermissionTool(asker);
};

TEST_F(RequestPermission, DescribesThePermissionsAsTheyAreNow) {
    EXPECT_THAT(tool->Description(),
                HasSubstr("\n\nOn this computer now:\n- Screen Recording (screen-recording): allowed.\n"
                          "- Accessibility (accessibility): NOT allowed — working other apps: app_snapshot,"));
    // The same tool now has to describe a new list. No tools are known to need the camera, so its
    // line must end right after the state.
    asker->Known = {{.ID = "camera", .Name = "Camera", .Status = "needs-restart"}};
    EXPECT_THAT(tool->Description(), EndsWith("(camera): switched on, but Kovo Wenlo must be quit and reopened "
                                              "before it works."));
    EXPECT_THAT(json::Write(tool->Schema()), HasSubstr(R"("enum":["camera"])"));

    // With no permissions to ask for, registering must add no tool at all.
    asker->Known = {};
    assistant::Registry registry;
    RegisterPermissionTool(registry, asker);
    EXPECT_THAT(registry.Names(), testing::IsEmpty());
}

TEST_F(RequestPermission, AsksOnlyForWhatIsMissing) {
    // Compared as a whole, which also pins the capital that granted gives to "Screenshot".
    EXPECT_EQ(
        workspace.Call(*tool, R"({"permission": "screen-recording", "reason": "To look"})"),
        "Granted: Screen Recording is allowed. Screenshot, list_windows and the computer tools (open_app, "
        "computer_click, …) work from your next step.");
    // The blanks must survive inside the quotes, showing the model the id exactly as it sent it.
    EXPECT_THAT(workspace.Call(*tool, R"({"permission": " camera ", "reason": "To look"})"),
                StartsWith(R"(error: this computer has no permission " camera "; use an id)"));
    EXPECT_EQ(workspace.Call(*tool, R"({"permission": "accessibility"})"),
              "error: reason parameter is required");
    asker->Known[1].Detail = "It needs an X11 session.";
    asker->Known[1].Grantable = false;
    EXPECT_THAT(
        workspace.Call(*tool, R"({"permission": "accessibility", "reason": "To click"})"),
        StartsWith("error: nobody can allow Accessibility on this computer: It needs an X11 session. "));
    // Each of the four calls above, one already granted and three refused, must end without a
    // question.
    EXPECT_THAT(asker->Asked, testing::IsEmpty());
}

TEST_F(RequestPermission, WordsTheAnswer) {
    // Each row gives the answer and a piece of the reply it must lead to. PermissionAnswer is
    // filled by position: outcome, whether the person answered in the chat, and the time waited.
    const struct {
        base::Result<PermissionAnswer> answer;
        std::string words;
    } cases[] = {
        {PermissionAnswer{"granted"}, "Granted: Accessibility is allowed. Working other apps"},
        {PermissionAnswer{"declined"}, "Not now: the person chose not to allow Accessibility now."},
        {PermissionAnswer{"declined", true}, "bring it up. They answered in the chat instead"},
        {PermissionAnswer{"needs-restart"}, "Needs a restart: Accessibility is switched on"},
        {PermissionAnswer{"timed-out", false, "5 minutes"}, "was still not allowed after 5 minutes."},
        {PermissionAnswer{}, "was still not allowed after a few minutes."},
        {base::ErrCancelled, "error: cancelled"},
    };
    for (const auto& c : cases) {
        asker->Answer = c.answer;
        EXPECT_THAT(workspace.Call(*tool, R"({"permission": " accessibility ", "reason": " To click "})"),
                    HasSubstr(c.words));
        // Blanks around id and reason must be gone by the time the person is asked, and this holds
        // for the cancelled row too.
        EXPECT_EQ(asker->Asked.back(), "accessibility: To click");
    }
}

}  // namespace
}  // namespace tools
