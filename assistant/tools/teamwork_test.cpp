// Whole runs that plan, ask and delegate: the default tools in a real session, against a scripted engine.
#include <gmock/gmock.h>

#include <atomic>
#include <thread>

#include "assistant/run/session.h"
#include "assistant/tools/args/test_workspace.h"
#include "assistant/tools/plan/plan.h"
#include "assistant/tools/registry.h"
#include "assistant/tools/team/team.h"
#include "testing/engine.h"
#include "testing/model.h"

namespace tools {
namespace {

using assistant::Mode;
using test::Call;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

struct person : Asker, PlanApprover {
    base::Result<std::vector<Answer>> AskUser(base::Context& ctx, const std::vector<Question>&) override {
        TRY(WhenAsked(ctx));
        return std::vector<Answer>{};
    }
    base::Result<PlanDecision> ApprovePlan(base::Context&, const std::string& plan) override {
        if (plan.contains("test")) return PlanDecision{.Approved = true};
        return PlanDecision{.Words = "Test it too."};
    }

    std::function<base::Result<>(base::Context&)> WhenAsked;
};

std::vector<std::string> contents(const std::vector<sdk::Message>& messages, std::string_view role) {
    std::vector<std::string> found;
    for (const auto& message : messages)
        if (message.Role == role) found.push_back(message.Content);
    return found;
}

// A thread on which a sub-agent has begun to answer is counted until it has ended.
std::atomic<int> agentThreads = 0;
const auto testThread = std::this_thread::get_id();  // on which one in the foreground runs

base::Result<> countThread(const assistant::Event& event) {
    struct counted {
        counted() { agentThreads++; }
        ~counted() { agentThreads--; }
    };
    if (std::this_thread::get_id() == testThread) return {};
    if (!event.AgentType.empty() && event.Type == assistant::event::MessageDelta) {
        thread_local const counted self;
    }
    return {};
}

class Teamwork : public testing::Test {
protected:
    Teamwork() {
        engine.AnswerWith([this](const sdk::ChatRequest& chat, net::Request& request,
                                 net::ResponseWriter& out) {
            (void)model.Chat(request.Ctx, chat, [&](const sdk::ChatResponse& frame) {  // an agent may have gone
                out.Write(test::FrameLine(frame));
                return out.Flush();
            });
        });
        session.emplace(
            assistant::SessionOptions{.Client = assistant::NewChatClient(engine.Client()),
                                      .EventSinks = {std::make_shared<assistant::EventSinkFunc>(countThread)},
                                      .Policy = policy,
                                      .WorkingDir = at.Path(),
                                      .Tasks = tasks});
        session->SetTools(std::make_shared<assistant::Registry>(Default({
            .Asker = user,
            .Policy = policy,
            .PlanApprover = user,
            .RestoreMode = Mode::AcceptEdits,
            .Session = &*session,
            .SharedTasks = board,
            .Reveal = true,
        })));
    }

    // The whole conversation after the turn.
    std::vector<sdk::Message> say(std::string words) {
        const auto outcome = session->Run(ctx, {.Model = "large", .NewMessages = {{"user", std::move(words)}}});
        EXPECT_FALSE(outcome.Error) << outcome.Error->Text();
        for (const auto& note : contents(outcome.Result.value().Messages, "user")) heard += note;
        return outcome.Result->Messages;
    }

    // The script's next answer is made when it is asked for, and may wait until then.
    static void answerLate(test::Model& script, std::function<std::vector<sdk::ToolCall>()> calls) {
        script.AnswerWith([calls](base::Context& ctx, const sdk::ChatRequest& chat, const auto& frame) {
            test::Model once;
            once.AnswerWithCalls(calls());
            return once.Chat(ctx, chat, frame);
        });
    }

    json::Value idOf(std::string_view description) const {
        const auto all = tasks->List();
        return json::Value(std::ranges::find(all, description, &assistant::AgentTaskSnapshot::Description)->ID);
    }

