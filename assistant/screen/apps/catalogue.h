// The applications that this computer has, and which of them a loose name means.
#pragma once
#include "assistant/screen/ports/ports.h"
#include "base/json/json.h"

namespace screen {

struct Application {
    std::string Name;
    std::string Path;
    bool Running = false;
};
constexpr auto JsonFields(const Application&) {
    return json::Fields{
        json::Field("name", &Application::Name),
        json::Field("path", &Application::Path),
        json::Field("running", &Application::Running),
    };
}

// Without the system's helpers. Those that run come first, then by name. ErrNoApplications when there are none.
base::Result<std::vector<Application>> Applications(ApplicationsPort& port);

// From 0, not at all, to 1000: "code", "vsc" and "vscode" all mean Visual Studio Code.
int MatchScore(std::string_view typed, std::string_view name);
base::Result<Application> FindApplication(ApplicationsPort& port, std::string_view typed);

}  // namespace screen
