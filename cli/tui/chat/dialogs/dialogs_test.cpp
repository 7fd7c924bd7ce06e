#include <gmock/gmock.h>

#include "cli/tui/chat/dialogs/approval.h"
#include "cli/tui/chat/dialogs/inspector.h"
#include "cli/tui/chat/dialogs/model_picker.h"
#include "cli/tui/chat/dialogs/sign_in.h"
#include "cli/tui/chat/dialogs/think_picker.h"
#include "sdk/error.h"

namespace cli::tui::chat {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;

TEST(ApprovalPrompt, TellsWhatOneCallWouldDo) {
    const struct {
        std::string Tool, Arguments, Detail, Always;
    } cases[] = {
        {"bash", R"({"command":"ls"})", "  $ ls\n", "this command"},
        {"bash", R"({"command":" "})", "Bash wants to run\n", "Bash"},
        {"edit", R"({"path":"a","edits":[{"old_text":"äb","newText":"c"},{"old_text":"d"},1]})",
         "  path: a\n  edits: 2 (old: 3 chars, new: 1 chars)\n", "Edit"},
        {"edit", R"({"path":"a","edits":"[{"})", "  path: a\n  edits: 2 chars\n", "Edit"},
        {"edit", R"({"path":"a","new_text":"abc"})", "  path: a\n  new_text: 3 chars\n", "Edit"},
        // The tool makes both of these.
        {"edit", R"({"path":"a","edits":[{"oldText":"1\n2","newText":""}],"old_text":"3","new_text":"4"})",
         "  path: a\n  edits: 1 (old: 3 chars, new: 0 chars)\n  - 1\n  - 2\n\n  - 3\n  + 4\n", "Edit"},
        {"edit", R"({"path":"a\nb","old_text":"x","new_text":"y","replace_all":true})",
         "  path: a^Jb\n  old_text: 1 chars\n  new_text: 1 chars\n  all occurrences:\n  - x\n  + y\n", "Edit"},
        {"web_fetch", R"({"url":"u","body":"1\n2"})", "  body:\n    1\n    2\n  url: u\n", "Web Fetch"},
    };
    for (const auto& c : cases) {
        assistant::ApprovalRequest request;
        request.AddToolCall("1", c.Tool, "", json::Parse(c.Arguments)->get_object());
        const ApprovalPrompt prompt(request);
        EXPECT_EQ(term::Text(prompt.Detail(80)), c.Detail);
        EXPECT_EQ(term::Text(prompt.Choices(80)),
                  "  > 1. Approve once\n    2. Always allow " + c.Always + "\n    3. Deny");
    }
}

TEST(ApprovalPrompt, AlwaysCoversTheScopesOfTheWholeBatch) {
    assistant::ApprovalRequest request;
    request.AddToolCall("1", "read", "", {});
    request.AddToolCall("2", "bash", "bash ls", {});
    ApprovalPrompt prompt(request);
    EXPECT_THAT(term::Text(prompt.Choices(80)), HasSubstr("Always allow these requests"));
    EXPECT_FALSE(prompt.Press({"left"}));
    EXPECT_EQ(prompt.Press({"enter"})->Reason, "Tool execution denied.");

    EXPECT_THAT(prompt.Press({"2"})->AllowScopes, ElementsAre("read", "bash ls"));
}

TEST(ThinkPicker, WordsAndRows) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {" HIGH ", "high"}, {"default", "auto"}, {"no-think", "off"}, {"thinking", "on"}, {"", "auto"}};
    for (const auto& [word, label] : cases)
        EXPECT_EQ(ThinkPicker(*ParseThinkValue(word)).Selected(), label) << word;
    EXPECT_FALSE(ParseThinkValue("yes"));
    for (const int room : {11, 14, 23, 59}) EXPECT_LE(std::ssize(ThinkPicker({}).Rows(room)), room);
}

TEST(ModelPicker, OrdersByWhatIsLikelyWanted) {
    const auto options = NormalizeModelOptions({{.Name = "cloud-B", .Cloud = true},
                                                {.Name = "orbit"},
                                                {.Name = " atlas "},
                                                {.Name = "Orbit"},
                                                {.Name = ""},
                                                {.Name = "cloud-A", .Recommended = true, .Cloud = true}});
    const auto names = [&](bool atStart) {
        const ModelPicker picker(options, "atlas", "", atStart);
        std::vector<std::string> all;
        for (const auto& item : picker.List.Filtered()) all.push_back(item.Name);
        return all;
    };
    EXPECT_THAT(names(false), ElementsAre("cloud-A", "atlas", "orbit", "cloud-B"));
    EXPECT_THAT(names(true), ElementsAre("atlas", "cloud-A", "orbit", "cloud-B"));
    EXPECT_LE(ModelPicker(options, "", "", true).Rows({.Room = 7}).size(), 7u);
}

class SigningIn : public testing::Test {
protected:
    // The last answer of each list also answers all that follow.
    std::string Run(std::vector<base::Result<>> checks, std::vector<base::Result<bool>> polls,
                    std::chrono::milliseconds limit = 1h) {
        const auto next = [](auto& answers) {
            const auto answer = answers.front();
            if (answers.size() > 1) answers.erase(answers.begin());
            return answer;
        };
        base::Context ctx;
        const auto done = SignIn(ctx, {"m:cloud", ""},
                                 {.Check = [&](auto&, auto&) { return next(checks); },
                                  .Poll = [&](auto&) { return next(polls); },
                                  .OpenBrowser = [&](auto& address) { opened.push_back(address); },
                                  .Show = [&](auto& prompt) { shown += term::Text(prompt.Rows(80, "*")); },
                                  .Pause = 1ms,
                                  .Limit = limit});
        return done ? "" : done.error().Text();
    }

