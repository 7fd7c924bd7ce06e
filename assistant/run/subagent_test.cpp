/*
 * Runs sub-agents and teammates through a real Session against a scripted model, and checks what
 * comes back to the caller, to the event sink and to the TaskManager. A test first queues the
 * model's answers, then starts the agent; Model->When keeps the script of one agent apart from
 * that of its parent. Background tests share Options.Tasks with the session, so they can still
 * look at a task after EndSession. Where threads are involved, they wait for a request or an event
 * before the next step instead of relying on timing.
 */
#include <future>

#include "assistant/run/checkpoints.h"
#include "assistant/run/test_agent.h"

namespace assistant {
namespace {

using namespace testing;
using test::Call, test::Contents;

class Agents : public test::AgentTest {
protected:
    // Options holds a share of the manager, so it and its tasks survive EndSession.
    Agents() { Options.Tasks = std::make_shared<TaskManager>(); }

    // Names a model by default because these tests mostly delegate without a parent run, and then
    // there is no current model to inherit.
    base::Result<SubagentResult> delegate(std::string prompt, AgentDefinition definition = {.Model = "small"}) {
        return Session().Subagent(Ctx, {.Description = "a survey", .Prompt = prompt, .Definition = definition});
    }
    // Wait also returns when the limit is over, with the task still running, so the tests that use
    // this check the status.
    AgentTaskSnapshot end(const std::string& id) { return Options.Tasks->Wait(Ctx, id, test::Limit).value(); }
    // What the teammate answers.
    std::string ask(const std::string& id, std::string words) {
        // Draining takes the notes away, so the loop stops at the first batch that is not empty,
        // and the next question cannot pick up this answer.
        EXPECT_TRUE(Options.Tasks->SendMessage(id, std::move(words)));
        test::Texts notes;
        EXPECT_TRUE(test::Eventually([&] { return !(notes = Options.Tasks->DrainNotifications()).empty(); }));
        return notes.at(0);
    }

