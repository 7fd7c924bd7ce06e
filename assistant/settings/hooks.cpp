/*
 * Loads hooks from the settings files and plugins, runs those that match an event, and merges
 * their answers into one decision. LoadHooks sorts hooks into those that may run and those that
 * wait for consent. HookRunner::Run writes the input once, starts a shell for each matching hook
 * in turn, and keeps the strictest opinion. ApplyHookDecision then lets that opinion change what
 * the policy decided. A hook that breaks is logged and has no say.
 */
#include "assistant/settings/hooks.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/settings/plugins.h"
#include "base/log.h"
#include "base/process/process.h"
#include "base/text.h"

namespace assistant {
namespace {

constexpr std::string_view blocked = "Blocked by a policy hook.";
constexpr std::size_t maxAnswer = 1 << 20;
constexpr std::int64_t defaultSeconds = 30, maxSeconds = 7 * 24 * 3600;

struct specificAnswer {
    std::string PermissionDecision, PermissionDecisionReason, AdditionalContext;
};
constexpr auto JsonFields(const specificAnswer&) {
    return json::Fields{
        json::Field("permissionDecision", &specificAnswer::PermissionDecision),
        json::Field("permissionDecisionReason", &specificAnswer::PermissionDecisionReason),
        json::Field("additionalContext", &specificAnswer::AdditionalContext),
    };
}

// An answer may speak at the top level, with "approve" or "block", or in hookSpecificOutput, with
// "allow", "deny" or "ask". Continue is optional so that leaving it out differs from saying false.
struct answer {
    std::string Decision, Reason, AdditionalContext;
    std::optional<bool> Continue;
    specificAnswer Specific;
};
constexpr auto JsonFields(const answer&) {
    return json::Fields{
        json::Field("decision", &answer::Decision),
        json::Field("reason", &answer::Reason),
        json::Field("additionalContext", &answer::AdditionalContext),
        json::Field("continue", &answer::Continue),
        json::Field("hookSpecificOutput", &answer::Specific),
    };
}

bool runsFor(const Hook& hook, std::string_view tool) {
    const auto matcher = text::Trim(hook.Matcher);
    if (matcher.ends_with(":*")) {
        // The tools of a server bear its name: "tracker__create_issue".
        const auto server = std::string(text::Trim(matcher.substr(0, matcher.size() - 2)));
        // The "__" belongs to the comparison: "tracker:*" takes "tracker__create_issue" but not
        // "trackers__list". Other tools still go through MatchesContent below.
        if (tool.starts_with(server + "__")) return true;
    }
    return MatchesContent(matcher, tool);
}

// Case and outer blanks don't matter. An unknown word is no opinion, not a refusal.
Behavior behaviorOf(std::string_view word, std::string_view allow, std::string_view deny) {
    const auto lower = text::Lower(text::Trim(word));
    if (lower == allow) return Behavior::Allow;
    if (lower == deny) return Behavior::Deny;
    return Behavior::None;
}

// A text that says something, over what is there.
void replace(std::string& old, std::string_view text) {
    if (auto trimmed = text::Trim(text); !trimmed.empty()) old = trimmed;
}

HookDecision readAnswer(std::string_view output) {
    HookDecision out;
    output = text::Trim(output);
    auto read = json::Read<answer>(output);
    // Output that isn't a readable JSON object becomes text for the model as a whole, also when it
    // starts with "{" but is broken.
    if (!output.starts_with('{') || !read) {
        out.AdditionalContext = output;
        return out;
    }
    const auto& specific = read->Specific;
    out.Behavior = behaviorOf(read->Decision, "approve", "block");
    out.Reason = text::Trim(read->Reason);
    auto permission = behaviorOf(specific.PermissionDecision, "allow", "deny");
    if (text::EqualFold(text::Trim(specific.PermissionDecision), "ask")) permission = Behavior::Ask;
    // The specific decision wins when it says something: "approve" at the top with "deny" inside
    // gives Deny. An empty or unknown one leaves the top-level decision in place.
    if (permission != Behavior::None) out.Behavior = permission;
    replace(out.Reason, specific.PermissionDecisionReason);
    replace(out.AdditionalContext, specific.AdditionalContext);
    // Comes last, so for the context the top-level text wins, the other way round than for the
    // reason.
    replace(out.AdditionalContext, read->AdditionalContext);
    // Only an explicit "continue": false stops the run.
    out.Stop = !read->Continue.value_or(true);
    if (out.Behavior == Behavior::Deny && out.Reason.empty()) out.Reason = blocked;
    return out;
}

HookDecision run(base::Context& ctx, const Hook& hook, const std::string& folder, const std::string& input) {
    // Zero or less means the default: 0 gives 30 seconds, while 1000000 is cut to 604800, seven
    // days.
    const auto seconds = hook.TimeoutSeconds > 0 ? std::min(hook.TimeoutSeconds, maxSeconds) : defaultSeconds;
    base::Context limited(ctx, std::chrono::seconds(seconds));
    const auto done = base::Run(limited, {.Arguments = {"/bin/sh", "-c", hook.Command},
                                          .Folder = folder,
                                          .Input = input,
                                          .OutputLimit = maxAnswer,
                                          .Grace = std::chrono::seconds(1)});
    // Gives an empty decision, so a broken hook neither allows nor forbids and the hooks after it
    // still run.
    auto failed = [&](const std::string& why) {
        base::log::Warn("hook failed", {{"event", hook.Event}, {"command", hook.Command}, {"error", why}});
        return HookDecision{};
    };
    if (!done) return failed(done.error().Text());

    const std::string errors(text::Trim(done->Errors));
    if (!errors.empty())
        base::log::Debug(
            "hook stderr",
            {{"event", hook.Event},
             {"command", hook.Command},
             {"stderr", errors.size() > 500 ? std::string(text::CutBytes(errors, 499)) + "…" : errors}});
    // Comes before the status checks, so that a killed hook counts as failed whatever its status
    // holds.
    if (done->Signal != 0) return failed(fmt::format("ended by signal {}", done->Signal));
    // Here the reason comes from standard error, and whatever the hook wrote to standard output is
    // ignored.
    if (done->Status == 2)
        return {.Behavior = Behavior::Deny,
                .Reason = errors.empty() ? std::string(blocked) : errors,
                .Command = hook.Command};
    // Any other failure voids the answer too: a JSON "deny" printed before exit status 1 has no
    // effect.
    if (done->Status != 0) return failed(fmt::format("exit status {}", done->Status));
    if (text::Trim(done->Output).empty()) return {};
    auto out = readAnswer(done->Output);
    out.Command = hook.Command;
    return out;
}

}  // namespace

bool IsHookEvent(std::string_view text) {
    using namespace hook_event;
    static constexpr std::string_view all[] = {PreToolUse,   PostToolUse, UserPromptSubmit, SessionStart,
                                               SessionEnd,   PreCompact,  PostCompact,      Stop,
                                               SubagentStop, Notification};
    return std::ranges::find(all, text) != std::end(all);
}

// Uses the same test as Run, so true means that Run with this event and tool would start at least
// one hook.
bool HookRunner::Has(std::string_view event, std::string_view tool) const {
    return std::ranges::any_of(Hooks,
                               [&](const Hook& hook) { return hook.Event == event && runsFor(hook, tool); });
}

HookDecision HookRunner::Run(base::Context& ctx, std::string_view event, HookInput input) const {
    HookDecision out;
    std::vector<const Hook*> matching;
    for (const auto& hook : Hooks)
        if (hook.Event == event && runsFor(hook, input.ToolName)) matching.push_back(&hook);
    if (matching.empty()) return out;

    input.HookEventName = event;
    input.SessionID = SessionID;
    if (input.CWD.empty()) input.CWD = WorkingDir;
    // Written once for all: every hook gets the same input and learns nothing of what the earlier
    // ones said.
    const auto text = json::Write(input);
    for (const auto* hook : matching) {
        auto said = run(ctx, *hook, WorkingDir, text);
        // A reason without an opinion would never pass the comparison below, since None isn't
        // above None. This lets it in until some hook has given a reason or an opinion.
        const bool firstToSay =
            said.Behavior == out.Behavior && out.Behavior == Behavior::None && out.Reason.empty();
        // Relies on Behavior's values rising with strictness. Allow followed by Deny gives Deny
        // with the second hook's reason and command; of two equal opinions the first keeps its
        // place. A refusal doesn't end the loop, so later hooks still run and add their context.
        if (said.Behavior > out.Behavior || firstToSay) {
            out.Behavior = said.Behavior;
            out.Reason = std::move(said.Reason);
            out.Command = std::move(said.Command);
        }
        if (!said.AdditionalContext.empty())
            out.AdditionalContext += (out.AdditionalContext.empty() ? "" : "\n\n") + said.AdditionalContext;
        out.Stop = out.Stop || said.Stop;
    }
    return out;
}

LoadedHooks LoadHooks(const std::string& workspace) { return LoadHooks(workspace, LoadConsent(workspace)); }

LoadedHooks LoadHooks(const std::string& workspace, const Consent& consent) {
    LoadedHooks out;
    // Every hook that can run passes through here. One without trust or consent is kept apart for
    // the person to see, not dropped.
    auto add = [&](Hook hook) {
        const bool runs = hook.Trusted() || consent.Covers(HookEntry(hook));
        (runs ? out.Hooks : out.NeedApproval).push_back(std::move(hook));
    };
    for (const auto& [scope, path] : SettingsFilesFor(workspace).Value) {
        auto settings = ReadSettings(path);
        // A file that can't be read costs only its own hooks; the other files and the plugins
        // still count.
        if (!settings) {
            out.Errors.push_back(settings.error());
            continue;
        }
        for (auto& entry : settings->Hooks) {
            if (!entry.Value) {
                out.Errors.push_back(UnreadableHook(path, entry));
                continue;
            }
            auto& hook = *entry.Value;
            // Has to be set before add, which judges the hook and moves it away.
            hook.Source = scope;
            // A hook without a command or with an unknown event is reported and goes into neither
            // list, so nobody is asked to agree to it.
            if (text::Trim(hook.Command).empty())
                out.Errors.push_back(
                    base::Error(fmt::format("a {} hook for {} has no command", String(scope), hook.Event)));
            else if (!IsHookEvent(hook.Event))
                out.Errors.push_back(base::Error(fmt::format("unknown hook event {} in {} settings",
                                                             text::Quote(hook.Event), String(scope))));
            else
                add(std::move(hook));
        }
    }
    auto plugins = PluginHooks(workspace);
    std::ranges::move(plugins.Errors, std::back_inserter(out.Errors));
    // Plugin hooks are added last and therefore run after those from the settings files.
    for (auto& hook : plugins.Value) add(std::move(hook));
    return out;
}

bool ApplyHookDecision(const HookDecision& hooks, Decision& decision) {
    const auto before = decision.Behavior;
    const std::string reason(text::Trim(hooks.Reason));
    const Decision::Why why{.Kind = "hook", .Detail = hooks.Command};
    // Deny always applies, Allow only turns Ask into Allow, and Ask only turns Allow into Ask.
    // Allow on a refusal therefore matches no branch and the refusal stands. The Ask branch keeps
    // the suggestions, and the old message when the hook gave no reason.
    if (hooks.Behavior == Behavior::Deny)
        decision = {Behavior::Deny, reason.empty() ? std::string(blocked) : reason, why};
    else if (hooks.Behavior == Behavior::Allow && before == Behavior::Ask)
        decision = {Behavior::Allow, "", why};
    else if (hooks.Behavior == Behavior::Ask && before == Behavior::Allow)
        decision = {Behavior::Ask, reason.empty() ? decision.Message : reason, why, decision.Suggestions};
    // Compares the behavior alone: a hook's Deny on top of a refusal replaces the message and
    // still gives false.
    return decision.Behavior != before;
}

}  // namespace assistant
