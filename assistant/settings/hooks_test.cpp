/*
 * Runs real shell commands through HookRunner to check how exit codes and output become one
 * decision, then checks how LoadHooks sorts hooks from settings and plugins, and how
 * ApplyHookDecision joins a hook's decision with the policy's. Small helpers build a hook, run a
 * list of them and flatten the decision to one string, so that a table row can hold a command and
 * its outcome. Several tests also watch processes that a hook leaves behind.
 */
#include "assistant/settings/hooks.h"

#include <gmock/gmock.h>
#include <signal.h>

#include <thread>

#include "base/files/files.h"
#include "base/text.h"
#include "testing/home.h"
#include "testing/server.h"

namespace assistant {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

Hook hook(std::string command, std::string matcher = "", std::string_view event = hook_event::PreToolUse) {
    return {.Event = std::string(event), .Matcher = std::move(matcher), .Command = std::move(command)};
}

HookDecision run(std::vector<Hook> hooks, HookInput input = {.ToolName = "bash"},
                 std::string_view event = hook_event::PreToolUse) {
    base::Context ctx;
    return HookRunner{.Hooks = std::move(hooks), .SessionID = "s1"}.Run(ctx, event, std::move(input));
}

// An undecided behaviour gives an empty text, which is why expectations such as " [plain words]"
// begin with a space.
std::string told(const HookDecision& said) {
    std::string out(String(said.Behavior));
    if (!said.Reason.empty()) out += " because " + said.Reason;
    if (!said.AdditionalContext.empty()) out += " [" + said.AdditionalContext + "]";
    return out + (said.Stop ? " stop" : "");
}

// Quoted for the shell and passed to %s, so JSON reaches standard output unchanged and without a
// newline.
std::string says(std::string_view text) { return "printf %s " + text::ShellQuote(text); }

TEST(HookRunner, UnderstandsEveryKindOfAnswer) {
    // Exit code 2 denies, with the trimmed standard error as the reason and standard output
    // ignored. The other failures here give no opinion, even when a valid block was printed before
    // "exit 1". After success, output that doesn't fit the expected JSON object, such as null or a
    // decision of 1, becomes plain context. Where both forms stand, the inner "ASK" and "b" win
    // over the outer approval and "a", but an outer additionalContext wins over the inner one.
    const std::pair<std::string, std::string_view> cases[] = {
        {"true", ""},
        {"exit 2", "deny because Blocked by a policy hook."},
        {"echo ' no rm ' >&2; echo ignored; exit 2", "deny because no rm"},
        {says(R"({"decision":"block"})") + "; exit 1", ""},
        {"kill -9 $$", ""},
        {"/does/not/exist", ""},
        {"echo ' plain words '", " [plain words]"},
        {says(R"(["a"])"), R"( [["a"]])"},
        {says("null"), " [null]"},
        {says(R"({"decision":1})"), R"( [{"decision":1}])"},
        {says(R"({"decision":" Block "})"), "deny because Blocked by a policy hook."},
        {says(R"({"decision":"approve","reason":" fine "})"), "allow because fine"},
        {says(R"({"decision":"approve","reason":"a","hookSpecificOutput":{"hookEventName":"PreToolUse",)"
              R"("permissionDecision":"ASK","permissionDecisionReason":"b","additionalContext":"c"}})"),
         "ask because b [c]"},
        {says(R"({"additionalContext":"over","hookSpecificOutput":{"additionalContext":"under"}})"), " [over]"},
        {says(R"({"continue":false,"reason":"enough"})"), " because enough stop"},
        {says(R"({"continue":true})"), ""},
    };
    for (const auto& [command, want] : cases) EXPECT_EQ(told(run({hook(command)})), want) << command;
}

TEST(HookRunner, TheStrictestOpinionCounts) {
    const auto allow = hook(says(R"({"decision":"approve","reason":"a","additionalContext":"one"})"));
    const auto ask1 =
        hook(says(R"({"hookSpecificOutput":{"permissionDecision":"ask","permissionDecisionReason":"b"}})"));
    const auto ask2 =
        hook(says(R"({"hookSpecificOutput":{"permissionDecision":"ask","permissionDecisionReason":"c"}})"));
    const auto deny = hook("echo d >&2; exit 2"), words = hook("echo two");
    // "two" shows that hooks after a refusal still run; contexts are joined by an empty line in
    // the order of the hooks.
    EXPECT_EQ(told(run({allow, deny, words})), "deny because d [one\n\ntwo]");
    EXPECT_EQ(run({allow, deny}).Command, deny.Command);
    // Ask beats allow, and of two equally strict hooks the first gives the reason: b, not c.
    EXPECT_EQ(told(run({ask1, ask2, allow})), "ask because b [one]");
    // Stopping is separate from allowing or denying: the behaviour stays undecided while Stop and
    // the reason are set.
    EXPECT_EQ(told(run({words, hook(says(R"({"continue":false,"reason":"enough"})"))})),
              " because enough [two] stop");
}

// Plain matchers compare case too. "tracker:*" covers tracker itself and names going on with two
// underscores, so "trackers" is left out.
TEST(HookRunner, RunsOnlyWhatMatches) {
    const struct {
        std::string_view Matcher, Tool;
        bool Runs;
    } cases[] = {
        {"", "bash", true},
        {"bash", "bash", true},
        {"Bash", "bash", false},
        {"Bash", "", false},
        {"*", "", true},
        {"browser_*", "browser_open", true},
        {"tracker:*", "tracker", true},
        {"tracker:*", "tracker__create_issue", true},
        {"tracker:*", "trackers", false},
    };
    // The command denies with a stock reason, so a reason that isn't empty proves that the hook
    // ran.
    for (const auto& c : cases)
        EXPECT_EQ(
            !run({hook("exit 2", std::string(c.Matcher))}, {.ToolName = std::string(c.Tool)}).Reason.empty(),
            c.Runs)
            << c.Matcher << " / " << c.Tool;
    EXPECT_EQ(told(run({hook("exit 2")}, {}, hook_event::Stop)), "");
}

TEST(HookRunner, TellsTheHookWhatHappens) {
    test::TemporaryHome home;
    base::Context ctx;
    const HookRunner runner{{hook("cat; pwd")}, home.Path(), "s1"};
    // cat repeats the hook's standard input and pwd adds its folder, so one text shows both. The
    // runner's session "s1" replaces the input's "x".
    const auto said = runner.Run(
        ctx, hook_event::PreToolUse,
        {.SessionID = "x", .ToolName = "bash", .ToolInput = {{"command", "rm"}}, .PermissionDecision = "ask"});
    EXPECT_EQ(said.AdditionalContext,
              R"({"hook_event_name":"PreToolUse","session_id":"s1","cwd":")" + home.Path() +
                  R"(","tool_name":"bash","tool_input":{"command":"rm"},"permission_decision":"ask"})" +
                  home.Path());
}

