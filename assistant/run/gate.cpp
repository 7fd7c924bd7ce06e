/*
 * Decides whether a tool call runs, is refused or is put to the person. Resolve classifies the
 * call and takes it through policy, hooks, a proof that it only reads, and the session's grants,
 * in that order. A caller brings a Verdict that says Ask through CallToApprove to Authorize, whose
 * answer applyDecision turns into grants or saved rules. StillHolds and AllowsByNow judge a
 * verdict again after time has passed. The policy and Approvals are shared by these steps and may
 * change between them.
 */
#include "assistant/run/gate.h"

#include <re2/re2.h>

#include <algorithm>

#include "assistant/prechecked.h"
#include "assistant/settings/settings.h"
#include "base/files/files.h"
#include "base/log.h"
#include "base/text.h"

namespace assistant {
namespace {

constexpr auto sandboxArgument = "sandbox";  // of the shell tools

std::vector<std::string> scopesOf(const std::vector<ApprovalToolCall>& calls) {
    std::vector<std::string> out;
    for (const auto& call : calls)
        if (!call.ApprovalScope.empty()) out.push_back(call.ApprovalScope);
    return out;
}

// What "for this session" covers. By a tool's name alone it is said of an ordinary call. Where a place or one
// of the person's rules is the question, the answer is for that place: each file that is sensitive, each folder
// outside.
std::string scopeOf(const Tool& tool, const Arguments& arguments, const Classification& call,
                    const Decision& decision) {
    // The parts are joined by a zero byte, which no file path can hold. A scope that already
    // contains one is narrower than the tool's name.
    auto scope = ApprovalKey(tool, arguments);
    const auto& why = decision.Reason;
    if (IsShellTool(tool.Name()) && scope.contains('\0')) {
        // `npm test 2>&1 | tail` is `npm test` again.
        const auto commands = why.Kind == "risk"
                                  ? RuleSubject(tool.Name(), call.Scope).Without(call.OnlyRead).Commands()
                                  : std::vector<std::string>();
        // For the example above this is `bash`, a zero byte and `npm test`. Where the reason isn't
        // risk, or no command is left without the reading ones, the whole command text stands
        // instead.
        return tool.Name() + '\0' + (commands.empty() ? call.Scope : text::Join(commands, "; "));
    }
    if (scope.empty() || scope.contains('\0')) return scope;
    // What raised the question is part of the scope, so a yes to one rule doesn't answer another
    // for the same file.
    if (why.Kind == "safety_check" || why.Kind == "rule") scope += '\0' + call.Scope + '\0' + why.Detail;
    // Asked about /tmp/a/x, the scope names /tmp/a, so /tmp/a/y is covered and /tmp/b/x is not.
    if (why.Kind == "workspace")
        for (const auto* paths : {&call.Paths, &call.Sources})
            for (const auto& path : *paths) scope += '\0' + std::string(files::Folder(path));
    return scope;
}

bool sameQuestion(const Decision& one, const Decision& other) {
    return one.Behavior == other.Behavior && one.Reason.Kind == other.Reason.Kind &&
           one.Reason.Detail == other.Reason.Detail && one.Reason.Rule == other.Reason.Rule;
}

// Into which file it goes is the person's choice.
std::vector<ApprovalToolCall> thoseOffering(const Rule& rule, std::vector<ApprovalToolCall> calls) {
    // A call stays if this rule was among those suggested for it. When none is left, applyDecision
    // takes the rule as not offered and doesn't save it.
    std::erase_if(calls, [&](const ApprovalToolCall& call) {
        return std::ranges::none_of(call.Suggestions, [&](const Rule& shown) {
            return shown.Behavior == rule.Behavior && shown.String() == rule.String();
        });
    });
    return calls;
}

}  // namespace

// Policy and Approvals are pointers and stay shared, so what is granted in one gate holds in the
// other. Read-only is passed down and can't be lifted by the argument. Without a Classifier,
// provedReadOnly gives up at once.
Gate Gate::ForSubAgent(bool readOnly) const {
    auto child = *this;
    child.Classifier = nullptr;
    child.ReadOnly = ReadOnly || readOnly;
    return child;
}

Verdict Gate::Resolve(base::Context& ctx, const Tool& tool, const ToolContext& at,
                      const Arguments& arguments) const {
    if (Policy) Policy->Refresh();
    Verdict out{.Call = Classify(tool, at, arguments)};
    out.Scope = scopeOf(tool, arguments, out.Call, {});
    // After an edit the same check is a new question.
    if (out.Call.Risk != Risk::ReadOnly && !arguments.contains("command")) Sandboxed.clear();
    // Stands before policy, hooks and grants, so none of them is consulted about a write by an
    // agent that only reads.
    if (ReadOnly && out.Call.Risk != Risk::ReadOnly) {
        out.Decision = {
            Behavior::Deny,
            out.Call.Summary + " was not run: this agent only reads. Report what remains to be done instead.",
            {.Kind = "mode", .Detail = "read-only agent"}};
        return out;
    }
    if (!Policy) {
        out.Outcome = ToolRequiresApproval(tool, arguments) && !Approvals->Allows(out.Scope) ? Behavior::Ask
                                                                                             : Behavior::Allow;
        return out;
    }

    // OfPolicy keeps what the rules alone said. A hook may change Decision below, and StillHolds
    // and AllowsByNow need the two apart.
    out.Decision = out.OfPolicy = Policy->Check(tool.Name(), out.Call);
    bool askedByHook = false;
    if (Hooks) {
        const auto before = out.Decision.Behavior;
        const auto said = Hooks->Run(ctx, hook_event::PreToolUse,
                                     {.CWD = at.WorkingDir,
                                      .ToolName = tool.Name(),
                                      .ToolInput = arguments,
                                      .PermissionDecision = std::string(String(before))});
        // Noted even where the policy asks as well: when a hook wants the person asked, the
        // model's proof must not take the question away.
        askedByHook = said.Behavior == Behavior::Ask;
        if (ApplyHookDecision(said, out.Decision))
            base::log::Debug("hook changed a permission decision", {{"tool", tool.Name()},
                                                                    {"from", String(before)},
                                                                    {"to", String(out.Decision.Behavior)},
                                                                    {"hook", said.Command}});
    }
    out.Outcome = out.Decision.Behavior;
    // Allow and Deny end here, so an earlier yes for the session can't lift a Deny.
    if (out.Outcome != Behavior::Ask) return out;
    if (auto call = askedByHook ? std::nullopt : provedReadOnly(ctx, tool, at, out, arguments)) {
        out.ProvedReadOnly = true;
        out.Call = *std::move(call);
        out.Decision = out.OfPolicy =
            Policy->Check(tool.Name(), out.Call);  // what it reads may still be asked about
        out.Outcome = out.Decision.Behavior;
    }
    out.Scope = scopeOf(tool, arguments, out.Call, out.Decision);
    if (out.Outcome == Behavior::Ask && Approvals->Allows(out.Scope)) out.Outcome = Behavior::Allow;
    return out;
}

// For a verdict that has waited: the call is classified and checked anew, but hooks and model
// aren't run again. Allow holds, Deny doesn't. An Ask holds if it is the same question as before
// or is granted for the session. If a path first asked about as outside the workspace now counts
// as sensitive, the reason differs and the old answer no longer serves.
bool Gate::StillHolds(const Verdict& verdict, const Tool& tool, const ToolContext& at,
                      const Arguments& arguments) const {
    if (Policy) Policy->Refresh();
    Verdict now{.Call = Classify(tool, at, arguments)};
    if (ReadOnly && now.Call.Risk != Risk::ReadOnly) return false;
    if (!Policy) return true;
    now.Decision = Policy->Check(tool.Name(), now.Call);
    if (now.Decision.Behavior != Behavior::Ask) return now.Decision.Behavior == Behavior::Allow;
    return sameQuestion(now.Decision, verdict.OfPolicy) ||
           Approvals->Allows(scopeOf(tool, arguments, now.Call, now.Decision));
}

// Only what is asked because of the command's risk: a person's rule, a hook or a sensitive path has other
// reasons. The model judges the words, but `eslint .` and `import json` run what lies in the folder. So its
// word counts only where the system then keeps the command to reading.
std::optional<Classification> Gate::provedReadOnly(base::Context& ctx, const Tool& tool, const ToolContext& at,
                                                   const Verdict& verdict, const Arguments& arguments) const {
    const auto name = tool.Name();
    const auto* command = arguments.if_contains("command");
    if (!Classifier || (name != "bash" && name != "powershell") || !command || !command->is_string())
        return std::nullopt;
    // The sandbox has no network: there it would answer that nothing runs.
    if (verdict.Call.Risk != Risk::Write || !verdict.Call.Warning.empty() || verdict.Call.Network ||
        verdict.Decision.Reason.Kind != "risk")
        return std::nullopt;
    const std::string text(json::Text(command));
    // Whether git only reads is up to the repository's settings, which the model doesn't see.
    if (RE2::PartialMatch(text, R"((?i)\bgit\b)")) return std::nullopt;
    // Some models always say "sandbox": false. But once it has run in there, it is to run outside.
    if (arguments.contains(sandboxArgument) && Sandboxed.contains(text)) return std::nullopt;
    const auto sandboxed = InSandbox(arguments);
    // Classified as if the call had asked for the sandbox. If the tool doesn't call that
    // read-only, `||` stops there and the model isn't asked.
    auto call = Classify(tool, at, sandboxed);
    if (call.Risk != Risk::ReadOnly || Classifier(ctx, text) != Risk::ReadOnly) return std::nullopt;
    const auto* checked = dynamic_cast<const Prechecked*>(&tool);
    if (checked && !checked->Precheck(at, sandboxed)) return std::nullopt;
    // Noted once all checks have passed. If the same text comes again with a sandbox argument of
    // its own, the test above leaves it an Ask; a writing call without a command empties the set.
    Sandboxed.insert(text);
    base::log::Debug("classifier model proved a command read-only", {{"command", text}});
    return call;
}

// Unlike StillHolds, this takes the call as classified before and says yes just where a rule now
// allows it; session grants don't count.
bool Gate::AllowsByNow(const Verdict& verdict, const Tool& tool) const {
    // What a hook asks is no rule's to answer.
    if (!Policy || verdict.Decision.Reason.Kind != verdict.OfPolicy.Reason.Kind) return false;
    Policy->Refresh();
    return Policy->Check(tool.Name(), verdict.Call).Behavior == Behavior::Allow;
}

base::Result<Approval> Gate::Authorize(base::Context& ctx, const std::string& workingDir,
                                       const std::vector<ApprovalToolCall>& calls,
                                       std::function<bool()> settled) {
    if (calls.empty() || Approvals->AllGranted()) return Approval{.Allow = true};
    if (!Prompter)
        return Approval{.Reason = "Tool execution requires approval, but no approval prompter is available."};
    auto approval = TRY(Prompter->PromptApproval(ctx, {workingDir, calls, std::move(settled)}));
    // The order matters: applyDecision fills in AllowScopes for Session or for a rule that
    // couldn't be saved, and clears them on Reject, before Apply takes them up.
    applyDecision(approval, workingDir, calls);
    if (Approvals->Apply(approval)) approval.Allow = true;
    return approval;
}

void Gate::applyDecision(Approval& approval, const std::string& workingDir,
                         const std::vector<ApprovalToolCall>& calls) const {
    auto allowTheseScopes = [&] {
        if (approval.AllowScopes.empty() && !approval.AllowAll) approval.AllowScopes = scopesOf(calls);
    };
    switch (approval.Decision) {
    case ApprovalDecision::None:
        return;
    case ApprovalDecision::Once:
        approval.Allow = true;
        return;
    case ApprovalDecision::Session:
        approval.Allow = true;
        allowTheseScopes();
        return;
    case ApprovalDecision::Always:
        approval.Allow = true;
        for (const auto& rule : approval.Remember) {
            // Not into a worktree, where the next run wouldn't look.
            const auto settings = Policy ? Policy->SettingsFolder() : "";
            const auto& folder = settings.empty() ? workingDir : settings;
            const auto meant = thoseOffering(rule, calls);
            const auto saved = meant.empty() ? base::Error(rule.String() + " was not offered")
                                             : PersistRule(Policy.get(), folder, rule);
            if (saved) continue;
            approval.Reason =
                "Allowed, but the rule could not be saved for future sessions: " + saved.error().Text();
            // Where saving failed, the calls that offered the rule are granted for this session
            // instead. For a rule that wasn't offered `meant` is empty, and it adds no scope.
            std::ranges::move(scopesOf(meant), std::back_inserter(approval.AllowScopes));
        }
        if (approval.Remember.empty()) allowTheseScopes();
        return;
    case ApprovalDecision::Reject:
        // Whatever the prompter had filled in is wiped, so Apply finds no scope to grant.
        approval.Allow = approval.AllowAll = false;
        approval.AllowScopes.clear();
        if (auto feedback = text::Trim(approval.Feedback); !feedback.empty())
            approval.Reason = "The user declined and said: " + std::string(feedback);
        else if (approval.Reason.empty())
            approval.Reason =
                "The user declined this action. Ask what they would prefer instead of retrying it.";
        return;
    }
}

Arguments InSandbox(Arguments arguments) {
    arguments[sandboxArgument] = true;
    return arguments;
}

// applyDecision later uses ApprovalScope and Suggestions from here to tell what may be granted and
// saved, so they must match what the person was shown. Shown replaces the model's arguments when
// the classification has any.
ApprovalToolCall CallToApprove(const sdk::ToolCall& call, const Verdict& verdict) {
    return {
        .ToolCallID = call.ID,
        .ToolName = call.Function.Name,
        .Args = verdict.Call.Shown.empty() ? ArgumentsOf(call) : verdict.Call.Shown,
        .ApprovalScope = verdict.Scope,
        .Risk = verdict.Call.Risk,
        .Summary = verdict.Call.Summary,
        .Warning = verdict.Call.Warning,
        .Paths = verdict.Call.Paths,
        .Network = verdict.Call.Network,
        .Message = verdict.Decision.Message,
        .Suggestions = verdict.Decision.Suggestions,
    };
}

std::string Refusal(const Verdict& verdict) {
    const auto& message = verdict.Decision.Message;
    return message.empty() ? "This action is not permitted by the current permission settings." : message;
}

}  // namespace assistant