    test::Workspace at;
    test::Model model;
    test::Engine engine;
    base::Context ctx;
    std::string heard;  // all that was said to the lead
    const std::shared_ptr<person> user = std::make_shared<person>();
    const std::shared_ptr<assistant::Policy> policy =
        std::make_shared<assistant::Policy>(Mode::Default, at.Path());
    const std::shared_ptr<SharedTaskList> board = std::make_shared<SharedTaskList>();
    std::shared_ptr<assistant::TaskManager> tasks = std::make_shared<assistant::TaskManager>();
    std::optional<assistant::Session> session;
};

TEST_F(Teamwork, APlanIsRefusedRevisedAndApproved) {
    model.AnswerWithCall("enter_plan_mode");
    model.AnswerWithCall("exit_plan_mode", {{"plan", "Write it."}});
    model.AnswerWithCall("write", {{"path", "early.txt"}, {"content", "x"}});
    model.AnswerWithCall("exit_plan_mode", {{"plan", "Write it, and test it."}});
    model.AnswerWithCall("write", {{"path", "notes.txt"}, {"content", "done"}});
    model.AnswerWith("Done.");
    EXPECT_THAT(
        contents(say("Write my notes."), "tool"),
        ElementsAre(StartsWith("Plan mode is on."), HasSubstr("stays on. They said: Test it too. Revise"),
                    HasSubstr("plan mode"), StartsWith("The user approved the plan."), HasSubstr("notes.txt")));
    EXPECT_EQ(at.Read("early.txt"), "(missing)");
    EXPECT_EQ(at.Read("notes.txt"), "done");
}

TEST_F(Teamwork, AQuestionThatNobodyAnswersEndsWithTheHostsPatienceOrWithTheRun) {
    model.AnswerWithCall("ask_user_question", {{"question", "Which one?"}});
    model.AnswerWith("I took the first.");
    model.AnswerWithCall("ask_user_question", {{"question", "And now?"}});
    user->WhenAsked = [](base::Context&) { return base::Result<>(); };
    EXPECT_THAT(contents(say("Choose."), "tool"), ElementsAre(StartsWith("The user did not answer.")));

    user->WhenAsked = [this](base::Context& waiting) {
        const std::jthread stopping([this] { ctx.Cancel(); });
        return waiting.Sleep(std::chrono::hours(1));
    };
    EXPECT_EQ(contents(say("Choose again."), "tool").size(), 1u);  // no call is left without its answer
    EXPECT_EQ(model.Requests().size(), 3u);
}

TEST_F(Teamwork, TwoAgentsWorkSideBySideAndOneIsStopped) {
    at.Write("cats.txt", "Three cats.");
    auto& stuck = model.When("Count the dogs");
    stuck.FallSilentAfter("Hm");
    auto& quick = model.When("Count the cats");
    answerLate(quick, [&] {
        stuck.WaitForRequest();
        return std::vector{Call("read", {{"path", "cats.txt"}})};
    });
    quick.AnswerWith("There are three.");

    model.AnswerWithCalls({
        Call("task", {{"description", "cats"}, {"prompt", "Count the cats"}, {"run_in_background", true}}),
        Call("task", {{"description", "dogs"}, {"prompt", "Count the dogs"}, {"run_in_background", true}}),
    });
    answerLate(model, [&] {
        return std::vector{Call("task_output", {{"id", idOf("cats")}, {"wait", true}}),
                           Call("task_stop", {{"id", idOf("dogs")}})};
    });
    model.AnswerWith("Three cats; the dogs would not hold still.");

    const auto messages = say("Count the animals.");
    EXPECT_THAT(
        contents(messages, "tool"),
        ElementsAre(StartsWith("Started the explore agent"), StartsWith("Started the explore agent"),
                    AllOf(HasSubstr("completed after 1 tool call(s)"), HasSubstr("Report:\nThere are three.")),
                    HasSubstr("\"dogs\"): killed")));
    EXPECT_THAT(contents(messages, "user"), Contains(HasSubstr("Agent \"dogs\" was stopped")));
    EXPECT_THAT(contents(quick.WaitForRequest(2).Messages, "tool"), ElementsAre(HasSubstr("Three cats.")));
    EXPECT_TRUE(engine.WaitForAbandoned());
}

TEST_F(Teamwork, AnAgentIsNotPromisedToolsThatOnlyItsParentHas) {
    auto& explorer = model.When("Find helpers");
    explorer.AnswerWithCall("tool_search", {{"keywords", "teammate"}});
    explorer.AnswerWith("I am on my own.");
    model.AnswerWithCall("task", {{"description", "helpers"}, {"prompt", "Find helpers"}});
    model.AnswerWith("Done.");
    say("Look around.");
    EXPECT_THAT(contents(explorer.WaitForRequest(2).Messages, "tool"),
                ElementsAre(AllOf(HasSubstr("- task_get: "), Not(HasSubstr("team_create")))));
}

TEST_F(Teamwork, ATeamOfThreeSharesItsTasksAndLeavesNoThread) {
    for (const auto& [name, id] : {std::pair{"ann", "t1"}, {"bob", "t2"}, {"cyd", "t3"}}) {
        auto& teammate = model.When(std::string("Do ") + id);
        teammate.AnswerWithCalls(
            {Call("task_update", {{"id", id}, {"status", "in_progress"}, {"assignee", name}}),
             Call("task_update", {{"id", id}, {"status", "completed"}})});
        teammate.AnswerWith(std::string(id) + " is done.");
    }
    auto hear = [&](std::string_view reply) {
        return test::Eventually([&] {
            for (const auto& note : tasks->DrainNotifications()) heard += note;
            return heard.contains(reply);
        });
    };

    model.AnswerWithCall("tool_search", {{"keywords", "teammate"}});
    model.AnswerWithCalls({
        Call("task_add", {{"subject", "Left"}}),
        Call("task_add", {{"subject", "Right"}}),
        Call("task_add", {{"subject", "Join"}, {"blocked_by", json::Array{"t1", "t2"}}}),
        Call("team_create", {{"name", "ann"}, {"first_message", "Do t1"}}),
        Call("team_create", {{"name", "bob"}, {"first_message", "Do t2"}}),
        Call("team_create", {{"name", "cyd"}}),
    });
    model.AnswerWith("They are at it.");
    say("Share this out.");
    EXPECT_THAT(sdk::String(model.WaitForRequest(1).Tools), Not(HasSubstr(R"("name":"team_create")")));
    EXPECT_THAT(sdk::String(model.WaitForRequest(2).Tools), HasSubstr(R"("name":"team_create")"));
    ASSERT_TRUE(hear("<message>t1 is done.") && hear("<message>t2 is done."));

    model.AnswerWithCalls(
        {Call("task_get", {{"id", "t3"}}), Call("send_message", {{"id", "Cyd"}, {"message", "Do t3"}})});
    model.AnswerWith("The last one is under way.");
    EXPECT_THAT(contents(say("Go on."), "tool"),
                ElementsAre(HasSubstr("Startable now"), StartsWith("Message queued")));
    ASSERT_TRUE(hear("<from>cyd</from>"));
    std::string owners;
    for (const auto& task : board->Tasks()) owners += task.Assignee + " " + task.Status + ", ";
    EXPECT_EQ(owners, "ann completed, bob completed, cyd completed, ");
    EXPECT_EQ(agentThreads, 3);

    model.AnswerWithCalls({Call("team_delete", {{"name", "ann"}}), Call("team_delete", {{"name", "bob"}}),
                           Call("team_delete", {{"name", "cyd"}})});
    model.AnswerWith("All dismissed.");
    say("Thank you.");
    EXPECT_EQ(tasks->Running(), 0);
    EXPECT_TRUE(test::Eventually([] { return agentThreads == 0; }));
}

}  // namespace
}  // namespace tools
