// How the person is asked to allow tool calls, how they answer, and what of it holds for the rest of the
// session.
#pragma once
#include <functional>
#include <set>
#include <shared_mutex>
#include <string>
#include <vector>

#include "assistant/permissions/rule.h"
#include "assistant/tool.h"

namespace assistant {

struct ApprovalToolCall {
    std::string ToolCallID;
    std::string ToolName;
    Arguments Args;
    std::string ApprovalScope;  // what an approval for the session would cover
    assistant::Risk Risk = Risk::ReadOnly;
    std::string Summary;
    std::string Warning;
    std::vector<std::string> Paths;
    bool Network = false;
    std::string Message;            // why it is asked
    std::vector<Rule> Suggestions;  // what may be remembered, the narrowest first
};

// All calls of one answer of the model that need approval.
struct ApprovalRequest {
    std::string WorkingDir;
    std::vector<ApprovalToolCall> Calls;
    // For who waits, now and then on the same thread: whether the rules allow all of it by now, since the
    // person has said "always" in another task. May be missing.
    std::function<bool()> Settled{};

    void AddToolCall(std::string id, std::string tool, std::string scope, Arguments arguments);
};

enum class ApprovalDecision {
    None,     // the other fields of the Approval say what holds
    Once,     // run these calls
    Session,  // and allow their scopes for the rest of the session
    Always,   // and write the chosen rules into the settings
    Reject,
};

struct Approval {
    bool Allow = false;
    bool AllowAll = false;                 // every call, for the rest of the session
    std::vector<std::string> AllowScopes;  // for the rest of the session
    std::string Reason;                    // what the model reads when the calls don't run; else a note
    ApprovalDecision Decision = ApprovalDecision::None;
    std::string Feedback;        // what the person wrote with a rejection
    std::vector<Rule> Remember;  // for future sessions
    bool Unanswered = false;     // nobody was there, or nobody answered in time
};

// A front end that can ask the person.
class ApprovalPrompter {
public:
    virtual ~ApprovalPrompter() = default;
    // May wait for as long as the person needs. One that gives up says why in Reason and sets Unanswered.
    virtual base::Result<Approval> PromptApproval(base::Context& ctx, const ApprovalRequest& request) = 0;
};

// What the person has allowed for the rest of a session. Shared with its sub-agents; safe to use from several
// threads.
class ApprovalState {
public:
    void Set(bool all, const std::vector<std::string>& scopes);  // instead of what was allowed
    void GrantAll();
    void GrantScopes(const std::vector<std::string>& scopes);
    bool Apply(const Approval& approval);  // false when it allows nothing beyond its own calls

    bool AllGranted() const;
    bool Allows(std::string_view scope) const;

private:
    void grantScopesLocked(const std::vector<std::string>& granted);

    mutable std::shared_mutex mutex;
    bool allowAll = false;
    std::set<std::string, std::less<>> scopes;
};

}  // namespace assistant