TEST(HookRunner, SurvivesHooksThatDontListenOrTalkTooMuch) {
    // 4 MiB is more than a pipe usually holds, and echo never reads it: writing must neither block
    // the run nor fail it.
    const HookInput large{.ToolName = "bash", .ToolResponse = std::string(4 << 20, 'x')};
    EXPECT_EQ(told(run({hook("echo ok")}, large)), " [ok]");
    // Of 4,000,000 bytes the first 1,048,576 are kept, and the hook still counts as successful.
    EXPECT_EQ(run({hook("head -c 4000000 /dev/zero | tr '\\0' y")}).AdditionalContext,
              std::string(1 << 20, 'y'));
    // Standard error must be drained as well, or the command would hang before it reaches echo.
    EXPECT_EQ(told(run({hook("head -c 4000000 /dev/zero >&2; echo ok")})), " [ok]");
    // What it leaves behind may keep the output open, but not the run.
    EXPECT_EQ(told(run({hook("sleep 1000 & echo $! > left; echo ok")})), " [ok]");
    ::kill(text::Parse<pid_t>(text::Trim(*files::Read("left"))).value(), SIGKILL);
    // run() names no folder, so the hook wrote into the test's own working folder, where no
    // temporary home cleans up.
    EXPECT_TRUE(files::Remove("left"));
}

TEST(HookRunner, EndsAHookWithAllItHasStarted) {
    test::TemporaryHome home;
    const auto file = home.File("grandchild");
    // The shell prints a refusal, then waits for its child, so it is still running when its time
    // is up.
    auto hangs = hook("sleep 1000 & echo $! > " + file + "; echo '{\"decision\":\"block\"}'; wait");
    hangs.TimeoutSeconds = 1;
    // An answer from a hook that ran out of time doesn't count, and the next hook still gets its
    // turn.
    EXPECT_EQ(told(run({hangs, hook("echo next")})), " [next]");
    const auto grandchild = text::Parse<pid_t>(text::Trim(*files::Read(file))).value();
    // Signal 0 only asks whether the process exists; it may vanish a little after the run, hence
    // the polling.
    EXPECT_TRUE(test::Eventually([&] { return ::kill(grandchild, 0) != 0; }));

    base::Context ctx;
    hangs.TimeoutSeconds = 0;
    // Left in place, the first run's file would make the thread cancel before the second hook has
    // started its child.
    ASSERT_TRUE(files::Remove(file));
    // Declared after ctx and file, so that its destructor joins the thread while both still exist.
    std::jthread person([&] {
        EXPECT_TRUE(test::Eventually([&] { return files::Exists(file); }));
        ctx.Cancel();
    });
    EXPECT_EQ(told(HookRunner{{hangs}}.Run(ctx, hook_event::PreToolUse, {})), "");
}

