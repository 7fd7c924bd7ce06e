// Output styles: short instructions on how the agent should talk. Built in, or Markdown files.
#pragma once
#include <string>
#include <string_view>
#include <vector>

namespace assistant {

// Sorted; a name that stands in several places is listed once for each.
std::vector<std::string> OutputStyleNames(const std::string& workspace);
// The style's instructions; empty for "default" and for names that nobody knows.
std::string LoadOutputStyle(const std::string& workspace, std::string_view name);
// The name that the person's settings choose; empty: none.
std::string ResolvedOutputStyle(const std::string& workspace);

}  // namespace assistant
