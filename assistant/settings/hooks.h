// Hooks: the person's own shell commands, run at fixed points of a run. Begin with LoadHooks and HookRunner.
//
// A hook reads a HookInput as JSON. Exit status 2 blocks the action; its output may be a JSON answer, or text
// for the model.
#pragma once
#include <string>
#include <vector>

#include "assistant/permissions/decision.h"
#include "assistant/settings/settings.h"
#include "base/context.h"

namespace assistant {

namespace hook_event {
inline constexpr std::string_view PreToolUse = "PreToolUse", PostToolUse = "PostToolUse",
                                  UserPromptSubmit = "UserPromptSubmit", SessionStart = "SessionStart",
                                  SessionEnd = "SessionEnd", PreCompact = "PreCompact",
                                  PostCompact = "PostCompact", Stop = "Stop", SubagentStop = "SubagentStop",
                                  Notification = "Notification";
}
bool IsHookEvent(std::string_view text);

// What a hook is told. The runner fills the first two, and the folder when it is empty.
struct HookInput {
    std::string HookEventName;
    std::string SessionID;
    std::string CWD;
    std::string ToolName;  // of a tool's events, with the next two
    Arguments ToolInput;
    std::string ToolResponse;
    std::string Prompt;
    std::string Message;
    std::string PermissionDecision;  // what the policy says: "allow", "ask", "deny"
};
constexpr auto JsonFields(const HookInput&) {
    return json::Fields{
        json::Field("hook_event_name", &HookInput::HookEventName),
        json::Field("session_id", &HookInput::SessionID, json::WhenSet),
        json::Field("cwd", &HookInput::CWD, json::WhenSet),
        json::Field("tool_name", &HookInput::ToolName, json::WhenSet),
        json::Field("tool_input", &HookInput::ToolInput, json::WhenSet),
        json::Field("tool_response", &HookInput::ToolResponse, json::WhenSet),
        json::Field("prompt", &HookInput::Prompt, json::WhenSet),
        json::Field("message", &HookInput::Message, json::WhenSet),
        json::Field("permission_decision", &HookInput::PermissionDecision, json::WhenSet),
    };
}

// What the hooks of an event say together.
struct HookDecision {
    assistant::Behavior Behavior = Behavior::None;  // the strictest opinion, with its reason and its hook
    std::string Reason;
    std::string AdditionalContext;  // for the model, of all hooks
    bool Stop = false;              // one of them wants the run to end
    std::string Command;
};

// The hooks of one run. Running them changes nothing here: several threads may.
struct HookRunner {
    std::vector<Hook> Hooks;  // in the order in which they run
    std::string WorkingDir;   // where they start; empty: this process's folder
    std::string SessionID;

    bool Has(std::string_view event, std::string_view tool) const;
    // One after the other. A hook that fails or takes too long has no opinion; nothing here fails.
    HookDecision Run(base::Context& ctx, std::string_view event, HookInput input) const;
};

struct LoadedHooks {
    std::vector<Hook> Hooks;         // to run
    std::vector<Hook> NeedApproval;  // came with the folder and wait for consent; they don't run
    std::vector<base::Error> Errors;
};
LoadedHooks LoadHooks(const std::string& workspace, const Consent& consent);
LoadedHooks LoadHooks(const std::string& workspace);  // with the recorded consent

// Lets the PreToolUse hooks change a decision: they can forbid anything, allow what would be asked and have
// asked what would be allowed, but never lift a refusal. False when nothing else comes of it than before.
bool ApplyHookDecision(const HookDecision& hooks, Decision& decision);

}  // namespace assistant