    const base::Error signedOut =
        base::Error::Of(sdk::AuthorizationError{.SigninURL = "https://account.example/in"});
    const base::Error offline{"offline"};
    std::vector<std::string> opened;
    std::string shown;
};

TEST_F(SigningIn, ARefusalMeansNotYet) {
    std::vector<base::Result<bool>> polls(10, signedOut);
    polls.push_back(true);
    EXPECT_EQ(Run({signedOut, {}}, polls), "");
    EXPECT_THAT(opened, ElementsAre("https://account.example/in"));
    EXPECT_THAT(shown, testing::Not(HasSubstr("Couldn't verify")));
}

TEST_F(SigningIn, GivesUpAfterSixErrorsInARow) {
    EXPECT_EQ(Run({signedOut, {}},
                  {offline, offline, offline, false, offline, offline, offline, offline, offline, true}),
              "");
    EXPECT_THAT(shown, HasSubstr("* Couldn't verify sign-in: offline — retrying..."));
    EXPECT_EQ(Run({signedOut}, {offline}), "couldn't verify sign-in: offline");
    EXPECT_EQ(Run({offline}, {true}), "offline");
}

TEST_F(SigningIn, EndsAtItsLimitAlsoWhenPollAndCheckDisagree) {
    for (const bool done : {false, true})
        EXPECT_THAT(Run({signedOut}, {done}, 20ms), HasSubstr("sign-in is taking longer than expected"));
    EXPECT_LE(opened.size(), 2u);
}

TEST(Inspector, ShowsTheWholeRequest) {
    const sdk::ChatRequest request{
        .Model = "m",
        .Messages = {{.Role = "user", .Images = {{"x"}}},
                     {.Role = "assistant",
                      .ToolCalls = {{"c1",
                                     {.Name = "read", .Arguments = {{"at", json::Array{1.5e6, nullptr}}}}}}},
                     {.Role = "tool", .Content = std::string(1000, 'x'), .ToolName = "read"}},
        .Tools = {{.Function = {.Name = "read",
                                .Parameters = {.Required = {"how"},
                                               .Properties = {{"how",
                                                               {.Type = "string", .Enum = {"a", "b"}}}}}}}},
        .Options = json::Object(),
        .Think = false};
    EXPECT_THAT(
        term::Text(Inspector(request, "9 tokens").Rows({.Width = 500, .Room = 50})),
        HasSubstr(
            "Request\nmodel: m\nestimated prompt: 9 tokens\nmessages: 3\ntools: 1\n"
            "  options:\n    _empty_\n  think:\n    off\n\n"
            "Messages\n1. user\n  1 image\n\n"
            "2. assistant\n  tool call 1: read\n    id: c1\n    arguments:\n      at: 1.5e+06, null\n\n"
            "3. tool:read\n  tool_name: read\n  tool result:\n    " +
            std::string(397, 'x') +
            "...\n\n"
            "Tools\n1. read\n  parameters: object\n  properties:\n    how (string, required): one of a, b\n"));

    Inspector low(request, "");
    low.Rows({.Room = 5});
    low.Press({"end"});
    low.Scroll(3);
    EXPECT_THAT(low.Rows({.Room = 5})[3].Text(), HasSubstr("one of a, b"));
}

TEST(Inspector, RoundsLargeCounts) {
    EXPECT_EQ(PromptTokenText(1, 0), "1 token");
    EXPECT_EQ(PromptTokenText(99'999, 128'000), "99999 / 125k tokens");
    EXPECT_EQ(PromptTokenText(949'999, 950'000), "928k / 1M tokens");
}

}  // namespace
}  // namespace cli::tui::chat
