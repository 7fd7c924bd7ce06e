// What the surroundings ask of the terminal chat.
#pragma once
#include "config/environment.h"
#include "config/home.h"

namespace config {

inline constexpr HomeFile KeybindingsFile{"keybindings.json"};  // only the person writes it

// Any value at all switches these on, "0" too.
inline bool NoColour() { return !QuotedVar("NO_COLOR").empty(); }
inline bool AgentWithoutShell() { return !QuotedVar("KOVOWENLO_AGENT_DISABLE_SHELL").empty(); }
inline bool AgentWithoutWeb() { return !QuotedVar("KOVOWENLO_AGENT_DISABLE_WEBSEARCH").empty(); }

}  // namespace config
