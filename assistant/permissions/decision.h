// The permission decision on one tool call, as plain functions without clocks or locks. Begin with Decide.
#pragma once
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "assistant/permissions/rule.h"
#include "assistant/tool.h"

namespace assistant {

enum class Mode {
    Default,            // rules decide, reading inside the working folders runs, everything else asks
    Plan,               // as Default, but what would change something is refused
    AcceptEdits,        // as Default, but writing inside the working folders runs
    BypassPermissions,  // everything runs that no rule and no sensitive path holds up
    DontAsk,            // as Default, but what would ask is refused: nobody is there
};
std::string_view String(Mode mode);     // "default", "plan", "acceptEdits", "bypassPermissions", "dontAsk"
Mode ParseMode(std::string_view text);  // Default for anything unknown

struct Decision {
    struct Why {
        std::string Kind;                       // "rule", "safety_check", "mode", "risk", "workspace", "hook"
        std::optional<assistant::Rule> Rule{};  // that decided
        std::optional<assistant::Mode> Mode{};  // that decided
        std::string Detail{};
    };
    assistant::Behavior Behavior = Behavior::None;
    std::string Message{};  // for the person, or for the model when the call is refused
    Why Reason{};
    std::vector<Rule> Suggestions{};  // what the person may choose to have remembered
};

// What the decision depends on besides the call.
struct Permissions {
    assistant::Mode Mode = Mode::Default;
    std::vector<Rule> Rules{};           // in the order they were added
    std::string Workspace{};             // may be empty
    std::string SettingsFolder{};        // whose settings these are, wherever the workspace has moved to since
    std::vector<std::string> Folders{};  // where the agent may work as well
    // Why a settings file, or a rule that asks or denies, can't be read. Nobody knows then what is forbidden,
    // so nothing may be changed.
    std::string Unclear{};
    // Sensitive wherever they lie. Policy adds those of the home folder.
    std::string Home{};       // what lies below a dotted name in it; no list of such names could be complete
    std::string OwnFolder{};  // our own in it
    std::vector<std::string> Private{};  // where programs keep credentials, and we what was said and printed
    std::vector<std::string> PersonsSettings{};  // the configuration folder, and settings files outside it
    std::vector<std::string> Started{};          // files that a hook's or a tool server's command names
    // Of what is private, what this chat's own tools have printed. It may be read.
    std::string Outputs{};
};

// Where a path really leads, all links followed.
using RealPath = std::function<std::string(const std::string& path)>;

Decision Decide(const Permissions& permissions, std::string_view tool, const Classification& call,
                const RealPath& realPath);

// The rules that would allow this call the next time, the narrowest first.
std::vector<Rule> SuggestRules(std::string_view tool, const Classification& call);

}  // namespace assistant
