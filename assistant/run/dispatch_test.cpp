#include <re2/re2.h>
#include <unistd.h>

#include <atomic>

#include "assistant/judged.h"
#include "assistant/prechecked.h"
#include "assistant/run/checkpoints.h"
#include "assistant/run/test_agent.h"
#include "assistant/secrets.h"
#include "assistant/tool_batch.h"

namespace assistant {
namespace {

using namespace testing;
using test::Call, test::Contents, test::ScriptedTool;

constexpr auto skipped = "Tool execution skipped because the run was canceled.";

class Dispatch : public test::AgentTest {
protected:
    // The model makes these calls in one answer; this is what it reads.
    test::Texts results(std::vector<sdk::ToolCall> calls) {
        const auto count = calls.size();
        Model->AnswerWithCalls(std::move(calls));
        Model->AnswerWith("Done.");
        const auto messages = Say();
        for (std::size_t i = 0; i < count; i++)
            EXPECT_EQ(messages.at(2 + i).ToolCallID, messages[1].ToolCalls.at(i).ID);
        return Contents(messages, "tool");
    }
    // "++--+-": calls start and finish.
    std::string rhythm() const {
        std::string out;
        for (const auto& line : Events->Story()) {
            if (line.starts_with(event::ToolStarted)) out += '+';
            if (line.starts_with(event::ToolFinished)) out += '-';
        }
        return out;
    }
    test::Texts statuses() const { return Events->Of(event::ToolFinished, &Event::ToolStatus); }
    static sdk::ToolCall saying(std::string tool, const std::string& words) {
        return Call(tool, {{"say", json::Value(words)}});
    }
};

TEST_F(Dispatch, EveryCallGetsOneMessageWhateverBecomesOfIt) {
    UsePolicy({{.Behavior = Behavior::Deny, .Tool = "write"}});
    AddTool("fail").Does = [](auto&&...) { return base::Error("no such file"); };
    AddTool("throw").Does = [](auto&&...) -> ScriptedTool::Result { throw std::runtime_error("boom"); };
    EXPECT_THAT(
        results({Call("throw"), Call("fly"), saying("read", "a"), Call("throw"), Call("fail"), Call("write"),
                 saying("read", "b")}),
        ElementsAre("Error: tool throw panicked: boom",
                    StartsWith("Error: unknown tool: fly. The tools of this session are: fail, "), "a",
                    "Error: tool throw panicked: boom", "Error: no such file", StartsWith("Denied by"), "b"));
    EXPECT_THAT(statuses(), ElementsAre("failed", "failed", "done", "failed", "failed", "denied", "done"));
    EXPECT_EQ(rhythm(), "+--+++----+-");
    EXPECT_THAT(Events->Of(event::ToolFinished).at(1).Error, StartsWith("unknown tool: fly."));
    EXPECT_THAT(Person->Asked, IsEmpty());
}

TEST_F(Dispatch, NobodyIsAskedAboutACallThatCanOnlyFail) {
    struct farTool : ScriptedTool, Prechecked {
        base::Result<> Precheck(const ToolContext&, const Arguments&) const override {
            return base::Error("it lies outside");
        }
    };
    UsePolicy();
    const auto tool = std::make_shared<farTool>();
    tool->Called = "far";
    tool->Risk = Risk::Write;
    Tools->Register(tool);
    EXPECT_THAT(results({Call("far"), saying("read", "a")}), ElementsAre("Error: it lies outside", "a"));
    EXPECT_THAT(Person->Asked, IsEmpty());
}

TEST_F(Dispatch, WhatAnEarlierCallMayMakePossibleIsAskedAbout) {
    struct editing : ScriptedTool, Prechecked {
        base::Result<> Precheck(const ToolContext&, const Arguments&) const override { return {}; }
        base::Result<> Foresee(const ToolContext&, const Arguments&) const override {
            return base::Error("there is no such file");
        }
    };
    UsePolicy();
    const auto tool = std::make_shared<editing>();
    tool->Called = "edit";
    tool->Risk = Risk::Write;
    Tools->Register(tool);
    EXPECT_THAT(results({saying("read", "a"), Call("edit")}), ElementsAre("a", "Error: there is no such file"));
    EXPECT_THAT(Person->Asked, IsEmpty());
    results({saying("write", "a"), Call("edit")});
    EXPECT_THAT(Person->Asked.at(0).Calls, SizeIs(2));
}

TEST_F(Dispatch, WhatIsToldOfACallHoldsNoSecret) {
    struct signIn : ScriptedTool, HoldsSecrets {
        Arguments WithoutSecrets(const Arguments&) const override { return {{"say", "***"}}; }
        sdk::ToolFunction Schema() const override {
            auto schema = ScriptedTool::Schema();
            schema.Parameters.Properties = {{"say", {.Type = "string"}}};
            return schema;
        }
    };
    const auto tool = std::make_shared<signIn>();
    tool->Called = "sign_in";
    Tools->Register(tool);
    EXPECT_THAT(results({saying("sign_in", "hunter2"), saying("read", "a")}), ElementsAre("hunter2", "a"));
    // As models write a PIN: it is fitted before it runs.
    EXPECT_THAT(results({Call("sign_in", {{"say", 4711}})}), ElementsAre("4711"));
    for (const auto* type : {event::ToolCallDetected, event::ToolStarted})
        for (const auto& event : Events->Of(type))
            EXPECT_THAT(json::Write(event), Not(AnyOf(HasSubstr("hunter2"), HasSubstr("4711"))));
    EXPECT_EQ(Events->Of(event::ToolFinished).at(0).Args, (Arguments{{"say", "***"}}));
    EXPECT_EQ(Events->Of(event::ToolFinished).at(1).Args, (Arguments{{"say", "a"}}));

    // Some servers begin with the same ids in each answer.
    Model->AnswerWithCalls({{"call_0", {.Name = "sign_in", .Arguments = {{"say", "hunter2"}}}}});
    Model->AnswerWithCalls({{"call_0", {.Name = "read", .Arguments = {{"say", "b"}}}}});
    Model->AnswerWith("Done.");
    Say();
    const auto told = Events->Of(event::ToolFinished);
    EXPECT_EQ(told.at(told.size() - 2).Args, (Arguments{{"say", "***"}}));
    EXPECT_EQ(told.back().Args, (Arguments{{"say", "b"}}));
}

TEST_F(Dispatch, WhatTurnsOutToBeASecretIsHiddenOnceItIsTyped) {
    AddTool("fill").Does = [](base::Context& ctx, auto&&...) {
        ToolBatchFrom(ctx)->NoteSecret("hunter2");
        return base::Error("the page is gone");
    };
    results({Call("fill", {{"steps", json::Array{json::Object{{"name", "Passwort"}, {"text", "hunter2"}}}}})});
    const auto told = Events->Of(event::ToolFinished).at(0);
    EXPECT_EQ(json::Write(told.Args), R"({"steps":[{"name":"Passwort","text":"••••••"}]})");
    EXPECT_TRUE(told.HidesSecrets);
}

TEST_F(Dispatch, EventsCarryTheCallItsStepAndItsPictures) {
    Options.CurrentStep = [] { return PlanStep{"Look", 2, 5}; };
    AddTool("read").Does = [](auto&&...) { return ToolResult{.Content = "a picture", .Images = {{"GIF89a"}}}; };
    results({Call("read", {{"path", "cat.gif"}})});
    const auto started = Events->Of(event::ToolStarted).at(0), finished = Events->Of(event::ToolFinished).at(0);
    EXPECT_EQ(std::tuple(started.Step, started.StepIndex, started.StepTotal), std::tuple("Look", 2, 5));
    EXPECT_EQ(std::tuple(started.ToolCallID, started.ToolName, started.WorkingDir, json::Write(started.Args)),
              std::tuple("call_1", "read", Workspace, R"({"path":"cat.gif"})"));
    EXPECT_EQ(std::tuple(finished.Content, finished.WorkingDir, finished.Media.at(0).Type),
              std::tuple("a picture", Workspace, "image/gif"));
    EXPECT_THAT(Model->Requests().back().Messages.back().Images, SizeIs(1));
}

TEST_F(Dispatch, EightSafeCallsRunAtOnceAndAnswerInOrder) {
    std::atomic<int> arrived = 0;
    AddTool("read").Does = [&](auto&, auto&, const Arguments& arguments) {
        arrived++;
        EXPECT_TRUE(test::Eventually([&] { return arrived >= 8; }));
        return ToolResult{ScriptedTool::Text(arguments, "say")};
    };
    std::vector<sdk::ToolCall> calls;
    for (int i = 0; i < 10; i++) calls.push_back(saying("read", std::to_string(i)));
    EXPECT_THAT(results(calls), ElementsAre("0", "1", "2", "3", "4", "5", "6", "7", "8", "9"));
    EXPECT_EQ(rhythm(), "++++++++--------++--");
}

TEST_F(Dispatch, CallsOfOneLaneRunInOrderBesideOtherLanes) {
    std::atomic<int> steps = 0;
    AddTool("tab", Risk::Write).Does = [&](auto&, auto&, const Arguments& arguments) {
        const auto step = arguments.at("step").as_int64();
        EXPECT_TRUE(test::Eventually([&] { return steps == step; }));
        steps++;
        return ToolResult{(std::ostringstream() << std::this_thread::get_id()).str()};
    };
    const auto threads =
        results({Call("tab", {{"lane", "a"}, {"step", 1}}), Call("tab", {{"lane", "b"}, {"step", 0}}),
                 Call("tab", {{"lane", "a"}, {"step", 2}}), Call("tab", {{"lane", "b"}, {"step", 3}})});
    EXPECT_EQ(threads.at(0), threads.at(2));
    EXPECT_EQ(threads.at(1), threads.at(3));
}

TEST_F(Dispatch, ThePersonIsAskedOnceAboutAllCallsThatNeedIt) {
    UsePolicy();
    EXPECT_THAT(results({saying("write", "a"), saying("read", "b"), saying("write", "c")}),
                ElementsAre("a", "b", "c"));
    ASSERT_THAT(Person->Asked, SizeIs(1));
    EXPECT_THAT(Person->Asked[0].Calls, ElementsAre(Field(&ApprovalToolCall::ToolCallID, "call_1"),
                                                    Field(&ApprovalToolCall::ToolCallID, "call_3")));
}

TEST_F(Dispatch, AToolCanSeeWhatThePersonWasShown) {
    auto& open = AddTool("open", Risk::Write);
    auto& act = AddTool("act", Risk::Write);
    open.Does = [&](auto&&...) {
        act.Risk = Risk::ReadOnly;
        return ToolResult{};
    };
    act.Does = [](base::Context& ctx, auto&&...) {
        return ToolResult{std::string(String(ctx.Get<Judged>()->Call->Risk))};
    };
    EXPECT_EQ(results({Call("open"), Call("act")}).back(), "write");
}

TEST_F(Dispatch, ARuleThatCouldNotBeSavedIsToldWithTheResult) {
    UsePolicy();
    Person->Answer = [](auto&) { return Approval{.Allow = true, .Reason = "Not saved."}; };
    EXPECT_THAT(results({saying("write", "a"), saying("read", "b")}), ElementsAre("a\n\nNot saved.", "b"));
}

TEST_F(Dispatch, ARefusalAnswersAllCallsAndEndsTheTurnOnlyWhenAPersonGaveIt) {
    const struct {
        bool Unattended, Unanswered;
        const char* Status;
    } cases[] = {{false, false, "denied"}, {true, false, "done"}, {false, true, "done"}};
    UsePolicy();
    for (const auto& c : cases) {
        EndSession();
        Options.Client = std::make_shared<test::Model>();
        auto& model = static_cast<test::Model&>(*Options.Client);
        model.AnswerWithCalls({Call("read"), Call("write"), Call("fly")});
        model.AnswerWith("Done.");
        Options.Unattended = c.Unattended;
        Person->Answer = [&](auto&) { return Approval{.Unanswered = c.Unanswered}; };
        const auto answers = Contents(Say(), "tool");
        constexpr auto denied = "Tool execution denied.";
        ASSERT_THAT(answers, ElementsAre(testing::StartsWith(denied), denied, denied));
        EXPECT_EQ(answers[0].contains("send it again"), c.Unattended);
        EXPECT_EQ(Events->Of(event::RunFinished).back().Status, c.Status);
    }
    EXPECT_THAT(Events->Of(event::ToolStarted), IsEmpty());
}

TEST_F(Dispatch, APrompterThatFailsEndsTheTurn) {
    UsePolicy();
    Person->Answer = [](auto&) { return base::Error("the window is gone"); };
    Model->AnswerWithCall("write");
    EXPECT_EQ(Failure(), "the window is gone");
    EXPECT_THAT(Events->Story(), ElementsAre("tool_call_detected", "error"));
}

TEST_F(Dispatch, ACancelWhileThePersonIsAskedSkipsAll) {
    UsePolicy();
    Person->Answer = [&](auto&) {
        Ctx.Cancel();
        return *Ctx.Cause();
    };
    EXPECT_THAT(results({Call("read"), Call("write")}), ElementsAre(skipped, skipped));
    EXPECT_EQ(Events->Story().back(), "run_finished canceled");
}

TEST_F(Dispatch, AfterACancelCallsThatRanTellTheirOutcome) {
    std::atomic<bool> done = false;
    AddTool("stop").Does = [&](base::Context& ctx, auto&&...) {
        EXPECT_TRUE(test::Eventually([&] { return done.load(); }));
        Ctx.Cancel();
        return *ctx.Cause();
    };
    AddTool("quick").Does = [&](auto&&...) {
        done = true;
        return ToolResult{"ran"};
    };
    EXPECT_THAT(
        results({Call("stop", {{"lane", "a"}}), Call("read", {{"lane", "a"}}), Call("quick"), Call("write")}),
        ElementsAre("Error: cancelled", skipped, "ran", skipped));
    EXPECT_THAT(statuses(), ElementsAre("failed", "skipped", "done", "skipped"));
    for (const auto& told : Events->Of(event::ToolFinished))
        EXPECT_EQ(told.Status, told.ToolName == "stop" ? run_status::Canceled : "") << told.ToolName;
    EXPECT_EQ(Events->Story().back(), "run_finished canceled");
}

TEST_F(Dispatch, CallsAreCheckedAgainWhenTheShellHasMoved) {
    UsePolicy();
    ASSERT_TRUE(files::MakeFolders(Workspace + "/sub"));
    ASSERT_TRUE(files::MakeFolders(Home.File(".ssh")));
    AddTool("cd", Risk::Write).Does = [](auto&, const ToolContext& at, const Arguments& arguments) {
        return ToolResult{.WorkingDir = " " + at.Shell() + "/" + ScriptedTool::Text(arguments, "to") + " "};
    };
    AddTool("read").Does = [](auto&, const ToolContext& at, auto&) { return ToolResult{at.Shell()}; };
    const auto cat = Call("read", {{"path", "id_ed25519"}});
    EXPECT_THAT(results({Call("cd", {{"to", "sub"}}), cat, Call("cd", {{"to", "../../.ssh"}}), cat,
                         saying("write", "a")}),
                ElementsAre("", Workspace + "/sub", "", EndsWith("Send it again."), "a"));
    EXPECT_THAT(Person->Asked, SizeIs(1));
    EXPECT_THAT(Session().Place().ShellDir, EndsWith("/.ssh"));
    EXPECT_EQ(Session().Place().WorkingDir, Workspace);
}

TEST_F(Dispatch, ReadsAreCheckedAgainWhenFilesHaveChanged) {
    UsePolicy();
    AddTool("unpack", Risk::Write).Does = [&](auto&&...) {
        EXPECT_EQ(::symlink(Home.Path().c_str(), (Workspace + "/notes").c_str()), 0);
        return ToolResult{};
    };
    EXPECT_THAT(results({Call("unpack"), Call("read", {{"path", "notes"}}), Call("read", {{"path", "other"}})}),
                ElementsAre("", EndsWith("Send it again."), ""));
}

TEST_F(Dispatch, AToolCanMoveTheWholeSession) {
    UsePolicy();
    const auto worktree = Workspace + "-feature";
    AddTool("enter", Risk::Write).Does = [&](auto&&...) { return ToolResult{.Workspace = worktree}; };
    AddTool("read").Does = [](auto&, const ToolContext& at, auto&) {
        return ToolResult{at.WorkingDir + " " + at.Shell()};
    };
    Model->AnswerWithCalls({Call("enter"), Call("read", {{"path", "notes"}})});
    Model->AnswerWith("Done.");
    const auto result = Try().Result.value();
    EXPECT_EQ(result.Messages.at(3).Content, worktree + " " + worktree);
    EXPECT_EQ(result.WorkingDir, worktree);
    EXPECT_EQ(Options.Policy->Workspace(), worktree);
}

// Undoing the turn would otherwise put back what the person has meanwhile written into the file of that name
// here.
TEST_F(Dispatch, WhatChangesInAWorktreeIsNotTakenForAChangeHere) {
    ASSERT_TRUE(files::Write(Workspace + "/notes", "old"));
    const auto worktree = Workspace + "-feature";
    ASSERT_TRUE(files::MakeFolders(worktree));
    AddTool("enter", Risk::Write).Does = [&](auto&&...) { return ToolResult{.Workspace = worktree}; };
    AddTool("write", Risk::Write).Does = [&](auto&, const ToolContext& at, auto&) {
        EXPECT_TRUE(files::Write(at.WorkingDir + "/notes", "new"));
        EXPECT_TRUE(files::Write(Workspace + "/notes", "the person's"));
        return ToolResult{};
    };
    Options.Checkpoints = NewCheckpointStore(Workspace);
    Model->AnswerWithCall("enter");
    Model->AnswerWithCall("write", {{"path", "notes"}});
    Model->AnswerWith("Done.");
    Say();
    EXPECT_EQ(files::Read(worktree + "/notes").value(), "new");
    // Not in the list, "undo that" would mean the turn before.
    EXPECT_THAT(Options.Checkpoints->List().at(0).Files, IsEmpty());
}

TEST_F(Dispatch, WhatAToolHasWrittenCanBeUndoneInTheSameTurn) {
    ASSERT_TRUE(files::Write(Workspace + "/notes", "old"));
    AddTool("write", Risk::Write).Does = [&](auto&, const ToolContext& at, auto&) {
        EXPECT_TRUE(files::Write(at.WorkingDir + "/notes", "new"));
        return ToolResult{};
    };
    AddTool("undo", Risk::Write).Does = [&](auto&&...) {
        EXPECT_TRUE(Options.Checkpoints->Restore(Options.Checkpoints->List().at(0).ID, false));
        return ToolResult{};
    };
    Options.Checkpoints = NewCheckpointStore(Workspace);
    Model->AnswerWithCall("write", {{"path", "notes"}});
    Model->AnswerWithCall("undo");
    Model->AnswerWith("Done.");
    Say();
    EXPECT_EQ(files::Read(Workspace + "/notes").value(), "old");
}

TEST_F(Dispatch, ABatchKeepsTheRegistryThatItBeganWith) {
    auto first = std::make_shared<Registry>();
    for (const auto* name : {"swap", "last"}) {
        const auto tool = std::make_shared<ScriptedTool>();
        tool->Called = name;
        tool->Risk = Risk::Write;
        tool->Does = [&, name](auto&&...) {
            Session().SetTools(Tools);
            return ToolResult{name};
        };
        first->Register(tool);
    }
    Session().SetTools(std::move(first));
    EXPECT_THAT(results({Call("swap"), Call("last"), Call("read")}),
                ElementsAre("swap", "last", HasSubstr("unknown")));
    EXPECT_EQ(Model->Requests().back().Tools.at(0).Function.Name, "read");
}

TEST_F(Dispatch, TheCallsOfOneAnswerShareABatch) {
    AddTool("hidden");
    Tools->DefineGroup({.Name = "rare"}, {"hidden"});
    AddTool("count", Risk::Write).Does = [](base::Context& ctx, auto&&...) {
        const auto batch = ToolBatchFrom(ctx);
        batch->Reveal({"hidden"});
        return ToolResult{std::to_string(batch->Use("sleep")) + (batch->Offered("hidden") ? " offered" : "")};
    };
    Model->AnswerWithCalls({Call("count"), Call("count")});
    Model->AnswerWithCall("count");
    Model->AnswerWith("Done.");
    EXPECT_THAT(Contents(Say(), "tool"), ElementsAre("0", "1", "0 offered"));
}

// What sends a form must not go ahead without an entry that has failed.
TEST_F(Dispatch, ALaterCallKnowsThatAnEarlierOneWasNotCarriedOut) {
    UsePolicy({{.Behavior = Behavior::Deny, .Tool = "upload"}, {.Behavior = Behavior::Allow, .Tool = "*"}});
    AddTool("enter", Risk::Write).Does = [](auto&&...) { return base::Error("no such field"); };
    AddTool("look").Does = [](auto&&...) { return base::Error("no such page"); };
    AddTool("upload", Risk::Write);
    AddTool("send", Risk::Write).Does = [](base::Context& ctx, auto&&...) {
        return ToolResult{ToolBatchFrom(ctx)->Undone() ? "held back" : "sent"};
    };
    for (const auto& [earlier, sent] : {std::pair("read", "sent"),
                                        {"look", "sent"},
                                        {"enter", "held back"},
                                        {"upload", "held back"},
                                        {"entre", "held back"}})
        EXPECT_EQ(results({Call(earlier), Call("send")}).back(), sent) << earlier;
}

TEST_F(Dispatch, HooksAddToAResult) {
    AddHook(hook_event::PostToolUse,
            R"(grep -q '"tool_response":"tabs"' && { echo 'No tabs.' >&2; exit 2; }; echo Fine.)");
    EXPECT_THAT(results({saying("read", "tabs"), saying("read", "blanks")}),
                ElementsAre("tabs\n\nFeedback from a configured hook (address it before continuing): No tabs.",
                            "blanks\n\nFine."));
}

TEST_F(Dispatch, AHooksBlockReachesTheModelWithItsReason) {
    UsePolicy();
    AddHook(hook_event::PreToolUse,
            R"(grep -q '"say":"tabs"' && echo '{"decision": "block", "reason": "No tabs."}')");
    AddHook(hook_event::PostToolUse, R"(echo '{"decision": "block", "reason": "Look again."}')");
    EXPECT_THAT(results({saying("read", "tabs"), saying("read", "blanks")}),
                ElementsAre("No tabs.",
                            "blanks\n\nFeedback from a configured hook (address it before continuing): "
                            "Look again."));
}

TEST_F(Dispatch, LongOutputsAreCutOnceAndCanBeReadUnasked) {
    UsePolicy();
    std::vector<sdk::ToolCall> calls;
    for (const auto size : {50'000, 50'000, 50'000, 45'000, 5'001, 5'000})
        calls.push_back(saying("read", std::string(size, 'x')));
    const auto cut = HasSubstr("[tool output truncated: ");
    const auto whole = Not(cut);
    EXPECT_THAT(results(calls), ElementsAre(whole, whole, whole, whole, cut, whole));

    const auto output = std::string(40'000, 'a') + std::string(40'000, 'b') + "FAILED: 3 tests";
    const auto told = results({saying("read", output)}).at(0);
    EXPECT_THAT(told, AllOf(StartsWith("aaa"), cut, EndsWith("FAILED: 3 tests")));
    EXPECT_LE(told.size(), 50'000u);
    EXPECT_EQ(Events->Of(event::ToolFinished).back().Content, told);
    std::string path;
    ASSERT_TRUE(RE2::PartialMatch(told, "complete output is saved at (.+?): search it", &path));
    EXPECT_EQ(files::Read(path).value(), output);
    EXPECT_EQ(files::Stat(std::string(files::Folder(path)))->Mode, 0700);

    struct looker : ScriptedTool {
        Classification Classify(const ToolContext&, const Arguments& arguments) const override {
            return {.Paths = {Text(arguments, "path")}};
        }
    };
    const auto tool = std::make_shared<looker>();
    tool->Called = "look";
    Tools->Register(tool);
    results({Call("look", {{"path", json::Value(path)}})});
    EXPECT_THAT(Person->Asked, IsEmpty());
    const auto link = std::string(files::Folder(path)) + "/link";
    ASSERT_TRUE(files::Write(Home.File("private"), "x"));
    ASSERT_EQ(::symlink(Home.File("private").c_str(), link.c_str()), 0);
    results({Call("look", {{"path", json::Value(link)}})});
    EXPECT_THAT(Person->Asked, SizeIs(1));
}

TEST_F(Dispatch, ArgumentsAreFittedToTheToolBeforeTheyAreJudged) {
    struct pickyTool : ScriptedTool {
        sdk::ToolFunction Schema() const override {
            auto schema = ScriptedTool::Schema();
            schema.Parameters.Properties = {
                {"all", {.Type = "boolean"}},
                {"mark", {.Type = "integer"}},
                {"name", {.Type = "string"}},
                {"names", {.Type = "array", .Items = {R"({"type":"string"})"}}},
                {"edit", {.Type = {"object", "null"}, .Properties = {{"at", {.Type = "number"}}}}}};
            return schema;
        }
    };
    const auto tool = std::make_shared<pickyTool>();
    tool->Called = "picky";
    tool->Risk = Risk::Write;
    tool->Does = [](auto&, auto&, const Arguments& arguments) { return ToolResult{json::Write(arguments)}; };
    Tools->Register(tool);
    UsePolicy();
    const std::pair<const char*, const char*> cases[] = {
        {R"({"all":"True","mark":" 3 ","name":7,"names":"a"})",
         R"({"all":true,"mark":3,"name":"7","names":["a"]})"},
        {R"({"names":"[\"a\",2]","edit":"{\"at\":\"1.5\"}"})", R"({"edit":{"at":1.5},"names":["a","2"]})"},
        {R"({"all":1,"edit":{"at":2}})", R"({"all":true,"edit":{"at":2}})"},
        {R"({"all":"No"})", R"({"all":false})"},
        {R"({"name":true,"names":null})", R"({"name":true,"names":null})"},
    };
    for (const auto& [given, want] : cases) {
        const auto arguments = json::Read<sdk::ToolCallFunctionArguments>(given).value();
        EXPECT_THAT(results({Call("picky", arguments)}), ElementsAre(want));
        EXPECT_EQ(json::Write(Person->Asked.back().Calls.at(0).Args), want);
    }
    const std::pair<const char*, const char*> ignored[] = {
        {R"({"mark":1,"offset":2,"type":"py","at":3,"description":"Marks it"})",
         "[picky takes no offset, type, so that was ignored. It takes: all, mark, name, names, edit.]"},
        {R"({"all":"maybe","mark":"2.5","name":"a"})",
         "[picky takes all only as boolean.]\n[picky takes mark only as integer.]"},
    };
    for (const auto& [given, want] : ignored) {
        const auto arguments = json::Read<sdk::ToolCallFunctionArguments>(given).value();
        EXPECT_THAT(results({Call("picky", arguments)}), ElementsAre(EndsWith("}\n\n" + std::string(want))));
    }
}

TEST_F(Dispatch, AToolThatIsMissingLeadsToTheOneThatWasMeant) {
    for (const auto* name : {"bash", "web_search", "search", "edit"}) AddTool(name);
    const std::pair<const char*, const char*> cases[] = {
        {"Bash", "Use bash."},
        {"read_file", "Use read."},
        {"websearch", "Use web_search."},
        {"str_replace", "Use edit."},
        {"serch", "Use search."},
        {"run_command", "Use bash."},
        {"edit_file_contents", "Use edit."},
        {"read_email", "The tools of this session are: bash, edit, read, search, web_search, write."},
        {"fly_to_the_moon", "The tools of this session are: bash, edit, read, search, web_search, write."},
    };
    for (const auto& [called, want] : cases)
        EXPECT_THAT(results({Call(called)}), ElementsAre(EndsWith(want))) << called;
}

}  // namespace
}  // namespace assistant
