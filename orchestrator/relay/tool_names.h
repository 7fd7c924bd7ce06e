// The cloud accepts only plain tool names. Tools go out under safe names where needed, and the model's calls
// come back under the names the agent gave.
#pragma once
#include <functional>
#include <map>
#include <set>
#include <string>
#include <string_view>

#include "sdk/tool.h"

namespace orchestrator {

using nameMap = std::map<std::string, std::string, std::less<>>;

// Holds only tools that needed a safe name.
struct toolNames {
    nameMap given;  // by safe name
    nameMap safe;   // by given name
};
// The other name of `name`, or itself.
const std::string& otherName(const nameMap& names, const std::string& name);

// What a past call goes out under. The model may have invented its name, or the tool be gone: providers refuse
// the whole chat for a name that isn't plain.
std::string sentName(const toolNames& names, const std::string& name);

struct sanitizedTools {
    sdk::Tools tools;
    toolNames names;
};
sanitizedTools sanitizeOutboundTools(sdk::Tools tools, std::string_view model);

std::string safeToolName(std::string_view name, const std::set<std::string, std::less<>>& taken);

}  // namespace orchestrator