    // Read-only, as a teammate has to be, and with a model, so that it can start before the parent
    // has run.
    const AgentDefinition reader{.Type = "explore", .Model = "small", .ReadOnly = true};
};

// The parent calls "task", whose agent writes once and reports; then the parent writes too. The
// person is asked once for both writes, because the first grant is for the session.
TEST_F(Agents, ASubagentReportsToTheCallThatStartedIt) {
    UsePolicy();
    AddHook(hook_event::UserPromptSubmit, "echo 'For the parent.'");
    // The hook stores what it gets on its input, so that the test can look for the agent's prompt
    // in it.
    AddHook(hook_event::SubagentStop, "cat > " + Home.File("stopped"));
    Person->Answer = [](auto&) { return Approval{.Decision = ApprovalDecision::Session}; };
    AddTool("task").Does = [&](base::Context& ctx, auto&&...) -> base::Result<ToolResult> {
        const auto result =
            TRY(Session().Subagent(ctx, {.Description = "a survey",
                                         .Prompt = "Count them.",
                                         .Definition = {.Type = "worker", .Model = "Inherit"}}));
        return ToolResult{result.Report + " " + std::to_string(result.ToolCalls)};
    };
    auto& child = Model->When("Count them.");
    child.AnswerWithCall("write");
    // The blanks around the words check that the report is trimmed: with one call counted, the
    // tool answers "Three. 1".
    child.AnswerWith(" Three. ");
    Model->AnswerWithCall("task");
    Model->AnswerWithCall("write", {{"say", "noted"}});
    Model->AnswerWith("Done.");
    EXPECT_THAT(Contents(Say(), "tool"), ElementsAre("Three. 1", "noted"));

    EXPECT_THAT(Person->Asked, SizeIs(1));  // what the child was granted holds for its parent
    // In order: the parent's "task", the agent's "write" and the parent's "write". The parent's
    // own events carry no type.
    EXPECT_THAT(Events->Of(event::ToolStarted, &Event::AgentType), ElementsAre("", "worker", ""));
    // The agent's run ends inside the parent's tool call, hence before the parent's.
    EXPECT_THAT(Events->Of(event::RunFinished, &Event::AgentDescription), ElementsAre("a survey", ""));
    const auto request = child.WaitForRequest();
    // "Inherit" is matched whatever its case and becomes the parent's model.
    EXPECT_EQ(request.Model, "large:cloud");
    // Just the system prompt and the task: what the parent's prompt hook printed is not passed to
    // the agent.
    EXPECT_THAT(Contents(request.Messages), ElementsAre(HasSubstr(Workspace), "Count them."));
    EXPECT_THAT(sdk::String(request.Tools), AllOf(HasSubstr("write"), Not(HasSubstr("task"))));
    EXPECT_THAT(files::Read(Home.File("stopped")).value(), HasSubstr("Count them."));
}

TEST_F(Agents, APauseHoldsThemAndTheirChangesCanBeUndone) {
    Options.Checkpoints = NewCheckpointStore(Workspace);
    const auto file = files::Join(Workspace, "notes");
    files::Write(file, "ours").value();
    AddTool("write", Risk::Write).Does = [&](auto&&...) -> base::Result<ToolResult> {
        TRY(files::Write(file, "theirs"));
        return ToolResult{"written"};
    };
    AddTool("task").Does = [&](auto&&...) { return ToolResult{delegate("Write it.")->Report}; };
    std::promise<void> paused;
    // Runs on the thread of the turn, right when the tool's result is announced. The promise can
    // be set only once, so no other event may have exactly this content; the report says "It is
    // written." instead.
    Events->Watch = [&](const Event& event) -> base::Result<> {
        if (event.Content != "written") return {};
        Session().Pause();
        paused.set_value();
        return {};
    };
    auto& child = Model->When("Write it.");
    child.AnswerWithCall("write", {{"path", "notes"}});
    child.AnswerWith("It is written.");
    Model->AnswerWithCall("task");
    Model->AnswerWith("Done.");
    // On another thread, since Say does not return while the session is paused.
    auto turn = std::async(std::launch::async, [&] { return Say(); });
    paused.get_future().wait();
    // The turn is still held after 50 ms, and the agent has sent one request: the second, which
    // would carry the tool's result, waits for Resume.
    EXPECT_EQ(turn.wait_for(std::chrono::milliseconds(50)), std::future_status::timeout);
    EXPECT_THAT(child.Requests(), SizeIs(1));
    Session().Resume();
    EXPECT_THAT(Contents(turn.get(), "tool"), ElementsAre("It is written."));

    const auto checkpoints = Options.Checkpoints->List();
    // The agent wrote the file, yet the checkpoint is in the parent's store, and restoring it
    // brings back "ours".
    ASSERT_THAT(checkpoints, SizeIs(1));
    EXPECT_TRUE(Options.Checkpoints->Restore(checkpoints[0].ID, false));
    EXPECT_EQ(files::Read(file).value(), "ours");
}

// Two different refusals: "bash" is offered to the agent but may not write when it runs, while
// "write" is not among its tools at all.
TEST_F(Agents, AReadOnlyAgentIsRefusedWhateverWrites) {
    AddTool("bash", Risk::Write).Does = [](auto&&...) { return ToolResult{"ran"}; };
    Model->AnswerWithCalls({Call("bash"), Call("write")});
    Model->AnswerWith("I could not.");
    ASSERT_TRUE(delegate("Clean up.", reader));
    EXPECT_THAT(
        Contents(Model->Requests().back().Messages, "tool"),
        ElementsAre(HasSubstr("this agent only reads"),
                    "Error: unknown tool: write. An agent that was started by another one has only these: "
                    "bash, read."));
}

TEST_F(Agents, ReportsAndFailures) {
    // One letter over the limit, the smallest report that is cut.
    Model->When("long").AnswerWith(std::string(24'001, 'x'));
    Model->When("broken").RefuseWith(400, "no");
    auto& endless = Model->When("endless");
    // More calls than the 30 rounds allowed. This agent gives in and writes a conclusion, so its
    // report carries no note of failure.
    for (int i = 0; i < 32; i++) endless.AnswerWithCall("read");
    endless.AnswerWith("Half of it is done.");
    // Calls a tool in each answer, even when told to stop, so the run ends with an error. Its
    // words still come back, behind the note.
    Model->When("stubborn").AnswerWith([](auto&, auto&, const sdk::ChatResponseFunc& frame) {
        return frame({.Message = {.Content = "One more look.", .ToolCalls = {Call("read")}}});
    });
    auto& silent = Model->When("silent");
    silent.AnswerWithCall("read");
    silent.AnswerWith("");

    EXPECT_EQ(delegate("long")->Report, std::string(24'000, 'x') + "\n\n[report truncated]");
    // It wrote nothing before the failure either, so there is no report to save and the error
    // itself is returned.
    EXPECT_THAT(delegate("silent").error().Text(), HasSubstr("the model returned an empty response"));
    EXPECT_EQ(delegate("broken", reader).error().Text(), "the explore agent failed: no");
    EXPECT_EQ(delegate("endless")->Report, "Half of it is done.");
    const auto last = endless.Requests().back();
    // Third from the end: the notice comes before the call made in spite of it and the refusal of
    // that call.
    EXPECT_THAT(last.Messages.at(last.Messages.size() - 3).Content, StartsWith("You have no tool calls left."));
    EXPECT_THAT(last.Messages.back().Content, StartsWith("Not run: you have no tool calls left."));
    EXPECT_THAT(last.Tools, Not(IsEmpty())) << "some gateways refuse calls without them";
    EXPECT_THAT(delegate("stubborn")->Report,
                AllOf(StartsWith("[The agent did not finish: tool round limit reached after 30 rounds"),
                      EndsWith("]\n\nOne more look.")));
    EXPECT_EQ(delegate(" ").error().Text(), "a subagent needs a task");
    // Neither the request nor the definition names a model, and no parent run has set one.
    EXPECT_THAT(delegate("long", {}).error().Text(), StartsWith("no model is available for the subagent"));
}

// The model has already written "So far" when the first event cancels the run. Since nothing was
// changed, the plain cause comes back, without a report.
TEST_F(Agents, ACancelledAgentGivesNoReport) {
    Model->FallSilentAfter("So far");
    Events->Watch = [&](const Event&) -> base::Result<> {
        Ctx.Cancel();
        return {};
    };
    EXPECT_TRUE(delegate("Count.").error().Is(base::ErrCancelled));
}

TEST_F(Agents, BackgroundAgentsOutliveTheirSessionAndOneCanBeStopped) {
    // Holds the first agent inside its tool until the message has been sent; atomic, because the
    // tool runs on a worker's thread.
    std::atomic<bool> goOn = false;
    AddTool("read").Does = [&](auto&&...) {
        EXPECT_TRUE(test::Eventually([&] { return goOn.load(); }));
        return ToolResult{};
    };
    auto &counting = Model->When("Count."), &stuck = Model->When("Ponder.");
    counting.AnswerWithCall("read");
    counting.AnswerWith("Three.");
    stuck.FallSilentAfter("Hm");
    // Each event fails to be delivered. A foreground agent would be told so; these two must go on.
    Events->Watch = [](const Event&) { return base::Error("the window is gone"); };
    const auto one = Session().StartSubagent(Ctx, {"counting", "Count.", reader}).value();
    const auto other = Session().StartSubagent(Ctx, {"pondering", "Ponder.", reader}).value();
    EndSession();

    // Both agents are in the middle of their work from here on, although their session has ended.
    counting.WaitForRequest();
    stuck.WaitForRequest();
    // Sent while "read" is held, so the agent finds it before its second request, where it is the
    // last message.
    ASSERT_TRUE(Options.Tasks->SendMessage(one, "Only cats."));
    goOn = true;
    const auto done = end(one);
    EXPECT_EQ(std::tuple(done.Status, done.Report, done.ToolCalls),
              std::tuple(AgentTaskStatus::Completed, "Three.", 1));
    EXPECT_THAT(done.RecentActivities, ElementsAre("read"));
    EXPECT_EQ(counting.Requests().back().Messages.back().Content, "Only cats.");

    EXPECT_EQ(Options.Tasks->Running(), 1);
    // Close only cancels. The status becomes Killed once the work has returned, which is why the
    // test waits for the end.
    Options.Tasks->Close();
    EXPECT_EQ(end(other).Status, AgentTaskStatus::Killed);
}

TEST_F(Agents, ATeammateAnswersEachMessageAndRemembers) {
    // One answer for each of three turns: a reply, a refusal and an empty response, which counts
    // as a failure.
    Model->AnswerWith("Hello.");
    Model->RefuseWith(400, "no");
    Model->AnswerWith("");
    const auto id = Session().StartTeammate(Ctx, {"Ada", reader}).value();
    EndSession();
    EXPECT_EQ(ask(id, "One."), "<teammate_message>\n<from>Ada</from>\n<task_id>" + id +
                                   "</task_id>\n<message>Hello.</message>\n</teammate_message>");
    EXPECT_THAT(ask(id, "Two."), HasSubstr("<message>(the turn failed: no)</message>"));
    EXPECT_THAT(ask(id, "Three."), HasSubstr("(the turn failed: the model returned an empty response"));
    // The failed turn left its question "Two." in the memory, but not the text of the failure. The
    // first element is the system prompt.
    EXPECT_THAT(Contents(Model->WaitForRequest(3).Messages),
                ElementsAre(_, "One.", "Hello.", "Two.", "Three."));

    auto& busy = Model->When("Four.");
    busy.FallSilentAfter("Well");
    ASSERT_TRUE(Options.Tasks->SendMessage(id, "Four."));
    busy.WaitForRequest();
    // Killed in the middle of a turn: the task counts as ended at once and takes no more messages.
    EXPECT_EQ(Options.Tasks->Kill(id)->Status, AgentTaskStatus::Killed);
    EXPECT_FALSE(Options.Tasks->SendMessage(id, "Five."));
}

TEST_F(Agents, ATeammateThatCanNotStartLeavesNoRunningTask) {
    EXPECT_THAT(Session().StartTeammate(Ctx, {"Ada", {.Type = "worker"}}).error().Text(),
                StartsWith("the worker agent can make changes, so it cannot run as a teammate"));
    // The refusal comes before a task is begun, so nothing is listed. The next case fails after
    // that, so there is a task, but it no longer runs.
    EXPECT_THAT(Options.Tasks->List(), IsEmpty());
    EXPECT_THAT(Session().StartTeammate(Ctx, {"Ada", {.ReadOnly = true}}).error().Text(),
                StartsWith("no model"));
    EXPECT_EQ(Options.Tasks->Running(), 0);
    EndSession();
    // Changed after EndSession, so that the next Session is made without a TaskManager.
    Options.Tasks = nullptr;
    EXPECT_EQ(Session().StartTeammate(Ctx, {"Ada", reader}).error().Text(),
              "teammates are not available in this session");
}

}  // namespace
}  // namespace assistant
