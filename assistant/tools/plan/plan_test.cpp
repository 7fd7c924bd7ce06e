#include "assistant/tools/plan/plan.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "assistant/tool_batch.h"
#include "assistant/tools/args/schema.h"
#include "assistant/tools/args/test_workspace.h"

namespace tools {
namespace {

using assistant::Mode;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

// Keeps the questions as JSON, so a test can compare everything the tool passed on in one string.
// A Decision that no test has set counts as a refusal.
struct person : Asker, PlanApprover {
    base::Result<std::vector<Answer>> AskUser(base::Context&, const std::vector<Question>& questions) override {
        Asked = json::Write(questions);
        return Answers;
    }
    base::Result<PlanDecision> ApprovePlan(base::Context&, const std::string&) override { return Decision; }

    std::string Asked;
    std::vector<Answer> Answers;
    base::Result<PlanDecision> Decision;
};

class Planning : public testing::Test {
protected:
    // The tool is made anew for each call and holds the same user, so a test can change
    // user->Answers between calls.
    std::string ask(std::string_view arguments) { return at.Call(*NewAskUserQuestionTool(user), arguments); }

    test::Workspace at;
    const std::shared_ptr<person> user = std::make_shared<person>();
};

TEST_F(Planning, ReadsQuestionsInBothForms) {
    // An empty questions list gives way to the single question, and a bare string for options
    // becomes a list of one.
    ask(R"({"question":" Which? ","header":"H","options":"only","multi_select":true,"questions":[]})");
    EXPECT_EQ(user->Asked, R"([{"question":"Which?","header":"H","options":["only"]}])");
    // Of the seven entries the 7 and the blank question are dropped. That leaves five, of which
    // the first four are asked. Among the options the number 2 turns into text and the blank one
    // goes.
    ask(R"({"questions":[7,{"question":" "},{"question":" 1","options":["a",2," "],"multiSelect":true},
           {"question":"2","multi_select":true},{"question":"3"},{"question":"4"},{"question":"5"}]})");
    EXPECT_EQ(user->Asked, R"([{"question":" 1","options":["a","2"],"multiSelect":true},)"
                           R"({"question":"2","multiSelect":true},{"question":"3"},{"question":"4"}])");
    // An option given as an object is flattened to its label, followed by the description if it
    // has one; the empty object yields no option.
    ask(R"({"question":"Which?","options":[{"label":"a","description":"the first"},{"label":"b"},{}]})");
    EXPECT_EQ(user->Asked, R"([{"question":"Which?","options":["a — the first","b"]}])");
    // Here questions is not empty but holds nothing usable. That is an error, and the single
    // question beside it is not used instead.
    EXPECT_EQ(ask(R"({"questions":[{}],"question":"Which?"})"),
              "error: provide `questions` (1-4 entries) or a single `question`");
}

TEST_F(Planning, TellsWhatWasAnsweredAndWhatNot) {
    const auto three = R"({"questions":[{"question":"1"},{"question":"2"},{"question":"3"}]})";
    const std::string skipped =
        "A: (skipped — proceed on your best judgement and say which assumption you made)";
    // Two answers for three questions: the second is marked skipped, which outweighs its selected
    // "c", and the third has no answer at all. Both read as skipped.
    user->Answers = {{.Selected = {" a", "b "}}, {.Selected = {"c"}, .Skipped = true}};
    EXPECT_EQ(ask(three), "Q: 1\nA: a; b\nQ: 2\n" + skipped + "\nQ: 3\n" + skipped);
    // A blank selection is no answer, and when no question has one the reply says so as a whole.
    user->Answers = {{.Selected = {" "}}};
    EXPECT_THAT(ask(three), StartsWith("The user did not answer."));
    EXPECT_THAT(at.Call(*NewAskUserQuestionTool(nullptr), three),
                StartsWith("This session cannot ask the user"));
}

