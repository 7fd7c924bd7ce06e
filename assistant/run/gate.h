// The gate before every tool call: it may run, is refused, or waits for the person.
#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "assistant/permissions/approvals.h"
#include "assistant/permissions/policy.h"
#include "assistant/settings/hooks.h"

namespace assistant {

// A model's judgement of a shell command; none when it can't tell.
using ShellClassifier = std::function<std::optional<Risk>(base::Context& ctx, const std::string& command)>;

// What the gate says of one call.
struct Verdict {
    Behavior Outcome = Behavior::Deny;
    Classification Call;
    assistant::Decision Decision;  // of the policy and the hooks; empty without a policy
    std::string Scope;             // what "for this session" would cover
    assistant::Decision OfPolicy;  // before the hooks had their say
    bool ProvedReadOnly = false;   // by the classifier: it has to run InSandbox
};

// The gate of one session. Used on the run's own thread, one answer of the model at a time.
struct Gate {
    // Never null; sub-agents share their parent's.
    std::shared_ptr<ApprovalState> Approvals = std::make_shared<ApprovalState>();

    // Each may be missing. Without a policy, tools that require approval ask and the others run.
    std::shared_ptr<assistant::Policy> Policy;
    std::shared_ptr<const HookRunner> Hooks;
    std::shared_ptr<ApprovalPrompter> Prompter;  // shared: background agents outlive their connection
    ShellClassifier Classifier;
    bool ReadOnly = false;  // an agent that only reads: whatever does more is refused

    mutable std::set<std::string> Sandboxed{};  // its own: commands that ran there by the classifier's word

    // For an agent that this one starts: the same rules, grants and prompter, but no classifier. One that only
    // reads starts no other kind.
    Gate ForSubAgent(bool readOnly) const;

    Verdict Resolve(base::Context& ctx, const Tool& tool, const ToolContext& at,
                    const Arguments& arguments) const;
    // For a call that may run, but in another place or among changed files: false when the policy refuses it
    // now, or has a question that it didn't have before. No hook, model or person is asked again.
    bool StillHolds(const Verdict& verdict, const Tool& tool, const ToolContext& at,
                    const Arguments& arguments) const;

    // For a call that waits for the person: whether a rule that was added since allows it.
    bool AllowsByNow(const Verdict& verdict, const Tool& tool) const;

    // Asks for all the calls at once and does what the answer says: it grants scopes and writes rules.
    // When it allows the calls and has a Reason (a rule could not be saved), their tool message tells that too.
    base::Result<Approval> Authorize(base::Context& ctx, const std::string& workingDir,
                                     const std::vector<ApprovalToolCall>& calls,
                                     std::function<bool()> settled = {});

private:
    void applyDecision(Approval& approval, const std::string& workingDir,
                       const std::vector<ApprovalToolCall>& calls) const;
    // As it is judged in the sandbox; none when it isn't proved.
    std::optional<Classification> provedReadOnly(base::Context& ctx, const Tool& tool, const ToolContext& at,
                                                 const Verdict& verdict, const Arguments& arguments) const;
};

// The same shell command, but the system keeps it to reading.
Arguments InSandbox(Arguments arguments);

// What the person is shown of a call that the gate wants asked.
ApprovalToolCall CallToApprove(const sdk::ToolCall& call, const Verdict& verdict);
// What the model is told of one that it refuses.
std::string Refusal(const Verdict& verdict);

}  // namespace assistant
