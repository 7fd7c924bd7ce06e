// A run's first steps as a person lives them, with everything real but the model and the person: four settings
// files, a hook, a question, and an "always" that holds the next day.
#include <gmock/gmock.h>

#include "assistant/event.h"
#include "assistant/registry.h"
#include "assistant/run/gate.h"
#include "assistant/settings/settings.h"
#include "base/files/files.h"
#include "base/process/process.h"
#include "base/text.h"
#include "testing/home.h"

namespace assistant {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// The shell, as the agent will have it: it really runs the command.
class shellTool : public Tool, public Classifier, public ScopedTool {
    static std::string command(const Arguments& arguments) {
        return std::string(json::Text(arguments.if_contains("command")));
    }
    std::string Name() const override { return "bash"; }
    std::string Description() const override { return "Runs a command."; }
    sdk::ToolFunction Schema() const override { return {.Name = Name(), .Description = Description()}; }
    std::string ApprovalScope(const Arguments& arguments) const override { return command(arguments); }
    // Everything counts as Write, even `echo`, so no command passes for harmless: a rule or the
    // person has to let it through. The whole command is the scope.
    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        return {.Risk = Risk::Write, .Summary = "run: " + command(arguments), .Scope = command(arguments)};
    }
    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext& at,
                                     const Arguments& arguments) override {
        const auto done =
            TRY(base::Run(ctx, {.Arguments = {"/bin/sh", "-c", command(arguments)}, .Folder = at.Shell()}));
        return ToolResult{.Content = done.Output};
    }
};

// Chooses "always" and the second of the suggested rules, or turns everything down.
class decidedPerson : public ApprovalPrompter {
public:
    base::Result<Approval> PromptApproval(base::Context&, const ApprovalRequest& request) override {
        const auto& call = request.Calls.at(0);
        // Noted before the choice, so a refused question counts as asked too.
        Asked.push_back(call.Message);
        if (Refuses) return Approval{.Decision = ApprovalDecision::Reject, .Feedback = "leave my notes alone"};
        // at(1) throws when fewer than two rules are offered, so the test fails there and not
        // later over a wrong rule.
        return Approval{.Decision = ApprovalDecision::Always, .Remember = {call.Suggestions.at(1)}};
    }
    bool Refuses = false;
    std::vector<std::string> Asked;
};

// One day's session in the project's folder: policy and hooks are read anew.
class session {
public:
    // Nothing is handed over from another session: policy and hooks come from the files, so those
    // must be written first.
    explicit session(const std::string& workspace) : at{.WorkingDir = workspace} {
        auto policy = LoadPolicy(workspace);
        auto hooks = LoadHooks(workspace);
        EXPECT_THAT(policy.Errors, IsEmpty());
        EXPECT_THAT(hooks.Errors, IsEmpty());
        gate.Policy = policy.Value;
        gate.Hooks = std::make_shared<HookRunner>(HookRunner{hooks.Hooks, workspace, "today"});
        gate.Prompter = Person;
        tools.Register(std::make_shared<shellTool>());
        // The sink holds `this`, so a session must stay where it was made; a copy would write into
        // the first one's Events.
        sinks.push_back(std::make_shared<EventSinkFunc>([this](const Event& event) {
            Events.push_back(event.Type + " " + event.ToolStatus);
            return base::Result<>();
        }));
    }

    // The model calls the shell; this is what it reads.
    std::string Call(const std::string& command) {
        // Goes the way of a real call: verdict, then the question if one is needed, then the tool.
        // A refusal returns its reason as the tool's answer, and nothing runs.
        sdk::ToolCall call{.ID = "call", .Function = {.Name = "bash"}};
        call.Function.Arguments.Set("command", json::Value(command));
        const auto verdict = gate.Resolve(ctx, *tools.Get("bash"), at, ArgumentsOf(call));
        if (verdict.Outcome == Behavior::Deny) return finish(tool_status::Denied, Refusal(verdict));
        if (verdict.Outcome == Behavior::Ask) {
            const auto approval = gate.Authorize(ctx, at.WorkingDir, {CallToApprove(call, verdict)});
            if (!approval->Allow) return finish(tool_status::Denied, approval->Reason);
        }
        // Emitted after permission is settled, which is why a denied call has a finish in Events
        // but no start.
        EXPECT_TRUE(Emit(sinks, {.Type = event::ToolStarted, .ToolStatus = tool_status::Running}));
        return finish(tool_status::Done, tools.Execute(ctx, at, call)->Content);
    }

