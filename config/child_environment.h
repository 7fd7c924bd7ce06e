// The environment of programs that a model or a project chooses: shells, language servers, tool servers.
#pragma once
#include <string>
#include <vector>

namespace config {

// For ProcessOptions::Environment: takes our own secrets out, then makes the `changes`.
inline std::vector<std::string> WithoutSecrets(std::vector<std::string> changes = {}) {
    changes.insert(changes.begin(), {"KOVOWENLO_GATEWAY_TOKEN", "KOVOWENLO_API_KEY"});
    return changes;
}

}  // namespace config
