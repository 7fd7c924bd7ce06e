/*
 * Runs the delegation and teammate tools against a real session whose model is scripted, so the
 * answers can be compared word for word. The tests cover which agents are offered, waiting for a
 * report, what may run in the background, and how teammates' names are taken and freed.
 */
#include <gmock/gmock.h>

#include "assistant/run/session.h"
#include "assistant/tools/args/test_workspace.h"
#include "assistant/tools/team/team.h"
#include "testing/model.h"

namespace tools {
namespace {

using assistant::Risk;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

// The field order matters: the session is built from the workspace path, the model and the task
// manager, so it comes after them and is destroyed first.
class Delegating : public testing::Test {
protected:
    // Completes one plain turn first, so the tests delegate from a session that has already run
    // with a model.
    Delegating() {
        model->When("Hello").AnswerWith("Hello.");
        base::Context ctx;
        EXPECT_FALSE(session.Run(ctx, {.Model = "large", .NewMessages = {{"user", "Hello"}}}).Error);
    }

    test::Workspace at;
    const std::shared_ptr<test::Model> model = std::make_shared<test::Model>();
    const std::shared_ptr<assistant::TaskManager> tasks = std::make_shared<assistant::TaskManager>();
    assistant::Session session{{.Client = model, .WorkingDir = at.Path(), .Tasks = tasks}};
};

TEST_F(Delegating, TheFoldersAgentsReplaceOursOrFollowThem) {
    // This explore takes the place of the built-in one and doesn't say read_only, so it counts as
    // able to write. That drives the checks below.
    at.Write(".kovowenlo/agents/explore.md", "---\ndescription: Digs.\n---\nDig.");
    at.Write(".kovowenlo/agents/auditor.md", "---\ndescription: Audits.\nread_only: true\n---\nAudit.");
    // Without a description the file is reported as an error and the other agents still load.
    at.Write(".kovowenlo/agents/broken.md", "No description.");
    const auto agents = AvailableAgents(at.Path());
    EXPECT_EQ(agents.Errors.size(), 1u);
    const auto task = NewTaskTool({.Session = &session, .Agents = agents.Value});
    EXPECT_THAT(task->Description(),
                AllOf(HasSubstr("agents:\n- explore: Digs.\n- plan: "), EndsWith("\n- auditor: Audits.")));
    // The replaced explore is missing from the choices for teammates, because a teammate has to be
    // read-only.
    EXPECT_THAT(NewTeamCreateTool({.Agents = agents.Value})->Schema().String(),
                HasSubstr(R"("enum":["plan","auditor"])"));

    // Classifying an unknown name falls back to plan here, as explore may now write.
    EXPECT_EQ(at.Classify(*task, R"({"agent":"nobody"})").Summary, "delegate to the plan agent: a task");
    EXPECT_EQ(at.Classify(*task, R"({"agent":"nobody"})").Risk, Risk::ReadOnly);
    // Names match whatever their case and surrounding spaces.
    EXPECT_EQ(at.Classify(*task, R"({"agent":" EXPLORE"})").Risk, Risk::Write);
}

TEST_F(Delegating, WaitsForTheReport) {
    // The text "false" for run_in_background must count as false, or the call would return a task
    // id instead of this report.
    model->AnswerWith("It is in main.cpp.");
    EXPECT_EQ(
        at.Call(*NewTaskTool({.Session = &session}),
                R"({"description":"find","prompt":"Where?","run_in_background":"false"})"),
        "The explore agent finished (0 tool call(s)). Its report follows; it could not see this conversation, "
        "so check the findings answer what you actually needed.\n\nIt is in main.cpp.");
    EXPECT_THAT(model->WaitForRequest().Messages[0].Content, HasSubstr("You are a codebase investigator."));
    // Unlike classifying, running with an unknown name is an error.
    EXPECT_EQ(
        at.Call(*NewTaskTool({.Session = &session}), R"({"description":"d","prompt":"p","agent":"nobody"})"),
        "error: there is no agent \"nobody\"; use one of: explore, plan, general");
}

TEST_F(Delegating, OnlyAgentsThatReadWorkInTheBackground) {
    const auto background = R"({"description":"d","prompt":"p","agent":"general","run_in_background":true})";
    EXPECT_THAT(at.Call(*NewTaskTool({.Session = &session}), background),
                HasSubstr("the general agent can make changes"));
    EXPECT_THAT(at.Call(*NewTeamCreateTool({.Session = &session}), R"({"name":"ann","agent":"general"})"),
                HasSubstr("cannot run as a teammate"));
    // Both refusals must come before anything is started, so no task is left behind.
    EXPECT_TRUE(tasks->List().empty());

    // This session has no task manager, so the option is gone from the schema. The same call as
    // above is now refused for that reason, not because the agent writes.
    assistant::Session alone({.Client = model});
    const auto task = NewTaskTool({.Session = &alone});
    EXPECT_THAT(task->Schema().String(), Not(HasSubstr("run_in_background")));
    EXPECT_THAT(at.Call(*task, background), EndsWith("run the agent in the foreground"));
    EXPECT_EQ(at.Call(*NewTeamCreateTool({.Session = &alone}), "{}"),
              "error: teammates are not available in this session");
}

// A name is compared without regard to case, so "ann" is taken once "Ann" exists and " ANN "
// dismisses it. After that the name no longer finds anyone and can be given again.
TEST_F(Delegating, ATeammatesNameIsTakenUntilItIsDismissed) {
    const auto create = NewTeamCreateTool({.Session = &session});
    EXPECT_THAT(at.Call(*create, R"({"name":"Ann"})"), EndsWith("dismiss it with team_delete."));
    EXPECT_THAT(at.Call(*create, R"({"name":"ann"})"), HasSubstr("already exists"));
    EXPECT_EQ(at.Call(*NewTeamDeleteTool(*tasks), R"({"name":" ANN "})"),
              "Dismissed teammate ANN (" + tasks->List()[0].ID + ").");
    EXPECT_EQ(at.Call(*NewTeamDeleteTool(*tasks), R"({"name":"ann"})"),
              "error: no background task or teammate \"ann\"");
    EXPECT_THAT(at.Call(*create, R"({"name":"ann"})"), HasSubstr("Created teammate \"ann\" (explore agent)"));
}

}  // namespace
}  // namespace tools