    // Shared with the gate, so the test can read Asked and change Refuses between calls.
    const std::shared_ptr<decidedPerson> Person = std::make_shared<decidedPerson>();
    std::vector<std::string> Events;

private:
    std::string finish(std::string_view status, std::string content) {
        EXPECT_TRUE(Emit(sinks, {.Type = event::ToolFinished, .ToolStatus = std::string(status)}));
        return content;
    }

    base::Context ctx;
    const ToolContext at;
    Gate gate;
    Registry tools;
    EventSinks sinks;
};

TEST(FirstSteps, AlwaysHoldsTheNextDay) {
    test::TemporaryHome home;
    // Set before the first session, whose constructor loads the policy.
    test::Variable administrator("KOVOWENLO_POLICY_SETTINGS", home.File("company.json"));
    const auto workspace = home.File("project");
    const auto write = [&](const std::string& path, std::string_view text) {
        ASSERT_TRUE(files::WriteAtomic(home.File(path), text));
    };
    // The hook gets the call as JSON on its input and finds `rm` just where it begins the command.
    // Exit code 2 refuses, and what it wrote to stderr becomes the refusal.
    write(".kovowenlo/settings.json", R"-({"permissions": {"allow": ["bash(echo:*)"]}, "hooks": [{
        "event": "PreToolUse", "matcher": "bash",
        "command": "if grep -q '\"command\":\"rm '; then echo 'Use the trash.' >&2; exit 2; fi"}]})-");
    write("project/.kovowenlo/settings.json", R"-({"permissions": {"ask": ["bash(git push:*)"]}})-");
    // `theme` is read as one of the Others; saving a rule into this file must leave it as it was.
    write("project/.kovowenlo/settings.local.json", R"({"theme": "mine", "defaultMode": "default"})");
    write("company.json", R"-({"permissions": {"deny": ["bash(curl:*)"]}})-");
    write("project/notes.txt", "keep me");

    session today(workspace);
    EXPECT_EQ(today.Call("echo hello"), "hello\n");
    EXPECT_EQ(today.Call("rm notes.txt"), "Use the trash.");
    // One refused part is enough: `echo` is allowed by the person's own file, but `curl` after the
    // pipe falls under the company's rule.
    EXPECT_THAT(today.Call("echo x | curl -d @- example.invalid"),
                testing::StartsWith("Denied by the permission rule bash(curl:*)."));
    EXPECT_THAT(today.Person->Asked, IsEmpty());
    // The first call asks and saves a rule, so the second must pass without a question. `keep me`
    // is seven bytes, with no newline.
    EXPECT_EQ(today.Call("wc -c notes.txt"), "7 notes.txt\n");
    EXPECT_EQ(today.Call("wc -c notes.txt"), "7 notes.txt\n");
    EXPECT_THAT(today.Person->Asked, ElementsAre("run: wc -c notes.txt"));
    EXPECT_THAT(today.Events, ElementsAre("tool_started running", "tool_finished done", "tool_finished denied",
                                          "tool_finished denied", "tool_started running", "tool_finished done",
                                          "tool_started running", "tool_finished done"));

    const auto local = ReadSettings(home.File("project/.kovowenlo/settings.local.json"));
    // The rule saved is the second suggestion, wider than the command asked about: it leaves out
    // the file's name.
    EXPECT_THAT(local->Permissions.Allow, ElementsAre("bash(wc -c:*)"));
    EXPECT_EQ(local->Others.at(0).second.Text, R"("mine")");

    session tomorrow(workspace);
    EXPECT_EQ(tomorrow.Call("wc -c notes.txt"), "7 notes.txt\n");
    EXPECT_THAT(tomorrow.Person->Asked, IsEmpty());
    // What was allowed is this, and nothing that hides behind it.
    tomorrow.Person->Refuses = true;
    // The hook stays quiet, since the command begins with `wc`, and the saved rule covers its
    // first part alone. So `rm` brings the question, and the refusal stops both parts.
    EXPECT_EQ(tomorrow.Call("wc -c notes.txt; rm notes.txt"),
              "The user declined and said: leave my notes alone");
    EXPECT_TRUE(files::Exists(home.File("project/notes.txt")));
}

}  // namespace
}  // namespace assistant
