// What is said of a tool which isn't there: to a model that calls it, to a person whose rule names it.
#pragma once
#include <string>
#include <string_view>
#include <vector>

namespace assistant {

// The tool that was probably meant; empty when none is near.
std::string NearestTool(std::string_view called, const std::vector<std::string>& tools);

// Names the tool that was probably meant, or else all there are: from the name alone a model tries on for ever.
std::string MissingTool(std::string_view called, const std::vector<std::string>& tools, bool isSubagent);

}  // namespace assistant
