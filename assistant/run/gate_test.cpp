#include "assistant/run/gate.h"

#include <gmock/gmock.h>

#include "assistant/settings/settings.h"
#include "base/files/files.h"
#include "testing/home.h"

namespace assistant {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class shellTool : public Tool, public Classifier, public ScopedTool, public ApprovalRequired {
public:
    std::string Name() const override { return "bash"; }
    std::string Description() const override { return "runs a command"; }
    sdk::ToolFunction Schema() const override { return {}; }
    base::Result<ToolResult> Execute(base::Context&, const ToolContext&, const Arguments&) override {
        return ToolResult{};
    }
    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        const std::string command(json::Text(arguments.if_contains("command")));
        const bool sandboxed = HasSandbox && arguments == Arguments{{"command", command}, {"sandbox", true}};
        return {.Risk = command.starts_with("ls") || sandboxed ? Risk::ReadOnly : Risk::Write,
                .Summary = "run: " + command,
                .Warning = command.starts_with("sudo") ? "Careful." : "",
                .Paths = command.contains('/') ? std::vector{command.substr(command.find('/'))}
                                               : std::vector<std::string>{},
                .Network = command.starts_with("curl"),
                .Scope = command};
    }
    std::string ApprovalScope(const Arguments& arguments) const override {
        return std::string(json::Text(arguments.if_contains("command")));
    }
    bool RequiresApproval(const Arguments&) const override { return true; }

    bool HasSandbox = true;
};

// A person who gives the prepared answers and remembers what was asked.
class person : public ApprovalPrompter {
public:
    base::Result<Approval> PromptApproval(base::Context&, const ApprovalRequest& request) override {
        for (const auto& call : request.Calls) Asked.push_back(call.Summary);
        return Answer;
    }
    base::Result<Approval> Answer = Approval{};
    std::vector<std::string> Asked;
};

// One session whose model calls the shell.
class GateTest : public testing::Test {
protected:
    Verdict resolve(std::string_view command) {
        return gate.Resolve(ctx, shellTool(), at, {{"command", command}});
    }
    std::string_view outcome(std::string_view command) { return String(resolve(command).Outcome); }
    // What the model learns: "runs", or why not.
    std::string call(std::string_view command) {
        const auto verdict = resolve(command);
        if (verdict.Outcome == Behavior::Allow) return "runs";
        if (verdict.Outcome == Behavior::Deny) return Refusal(verdict);
        sdk::ToolCall call{.ID = "c1", .Function = {.Name = "bash"}};
        call.Function.Arguments.Set("command", json::Value(command));
        const auto approval = gate.Authorize(ctx, at.WorkingDir, {CallToApprove(call, verdict)});
        if (!approval) return "error: " + approval.error().Text();
        return approval->Allow ? "runs" : approval->Reason;
    }

    test::TemporaryHome home;
    base::Context ctx;
    const std::shared_ptr<person> prompter = std::make_shared<person>();
    person& user = *prompter;
    ToolContext at{.WorkingDir = home.File("w")};
    Gate gate{.Policy = std::make_shared<Policy>(Mode::Default, at.WorkingDir), .Prompter = prompter};
};

TEST_F(GateTest, AsksOnceForEachKindOfAnswer) {
    user.Answer = Approval{.Decision = ApprovalDecision::Once};
    EXPECT_EQ(call("npm test"), "runs");
    EXPECT_EQ(call("npm test"), "runs");
    user.Answer = Approval{.Decision = ApprovalDecision::Session};
    EXPECT_EQ(call("npm test"), "runs");
    EXPECT_EQ(call("npm test"), "runs");
    EXPECT_EQ(user.Asked.size(), 3u);
    user.Answer = Approval{.Decision = ApprovalDecision::Reject, .Feedback = " use yarn "};
    EXPECT_EQ(call("npm test -w a"), "The user declined and said: use yarn");
    user.Answer = Approval{.AllowAll = true, .Decision = ApprovalDecision::Reject};
    EXPECT_EQ(call("make"),
              "The user declined this action. Ask what they would prefer instead of retrying it.");
    user.Answer =
        Approval{.Reason = "Nobody answered.", .Decision = ApprovalDecision::Reject, .Unanswered = true};
    EXPECT_EQ(call("make"), "Nobody answered.");
    user.Answer = Approval{};
    EXPECT_EQ(call("make"), "");
    user.Answer = Approval{.AllowAll = true};
    EXPECT_EQ(call("make"), "runs");
    EXPECT_EQ(outcome("make install"), "allow");
}

