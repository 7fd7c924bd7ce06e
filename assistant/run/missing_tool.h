// What a model hears that calls a tool which isn't there.
#pragma once
#include <string>
#include <string_view>
#include <vector>

namespace assistant {

// Names the tool that was probably meant, or else all there are: from the name alone a model tries on for ever.
std::string MissingTool(std::string_view called, const std::vector<std::string>& tools, bool isSubagent);

}  // namespace assistant
