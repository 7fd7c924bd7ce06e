// What the agent would find in a workspace, and what is wrong there: everything is loaded as for a run.
#pragma once
#include <string>
#include <vector>

#include "base/json/json.h"

namespace assistant {

namespace diagnostic_status {
inline constexpr auto Ok = "ok", Warning = "warning", Problem = "problem", Info = "info";
}

struct Diagnostic {
    std::string Area;
    std::string Status;
    std::string Detail;
};
constexpr auto JsonFields(const Diagnostic&) {
    return json::Fields{
        json::Field("area", &Diagnostic::Area),
        json::Field("status", &Diagnostic::Status),
        json::Field("detail", &Diagnostic::Detail),
    };
}

enum class Agent { Window, Terminal };  // the terminal's has no hooks, tool servers, sub-agents…

// Never fails: what can't be loaded is a row.
std::vector<Diagnostic> Diagnose(const std::string& workspace, Agent agent = Agent::Window);
std::string FormatDiagnostics(const std::vector<Diagnostic>& rows);  // a line each, in columns

}  // namespace assistant