TEST_F(GateTest, RefusesWhatIsDeniedWhateverWasApproved) {
    gate.Policy->Grant({{RuleSource::UserSettings, Behavior::Deny, "bash", "rm:*"}});
    gate.Approvals->GrantAll();
    EXPECT_EQ(outcome("rm x"), "deny");
    EXPECT_EQ(outcome("make"), "allow");
    EXPECT_THAT(user.Asked, IsEmpty());
}

TEST_F(GateTest, SaysWhenARuleCannotBeSaved) {
    user.Answer = Approval{.Decision = ApprovalDecision::Always,
                           .Remember = {{RuleSource::PolicySettings, Behavior::Allow, "bash"}}};
    const auto approval =
        gate.Authorize(ctx, at.WorkingDir,
                       {{.ToolName = "bash", .ApprovalScope = "x", .Suggestions = {{.Tool = "bash"}}},
                        {.ToolName = "write", .ApprovalScope = "beside"}});
    EXPECT_TRUE(approval->Allow);
    EXPECT_EQ(approval->Reason,
              "Allowed, but the rule could not be saved for future sessions: policy settings are "
              "administrator-managed and cannot be changed from a session");
    EXPECT_EQ(call("npm test"), "runs");
    EXPECT_EQ(outcome("npm test"), "allow");  // for this one it holds
    EXPECT_EQ(outcome("make"), "ask");
    EXPECT_FALSE(gate.Approvals->Allows("beside"));
}

TEST_F(GateTest, NeedsSomebodyToAsk) {
    gate.Prompter = nullptr;
    EXPECT_EQ(call("make"), "Tool execution requires approval, but no approval prompter is available.");
    user.Answer = base::Error("the window closed");
    gate.Prompter = prompter;
    EXPECT_EQ(call("make"), "error: the window closed");
    gate.Policy = nullptr;
    EXPECT_EQ(outcome("ls"), "ask");
    gate.Approvals->GrantScopes({std::string("bash\0ls ", 8)});
    EXPECT_EQ(outcome("ls"), "allow");
}

TEST_F(GateTest, AModelMayClearOnlyTheRiskOfACommand) {
    std::vector<std::string> judged;
    gate.Classifier = [&](base::Context&, const std::string& command) -> std::optional<Risk> {
        judged.push_back(command);
        if (command == "unclear") return std::nullopt;
        return Risk::ReadOnly;
    };
    EXPECT_EQ(outcome("cat x | grep y"), "allow");
    EXPECT_EQ(resolve("cat x").Call.Risk, Risk::ReadOnly);
    EXPECT_EQ(outcome("unclear"), "ask");
    EXPECT_EQ(outcome("sudo cat x"), "ask");
    EXPECT_EQ(outcome("cd downloaded && git status"), "ask");
    EXPECT_EQ(outcome("curl localhost:3000"), "ask");  // of which the sandbox sees nothing
    // Some models give every argument; but once it has run in there, the model wants it outside.
    for (const auto* want : {"allow", "ask"}) {
        const Arguments outside{{"command", "cat z"}, {"sandbox", false}};
        EXPECT_EQ(String(gate.Resolve(ctx, shellTool(), at, outside).Outcome), want);
    }
    gate.Resolve(ctx, shellTool(), at, {{"path", "z"}});  // an edit, after which it checks anew
    EXPECT_EQ(gate.Resolve(ctx, shellTool(), at, {{"command", "cat z"}, {"sandbox", false}}).Outcome,
              Behavior::Allow);
    shellTool bare;
    bare.HasSandbox = false;
    EXPECT_EQ(gate.Resolve(ctx, bare, at, {{"command", "cat x"}}).Outcome, Behavior::Ask);
    gate.Policy->Grant({{RuleSource::UserSettings, Behavior::Ask, "bash", "hg:*"}});
    EXPECT_EQ(outcome("hg log"), "ask");
    gate.Hooks = std::make_shared<HookRunner>(HookRunner{
        {{.Event = "PreToolUse", .Command = R"(echo '{"hookSpecificOutput":{"permissionDecision":"ask"}}')"}}});
    EXPECT_EQ(outcome("cat x"), "ask");
    EXPECT_THAT(judged, ElementsAre("cat x | grep y", "cat x", "unclear", "cat z", "cat z"));
}