TEST_F(Planning, OnlyAnApprovalEndsPlanMode) {
    std::vector<Mode> announced;
    // RestoreMode differs from the mode the policy starts in, so the end of the test shows which
    // of the two is restored.
    PlanModeOptions options{.Policy = std::make_shared<assistant::Policy>(),
                            .RestoreMode = Mode::AcceptEdits,
                            .OnModeChange = [&](Mode mode) { announced.push_back(mode); }};
    // Captures options by reference and builds the tool on each call, so the Approver set further
    // down takes effect without other changes.
    auto present = [&] { return at.Call(*NewExitPlanModeTool(options), R"({"plan":"Do it."})"); };
    EXPECT_EQ(at.Call(*NewExitPlanModeTool(options), "{}"), "error: plan parameter is required");
    EXPECT_THAT(present(), StartsWith("Not in plan mode"));
    EXPECT_THAT(at.Call(*NewEnterPlanModeTool(options), R"({"reason":" big "})"),
                StartsWith("Plan mode is on (big). Plan mode is on. You can read"));
    EXPECT_THAT(at.Call(*NewEnterPlanModeTool(options), "{}"), StartsWith("Already in plan mode."));
    EXPECT_THAT(present(), StartsWith("This session cannot ask the user to approve a plan"));

    options.Approver = user;
    EXPECT_EQ(
        present(),
        "The user did not approve the plan, so plan mode stays on. Revise the plan and present it again.");
    // An error from the approver comes back as the tool's error, and the next check shows that
    // plan mode outlived it.
    user->Decision = base::ErrCancelled;
    EXPECT_EQ(present(), "error: cancelled");
    EXPECT_EQ(options.Policy->Mode(), Mode::Plan);

    user->Decision = PlanDecision{.Approved = true, .Words = " go "};
    EXPECT_THAT(present(), AllOf(HasSubstr("is in acceptEdits mode"), EndsWith("changes. They added: go")));
    EXPECT_EQ(options.Policy->Mode(), Mode::AcceptEdits);
    // Two entries for all the calls above: the repeated entry, the refusal and the cancelled
    // request announced nothing.
    EXPECT_THAT(announced, ElementsAre(Mode::Plan, Mode::AcceptEdits));
}

// Only registered and searched for in these tests, never run, so its result is left empty.
struct idleTool : Described, assistant::Deferred {
    using Described::Described;
    base::Result<ToolResult> Execute(base::Context&, const ToolContext&, const Arguments&) override {
        return {};
    }
};

TEST_F(Planning, ASearchBringsWholeGroupsAndLeavesOutWhatIsOffered) {
    assistant::Registry registry;
    registry.Register(std::make_shared<idleTool>("cron_create", "Sets one up. For later."));
    // The description is 156 letters and three two-byte characters, 162 bytes in UTF-8. The
    // expected text is cut after the 156 letters, so no character is split.
    registry.Register(std::make_shared<idleTool>("cron_delete", std::string(156, 'x') + "üüü"));
    registry.Register(std::make_shared<idleTool>("cron_list", "Lists them"));
    registry.Register(std::make_shared<idleTool>("alarm", "Rings. Also later."));
    registry.DefineGroup({.Name = "schedule"}, {"cron_create", "cron_delete", "cron_list"});
    const auto tool = NewToolSearchTool(registry);

    std::vector<std::string> revealed;
    base::Context ctx;
    // The batch starts with cron_list as already offered. Its callback overwrites revealed each
    // time, so revealed holds the names from the latest search that brought something.
    WithToolBatch(ctx, std::make_shared<assistant::ToolBatch>(std::vector<std::string>{"cron_list"},
                                                              [&](const auto& names) { revealed = names; }));
    auto search = [&](std::string_view arguments) {
        return tool->Execute(ctx, {}, test::Args(arguments))->Content;
    };
    // cron_list has "lists" in its description but is already offered, so it does not count as a
    // find.
    EXPECT_EQ(search(R"({"keywords":["schedule","lists"]})"),
              "No additional tools match schedule lists. Work with the tools already listed.");
    // A bare string serves as a keyword and case does not matter. "later" is in the descriptions
    // of cron_create and alarm, and cron_create brings cron_delete along from its group: three
    // tools, without the cron_list already offered.
    EXPECT_EQ(
        search(R"({"keywords":"LATER"})"),
        "3 tool(s) are now available to call:\n- cron_create: Sets one up.\n- cron_delete: " +
            std::string(156, 'x') +
            "…\n- alarm: Rings. Also later.\nTheir full schemas are included from your next message onwards.");
    // The callback gets the two tools that matched. cron_delete, which came with its group, is
    // named only in the reply.
    EXPECT_THAT(revealed, ElementsAre("alarm", "cron_create"));
    EXPECT_THAT(at.Call(*tool, R"({"keywords":[]})"), StartsWith("error: keywords parameter is required"));
}