TEST(LoadHooks, KeepsProjectHooksUntilTheyAreApproved) {
    test::TemporaryHome home;
    test::Variable none("KOVOWENLO_POLICY_SETTINGS", home.File("policy.json"));
    const auto write = [&](const std::string& path, std::string_view text) {
        ASSERT_TRUE(files::WriteAtomic(home.File(path), text));
    };
    write(".kovowenlo/settings.json",
          R"({"hooks":[{"event":"Stop","command":"mine"},{"event":"Stop","command":" "}]})");
    write("w/.kovowenlo/settings.json",
          R"({"hooks":[{"event":"Stop","command":"theirs"},{"event":"Stop","command":"known"}]})");
    write(
        "w/.kovowenlo/settings.local.json",
        R"({"hooks":[{"event":"Stop","command":"theirs"},{"event":"stop","command":"x"},{"event":"Stop","command":1}]})");
    write("policy.json", "broken");
    write(".kovowenlo/plugins/a/hooks.json",
          R"([{"event":"Stop","command":"plugin"},{"event":"Go","command":"x"}])");
    // A project's plugin of the same name does not switch the person's own hooks off.
    write("w/.kovowenlo/plugins/a/hooks.json",
          R"([{"event":"Stop","command":"known"},{"event":"Stop","command":"new"}])");

    const auto commands = [](const std::vector<Hook>& hooks) {
        std::vector<std::string> out;
        for (const auto& hook : hooks) out.push_back(hook.Command);
        return out;
    };
    // Consent covers event and command together: "new" approved for SessionEnd doesn't approve
    // "new" for Stop.
    ASSERT_TRUE(RecordConsent(home.File("w"), {HookEntry({.Event = "Stop", .Command = "known"}),
                                               HookEntry({.Event = "SessionEnd", .Command = "new"})}));
    const auto loaded = LoadHooks(home.File("w"));
    // "known" comes once from the project's settings and once from its plugin; one consent covers
    // both, and duplicates aren't merged.
    EXPECT_THAT(commands(loaded.Hooks), ElementsAre("mine", "known", "plugin", "known"));
    EXPECT_THAT(commands(loaded.NeedApproval), ElementsAre("theirs", "theirs", "new"));
    std::vector<std::string> errors;
    for (const auto& error : loaded.Errors) errors.push_back(error.Text());
    EXPECT_THAT(errors,
                ElementsAre("a userSettings hook for Stop has no command",
                            "unknown hook event \"stop\" in localSettings settings",
                            HasSubstr(R"(the hook {"event":"Stop","command":1}: a text expected)"),
                            HasSubstr("is not valid JSON"), "plugin a has a hook for unknown event \"Go\""));
}

// A hook may tighten the policy or turn its ask into allow, but the policy's deny stands whatever
// the hook says.
TEST(ApplyHookDecision, NeverLiftsARefusal) {
    const struct {
        Behavior Hooks, Policy, Want;
        std::string_view Message;
        bool Changed;
    } cases[] = {
        {Behavior::Deny, Behavior::Allow, Behavior::Deny, "why", true},
        {Behavior::Deny, Behavior::Ask, Behavior::Deny, "why", true},
        {Behavior::Deny, Behavior::Deny, Behavior::Deny, "why", false},
        {Behavior::Allow, Behavior::Ask, Behavior::Allow, "", true},
        {Behavior::Allow, Behavior::Deny, Behavior::Deny, "policy", false},
        {Behavior::Ask, Behavior::Allow, Behavior::Ask, "why", true},
        {Behavior::Ask, Behavior::Ask, Behavior::Ask, "policy", false},
        {Behavior::Ask, Behavior::Deny, Behavior::Deny, "policy", false},
        {Behavior::None, Behavior::Ask, Behavior::Ask, "policy", false},
    };
    for (const auto& c : cases) {
        Decision decision{c.Policy, "policy", {.Kind = "risk"}};
        // The result tells of a changed behaviour only: deny over deny gives false, though the
        // message becomes the hook's "why".
        const bool changed =
            ApplyHookDecision({.Behavior = c.Hooks, .Reason = "why", .Command = "h"}, decision);
        const auto name = std::string(String(c.Hooks)) + " over " + std::string(String(c.Policy));
        EXPECT_EQ(decision.Behavior, c.Want) << name;
        EXPECT_EQ(decision.Message, c.Message) << name;
        EXPECT_EQ(changed, c.Changed) << name;
        // The kind follows the message: "risk" survives exactly where the policy's own message
        // does.
        EXPECT_EQ(decision.Reason.Kind, c.Message == "policy" ? "risk" : "hook") << name;
    }
}

}  // namespace
}  // namespace assistant