TEST_F(GateTest, AsksAboutWhatAClearedCommandReadsElsewhere) {
    gate.Classifier = [](base::Context&, const std::string&) { return Risk::ReadOnly; };
    EXPECT_EQ(outcome("od " + at.WorkingDir + "/a"), "allow");
    EXPECT_EQ(outcome("od /etc/passwd"), "ask");
    EXPECT_EQ(resolve("od /etc/passwd").Decision.Reason.Kind, "workspace");
    EXPECT_EQ(gate.ForSubAgent(false).Resolve(ctx, shellTool(), at, {{"command", "od a"}}).Outcome,
              Behavior::Ask);
}

TEST_F(GateTest, SavesOnlyARuleThatWasShown) {
    user.Answer = Approval{.Decision = ApprovalDecision::Always,
                           .Remember = {{RuleSource::UserSettings, Behavior::Allow, "bash", "npm run:*"},
                                        {RuleSource::LocalSettings, Behavior::Allow, "bash", "make:*"}}};
    EXPECT_EQ(call("npm run a"), "runs");
    gate = {.Policy = LoadPolicy(at.WorkingDir).Value};
    EXPECT_EQ(outcome("npm run b"), "allow");
    EXPECT_EQ(outcome("make"), "ask");
}

TEST_F(GateTest, AToolsNameLiftsNoSensitivePathAndNoAskRule) {
    // Without a scope of its own: "for this session" is for every call.
    class writeTool : public shellTool {
        std::string ApprovalScope(const Arguments&) const override { return "bash"; }
    };
    const auto write = [&](std::string_view command) {
        return String(gate.Resolve(ctx, writeTool(), at, {{"command", command}}).Outcome);
    };
    gate.Policy->Grant({{RuleSource::UserSettings, Behavior::Ask, "bash", "push:*"}});
    gate.Approvals->GrantScopes({"bash"});
    EXPECT_EQ(write("put notes"), "allow");
    EXPECT_EQ(write("put /home/u/.ssh/authorized_keys"), "ask");
    EXPECT_EQ(write("push a"), "ask");
    EXPECT_EQ(write("ls /var/log/a"), "ask");

    // It may be said of the place itself, and holds for that.
    for (const auto* asked : {"put /home/u/.ssh/authorized_keys", "push a", "ls /var/log/a"})
        gate.Approvals->GrantScopes({gate.Resolve(ctx, writeTool(), at, {{"command", asked}}).Scope});
    const std::pair<const char*, const char*> after[] = {{"put /home/u/.ssh/authorized_keys", "allow"},
                                                         {"put /home/u/.ssh/id_rsa", "ask"},
                                                         {"push a", "allow"},
                                                         {"push b", "ask"},
                                                         {"ls /var/log/b", "allow"},
                                                         {"ls /var/lib/b", "ask"}};
    for (const auto& [command, want] : after) EXPECT_EQ(write(command), want) << command;

    // The very call that was asked about may be allowed for the session, and so may everything.
    user.Answer = Approval{.Decision = ApprovalDecision::Session};
    EXPECT_EQ(call("push a"), "runs");
    EXPECT_EQ(outcome("push a"), "allow");
    gate.Approvals->GrantAll();
    EXPECT_EQ(write("push b"), "allow");
}

TEST_F(GateTest, HoldsAReadOnlyAgentToReading) {
    gate.ReadOnly = true;
    gate.Policy->SetMode(Mode::BypassPermissions);
    EXPECT_EQ(call("make"),
              "run: make was not run: this agent only reads. Report what remains to be done instead.");
    EXPECT_EQ(outcome("ls"), "allow");
    EXPECT_FALSE(gate.StillHolds(resolve("ls"), shellTool(), at, {{"command", "make"}}));
    gate.Policy = nullptr;
    EXPECT_EQ(outcome("make"), "deny");
}

TEST(ApprovalState, KeepsScopesApart) {
    ApprovalState state;
    state.GrantScopes({" a ", "", "b"});
    EXPECT_TRUE(state.Allows("a"));
    EXPECT_FALSE(state.Allows(" a "));
    EXPECT_FALSE(state.Allows(""));
    state.Set(false, {"c"});
    EXPECT_FALSE(state.Allows("a"));
    EXPECT_FALSE(state.Apply({.Allow = true}));
    EXPECT_TRUE(state.Apply({.AllowAll = true}));
    EXPECT_TRUE(state.Allows("anything"));
}

}  // namespace
}  // namespace assistant
