// What a change did to a file, as the model is shown it.
#pragma once
#include <string>
#include <string_view>

namespace tools {

// Empty when the texts are equal. A long diff is cut; for a long file a sentence stands in its place.
std::string UnifiedDiff(std::string_view path, std::string_view before, std::string_view after);

}  // namespace tools