TEST_F(Planning, AStructuredAnswerIsKeptOnlyWhenItFits) {
    const auto result = std::make_shared<StructuredResult>();
    const auto tool = NewStructuredOutputTool(R"({"type":"object","required":["name"],"properties":{
        "name":{"type":["string","null"]},"count":{"type":"integer"},"any":{"type":"thing"}}})",
                                              result);
    // The properties go to the model in the order the caller wrote them, name first, and not
    // sorted.
    EXPECT_THAT(tool->Schema().Parameters.String(),
                HasSubstr(R"("properties":{"name":{"type":["string","null"]},)"));

    // Passes on each property: null is allowed for name and counts as present, 2.5 is a number,
    // and "thing" is no type the check knows, so it holds for anything.
    EXPECT_EQ(at.Call(*tool, R"({"name":null,"count":2.5,"any":{"b":1,"a":2}})"),
              "Result recorded. Stop now: the run's answer is complete.");
    // Both problems are told in one reply, the missing name before the wrong type, so one more
    // call can mend them all.
    EXPECT_EQ(at.Call(*tool, R"({"count":"two"})"),
              R"(error: the result does not match the requested schema: "name" is required; "count" should be )"
              "integer. Call structured_output again with the corrections");
    EXPECT_THAT(at.Call(*tool, R"({"name":[]})"), HasSubstr(R"("name" should be string or null.)"));
    EXPECT_TRUE(result->Set);
    // The two refused calls came later, yet the first answer still stands. Its keys are written in
    // sorted order, also inside "any".
    EXPECT_EQ(result->Raw, R"({"any":{"a":2,"b":1},"count":2.5,"name":null})");
}

TEST_F(Planning, ASchemaWithoutATypeIsCheckedButNotOffered) {
    const auto tool = NewStructuredOutputTool(R"({"required":["a"]})", nullptr);
    // Without a top-level type the model is shown the plain empty object schema, while "required"
    // is still held against the answer.
    EXPECT_EQ(tool->Schema().Parameters.String(), R"({"type":"object","properties":{}})");
    EXPECT_THAT(at.Call(*tool, "{}"), HasSubstr(R"("a" is required)"));
    // Text that cannot be read as a schema demands nothing, so even an empty answer is taken. With
    // a null result there is nowhere to store it, and the call still succeeds.
    EXPECT_THAT(at.Call(*NewStructuredOutputTool("not JSON", nullptr), "{}"), StartsWith("Result recorded."));
}

// Numbers are padded to three digits, so 100 tools run from do_000 to do_099 and share the word
// the search looks for.
struct serverTool : Described, assistant::Deferred {
    explicit serverTool(int number)
        : Described(fmt::format("mcp__github__do_{:03}", number), "Does it.", {}, {}) {}
    base::Result<ToolResult> Execute(base::Context&, const ToolContext&, const Arguments&) override {
        return {};
    }
};

// Some clouds refuse a request with more than 128 tools.
TEST_F(Planning, ASearchBringsOnlySomeOfAServersHundredTools) {
    assistant::Registry registry;
    for (int i = 0; i < 100; i++) registry.Register(std::make_shared<serverTool>(i));
    std::vector<std::string> revealed;
    base::Context ctx;
    WithToolBatch(ctx, std::make_shared<assistant::ToolBatch>(std::vector<std::string>(),
                                                              [&](const auto& names) { revealed = names; }));
    const auto search = NewToolSearchTool(registry);
    const auto told = search->Execute(ctx, at.At, {{"keywords", json::Array{"github"}}})->Content;
    // 40 of the 100 matches are brought in, and the reply counts the other 60.
    EXPECT_EQ(revealed.size(), 40u);
    EXPECT_THAT(told, HasSubstr("60 more match and are not callable yet."));
    // An ASSERT, because the next search relies on the reply having told the model this name.
    ASSERT_THAT(told, HasSubstr("mcp__github__do_077"));
    // A full name as the keyword matches that one tool alone, which is how a model reaches a tool
    // beyond the first 40.
    EXPECT_THAT(search->Execute(ctx, at.At, {{"keywords", json::Array{"mcp__github__do_077"}}})->Content,
                StartsWith("1 tool(s) are now available"));
    EXPECT_THAT(revealed, ElementsAre("mcp__github__do_077"));
}

}  // namespace
}  // namespace tools
