#include <re2/re2.h>

#include <future>

#include "assistant/run/checkpoints.h"
#include "assistant/run/test_agent.h"
#include "assistant/skills/catalog.h"
#include "assistant/tool_batch.h"
#include "testing/engine.h"

namespace assistant {
namespace {

using namespace testing;
using namespace std::chrono_literals;
using test::Call, test::Contents;

class Turns : public test::AgentTest {
protected:
    static test::Texts toolsOf(const sdk::ChatRequest& request) {
        test::Texts names;
        for (const auto& tool : request.Tools) names.push_back(tool.Function.Name);
        return names;
    }
};

TEST_F(Turns, APromptACallAndAnAnswerThroughTheEngine) {
    test::Engine engine;
    engine.AnswerWithCall("read", {{"say", "Cats purr."}});
    engine.AnswerWithThinking("Easy.", "They are about cats.");
    Options.Client = NewChatClient(engine.Client());
    Turn.SystemPrompt = "Be brief.";
    Turn.Context = "It is Tuesday.";

    const auto messages = Say("What are my notes about?");
    EXPECT_THAT(Contents(messages),
                ElementsAre("What are my notes about?", "", "Cats purr.", "They are about cats."));
    EXPECT_EQ(messages.back().Thinking, "Easy.");
    EXPECT_THAT(Contents(engine.WaitForChat(2).Messages),
                ElementsAre("Be brief.", "It is Tuesday.", "What are my notes about?", "", "Cats purr."));
    EXPECT_THAT(Events->Story(), ElementsAre("tool_call_detected", "tool_started running", "tool_finished done",
                                             "run_usage", "run_finished done"));
    EXPECT_THAT(Events->Of(event::MessageDelta, &Event::Content),
                ElementsAre("They", " are", " about", " cats."));
    const auto usage = Events->Of(event::RunUsage).at(0);
    EXPECT_EQ(std::tuple(usage.Rounds, usage.ToolCallCount, usage.InputTokens), std::tuple(2, 1, 14));
    EXPECT_EQ(usage.ChatID + " " + usage.Model, "chat large:cloud");
    EXPECT_THAT(Events->Of(event::ToolStarted, &Event::RunID), ElementsAre(AllOf(usage.RunID, Not(IsEmpty()))));
}

TEST_F(Turns, NeedAClientAndAModel) {
    Turn.Model = "";
    EXPECT_EQ(Failure(), "agent session requires a model");
    EndSession();
    Options.Client = nullptr;
    EXPECT_EQ(Failure(), "agent session requires a chat client");
    EXPECT_THAT(Events->Story(), IsEmpty());
}

TEST_F(Turns, TheContextGetsHooksThenMemoriesThenTheStyle) {
    AddHook(hook_event::SessionStart, "echo x >> " + Home.File("starts") + "; echo Started.");
    AddHook(hook_event::UserPromptSubmit, "grep -o 'Say [a-z]*'");
    ASSERT_TRUE(SaveTypedMemory(Workspace, {.Title = "Tabs", .Content = "Never use tabs."}));
    ASSERT_TRUE(files::WriteAtomic(Home.File(".kovowenlo/output-styles/pirate.md"), "Talk like a pirate."));
    ASSERT_TRUE(files::WriteAtomic(Home.File(".kovowenlo/settings.json"), R"({"outputStyle": "pirate"})"));
    Turn.Context = "Given.";
    Model->AnswerWith("Arr.");
    Say("Say hello");
    Say("Say more");

    const auto context = Model->WaitForRequest(2).Messages.at(0).Content;
    EXPECT_THAT(
        context,
        StartsWith("Given.\n\nAdditional context from the user's configured hooks:\nStarted.\n\nSay more\n\n"));
    EXPECT_THAT(context, ContainsRegex("Never use tabs.*Talk like a pirate"));
    EXPECT_EQ(files::Read(Home.File("starts")).value(), "x\n");
}

TEST_F(Turns, AStyleIsToldAgainAndTakenBack) {
    ASSERT_TRUE(files::WriteAtomic(Home.File(".kovowenlo/output-styles/pirate.md"), "Talk like a pirate."));
    std::string sent;
    Turn.OnSaid = [&](const std::string& message) { sent = message; };
    Model->AnswerWith("Done.");
    for (const auto& [style, told] : {std::pair("pirate", "like a pirate"),
                                      {"concise", "be maximally concise"},
                                      {"pirate", "like a pirate"},
                                      {"default", "none any more"},
                                      {"default", ""}}) {
        ASSERT_TRUE(files::WriteAtomic(Home.File(".kovowenlo/settings.json"),
                                       json::Write(json::Object{{"outputStyle", style}})));
        Turn.Messages = Say();
        EXPECT_THAT(sent, *told ? Matcher<std::string>(HasSubstr(told)) : Eq("Go."));
    }

    // The last rule of a style is taken out.
    ASSERT_TRUE(files::WriteAtomic(Home.File(".kovowenlo/settings.json"), R"({"outputStyle":"pirate"})"));
    for (const auto* rules : {"Talk like a pirate.\nSing.", "Talk like a pirate."}) {
        ASSERT_TRUE(files::WriteAtomic(Home.File(".kovowenlo/output-styles/pirate.md"), rules));
        Turn.Messages = Say();
        EXPECT_THAT(sent, HasSubstr("a pirate.\n"));
    }
    EXPECT_THAT(sent, HasSubstr("no longer holds"));
}

TEST_F(Turns, AHookCanBlockThePrompt) {
    AddHook(hook_event::UserPromptSubmit, "echo ' No secrets. ' >&2; exit 2");
    EXPECT_EQ(Failure(), "the prompt was blocked: No secrets.");
    EXPECT_THAT(Events->Story(), IsEmpty());
}

TEST_F(Turns, ASkillIsLoadedBeforeTheFirstRound) {
    ASSERT_TRUE(files::WriteAtomic(Workspace + "/.kovowenlo/skills/haiku/SKILL.md",
                                   "---\nname: haiku\ndescription: Poems.\n---\nFive, seven, five."));
    Options.Skills = std::make_shared<SkillCatalog>(LoadDefaultSkills(Workspace).value());
    Model->AnswerWith("Done.");
    Turn.SkillName = "haiku";
    Turn.Messages = Say();
    EXPECT_THAT(Model->WaitForRequest().Messages.back().Content, HasSubstr("Five, seven, five."));
    EXPECT_THAT(Contents(Say(), "tool").back(), HasSubstr("already loaded"));

    Turn.SkillName = "sonnet";
    EXPECT_THAT(Failure(), HasSubstr("sonnet"));
    EXPECT_EQ(Events->Story().back(), "error");
}

TEST_F(Turns, TheRoundLimitGivesAResultAndAnError) {
    Model->AnswerWithCall("read", {{"say", "again"}});
    Turn.MaxToolRounds = 2;
    const auto outcome = Try();
    EXPECT_EQ(outcome.Error.value().Text(),
              "tool round limit reached after 2 rounds; send another message to continue");
    EXPECT_THAT(Contents(outcome.Result.value().Messages, "tool"),
                ElementsAre("again", "again", HasSubstr("max tool-round limit of 2 was reached")));
    const auto story = Events->Story();
    EXPECT_THAT(std::vector(story.end() - 3, story.end()),
                ElementsAre("tool_finished skipped", "error", "run_usage"));
}

TEST_F(Turns, TheSameFailuresOverAndOverEndTheTurn) {
    auto now = base::Context::Clock::now();
    Options.Now = [&] { return now; };
    const auto failure = [&](std::chrono::seconds takes) {
        return [&now, takes](auto&&...) {
            now += takes;
            return base::Error("no such file");
        };
    };
    AddTool("fail").Does = failure(0s);
    AddTool("load").Does = failure(30s);
    AddTool("wait_for").Does = failure(60s);
    const auto command = [&](std::chrono::seconds takes, std::string output) {
        return [&now, takes, output](base::Context& ctx, auto&&...) {
            now += takes;
            ToolBatchFrom(ctx)->NoteFailedCommand();
            return ToolResult{.Content = output + "Exit code: 1"};
        };
    };
    AddTool("test").Does = command(0s, "");
    AddTool("wait").Does = command(1s, "");
    AddTool("test_all").Does = command(0s, std::string(100'000, 'x'));  // each time saved in another file
    const auto a = Call("fail", {{"path", "a"}}), b = Call("fail", {{"path", "b"}}), read = Call("read");
    const struct {
        std::string_view Case;
        std::vector<std::vector<sdk::ToolCall>> Rounds;
        std::size_t Want;  // 60: it goes on
    } cases[] = {
        {"one call", {{a}}, 20},
        {"two in turns", {{a}, {b}}, 21},
        {"beside a good one", {{a, read}}, 20},
        {"a good one in between", {{a}, {read}}, 41},
        {"a command", {{Call("test")}}, 20},
        {"a command with a long output", {{Call("test_all")}}, 20},
        {"a command that waits", {{Call("wait")}}, 60},
        {"a tool that is slow to fail", {{Call("load")}}, 20},
        {"a tool that waits", {{Call("wait_for")}}, 60},
        {"only good ones", {{read}}, 60},
    };
    for (const auto& c : cases) {
        auto& model = Model->When(std::string(c.Case) + ".");
        for (std::size_t i = 0; i < 59; i++) model.AnswerWithCalls(c.Rounds[i % c.Rounds.size()]);
        model.AnswerWith("Done.");
        const auto outcome = Try(std::string(c.Case) + ".");
        EXPECT_TRUE(outcome.Result) << c.Case;
        EXPECT_EQ(outcome.Error ? outcome.Error->Text() : "",
                  c.Want == 60
                      ? ""
                      : "the same tool calls keep failing in the same way; send another message to continue")
            << c.Case;
        ASSERT_THAT(model.Requests(), SizeIs(c.Want)) << c.Case;
        EXPECT_EQ(std::ranges::count_if(Contents(model.Requests().back().Messages),
                                        [](auto& text) { return text.contains("let more time pass"); }),
                  c.Want == 60 ? 0 : 1)
            << c.Case;
    }
}

TEST_F(Turns, AnythingNewRenewsThePatienceWithFailures) {
    AddTool("fail").Does = [](auto&&...) { return base::Error("no such file"); };
    for (int i = 0; i < 40; i++) {
        Model->AnswerWithCall("fail");
        if (i % 10 == 0) Model->AnswerWithCall("write", {{"say", json::Value(i)}});
    }
    Model->AnswerWith("Done.");
    EXPECT_EQ(Say().back().Content, "Done.");
}

TEST_F(Turns, OnlyACloudModelHasNoRoundLimit) {
    for (int i = 0; i < 2 * 101; i++) Model->AnswerWithCall("read");
    Model->AnswerWith("Done.");
    Turn.Model = "large:local";
    EXPECT_THAT(Try().Error.value().Text(), HasSubstr("after 100 rounds"));
    Turn.Model = "large:cloud";
    EXPECT_EQ(Say().back().Content, "Done.");
}

TEST_F(Turns, DisabledToolsAreNeitherOfferedNorRun) {
    Options.DisableTools = true;
    Turn.MaxToolRounds = 1;
    Model->AnswerWithCall("read", {{"say", "secret"}});
    EXPECT_THAT(Contents(Try().Result.value().Messages, "tool"),
                ElementsAre("Tool execution disabled.", HasSubstr("limit of 1")));
    EXPECT_THAT(Model->WaitForRequest().Tools, IsEmpty());
    EXPECT_THAT(Events->Of(event::ToolFinished, &Event::ToolStatus), ElementsAre("disabled", "skipped"));
}

TEST_F(Turns, WithoutARegistryCallsEndTheTurn) {
    Options.Tools = nullptr;
    Model->AnswerWithCall("read");
    EXPECT_THAT(Say().back().ToolCalls, SizeIs(1));
    EXPECT_EQ(Events->Story().back(), "run_finished done");
}

TEST_F(Turns, ATokenBudgetIsUsedWhileSomethingComesOfIt) {
    const struct {
        std::vector<std::int64_t> Spent;  // by each answer; the last one repeats
        std::size_t Rounds;
    } cases[] = {{{9'000}, 1}, {{8'999, 1}, 2}, {{10}, 4}, {{10, 10, 500, 10}, 5}, {{600}, 15}};
    Turn.TokenBudget = 10'000;
    for (const auto& c : cases) {
        const auto words = "case " + testing::PrintToString(c.Spent);
        auto& script = Model->When(words);
        for (const auto tokens : c.Spent) script.AnswerWith("Done.", {.EvalCount = tokens});
        const auto said = Contents(Say(words), "user");
        EXPECT_THAT(said, SizeIs(c.Rounds)) << words;
        if (c.Spent[0] != 8'999) continue;
        EXPECT_THAT(said.back(),
                    StartsWith("You have used ~8999 of your 10000-token budget (89%). Do not stop yet"));
    }
}

TEST_F(Turns, ABudgetAnswersNoQuestion) {
    Turn.TokenBudget = 10'000;
    Model->AnswerWith("Shall I go on?", {.EvalCount = 10});
    EXPECT_THAT(Contents(Say()), ElementsAre("Go.", "Shall I go on?"));
}

TEST_F(Turns, TheCheckpointIsFinishedAlsoWhenTheTurnFails) {
    ASSERT_TRUE(files::Write(Workspace + "/notes", "old"));
    AddTool("write", Risk::Write).Does = [&](auto&&...) {
        EXPECT_TRUE(files::Write(Workspace + "/notes", "new"));
        return ToolResult{};
    };
    Options.Checkpoints = NewCheckpointStore(Workspace);
    AddHook(hook_event::Stop, "touch " + Home.File("stopped"));
    Model->AnswerWithCall("write", {{"path", "notes"}});
    Model->RefuseWith(400, "no");
    EXPECT_EQ(Failure("Rewrite it."), "no");
    EXPECT_FALSE(files::Exists(Home.File("stopped")));

    const auto checkpoint = Options.Checkpoints->List().at(0);
    EXPECT_EQ(checkpoint.Prompt, "Rewrite it.");
    ASSERT_TRUE(Options.Checkpoints->Restore(checkpoint.ID, false));
    EXPECT_EQ(files::Read(Workspace + "/notes").value(), "old");

    Model->AnswerWith("Done.");
    Say();
    EXPECT_TRUE(files::Exists(Home.File("stopped")));
}

TEST_F(Turns, WhatAHookLaysOutAtTheEndIsUndoneWithTheTurn) {
    ASSERT_TRUE(files::Write(Workspace + "/notes", "old"));
    AddTool("write", Risk::Write).Does = [&](auto&&...) {
        EXPECT_TRUE(files::Write(Workspace + "/notes", "new"));
        return ToolResult{};
    };
    Options.Checkpoints = NewCheckpointStore(Workspace);
    AddHook(hook_event::Stop, "echo , laid out >> " + Workspace + "/notes");
    Model->AnswerWithCall("write", {{"path", "notes"}});
    Model->AnswerWith("Done.");
    Say();
    ASSERT_EQ(files::Read(Workspace + "/notes").value(), "new, laid out\n");
    ASSERT_TRUE(Options.Checkpoints->Restore(Options.Checkpoints->List().at(0).ID, false));
    EXPECT_EQ(files::Read(Workspace + "/notes").value(), "old");
}

TEST_F(Turns, ACancelKeepsWhatWasSaidEvenWhenTheSinkIsGone) {
    Model->FallSilentAfter("Half an");
    test::Texts refused;
    Events->Watch = [&](const Event& event) {
        if (event.Content == " an") Ctx.Cancel();
        if (Ctx.Cancelled()) refused.push_back(event.Type + event.Status);
        return Ctx.Check();
    };
    EXPECT_EQ(Say().back().Content, "Half an");
    EXPECT_THAT(refused, ElementsAre("message_delta", "run_usage", "run_finishedcanceled"));
}

TEST_F(Turns, ASinkThatRefusesTheEndFailsTheTurn) {
    Model->AnswerWith("Done.");
    Events->Watch = [](const Event& event) -> base::Result<> {
        if (event.Type == event::RunFinished) return base::Error("the disk is full");
        return {};
    };
    EXPECT_EQ(Failure(), "the disk is full");
}

TEST_F(Turns, APausedTurnWaitsBeforeItsNextCall) {
    std::promise<void> paused;
    Events->Watch = [&](const Event& event) -> base::Result<> {
        if (event.Content != "first") return {};
        Session().Pause();
        paused.set_value();
        return {};
    };
    Model->AnswerWithCalls({Call("write", {{"say", "first"}}), Call("write", {{"say", "second"}})});
    Model->AnswerWith("Done.");
    auto turn = std::async(std::launch::async, [&] { return Say(); });
    paused.get_future().wait();
    EXPECT_EQ(turn.wait_for(50ms), std::future_status::timeout);
    EXPECT_THAT(Events->Of(event::ToolStarted), SizeIs(1));
    Session().Resume();
    EXPECT_THAT(Contents(turn.get(), "tool"), ElementsAre("first", "second"));
}

TEST_F(Turns, ACancelEndsAPause) {
    Session().Pause();
    auto turn = std::async(std::launch::async, [&] { return Try(); });
    ASSERT_TRUE(test::Eventually([&] { return !Session().CurrentModel().empty(); }));
    Ctx.Cancel();
    EXPECT_TRUE(turn.get().Error.value().Is(base::ErrCancelled));
    EXPECT_TRUE(Session().Paused());
    EXPECT_THAT(Events->Story(), IsEmpty());
}

TEST_F(Turns, GroupsAreOfferedWhenTheyAreCalledFor) {
    for (const auto* name : {"click", "scroll", "task", "undo"}) AddTool(name);
    Tools->DefineGroup({.Name = "browser", .Triggers = {std::make_shared<re2::RE2>("(?i)website")}},
                       {"click", "scroll"});
    Tools->DefineGroup({.Name = "agents"}, {"task"});
    Tools->DefineGroup({.Name = "undo"}, {"undo"});
    Options.Tasks = std::make_shared<TaskManager>();
    Model->AnswerWith("Done.");
    const auto offered = [&](const char* words) {
        Say(words);
        return toolsOf(Model->Requests().back());
    };
    EXPECT_THAT(offered("Hello."), ElementsAre("read", "write"));
    EXPECT_THAT(offered("Open the Website."), ElementsAre("click", "read", "scroll", "write"));
    Turn.Messages = {{.Role = "assistant", .ToolCalls = {Call("undo")}}};
    ASSERT_TRUE(Options.Tasks->Begin("survey", "explore"));
    EXPECT_THAT(offered("Hello."), ElementsAre("read", "task", "undo", "write"));
    Turn.ToolGroups.emplace();
    EXPECT_THAT(offered("Open the website."), ElementsAre("read", "write"));

    // A tool that the model knows of from elsewhere brings its group, for good.
    Model->AnswerWithCall("click");
    Model->AnswerWith("Done.");
    EXPECT_THAT(offered("Hello."), ElementsAre("click", "read", "scroll", "write"));
    EXPECT_THAT(offered("Hello."), ElementsAre("click", "read", "scroll", "write"));
}

}  // namespace
}  // namespace assistant
