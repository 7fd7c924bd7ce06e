// Where a text stands that was typed with other blanks, quotes or dashes.
#pragma once
#include <optional>
#include <string_view>

namespace tools {

struct NearMatch {
    std::size_t FirstLine = 0, LastLine = 0;  // from 1
    std::string_view Lines;                   // whole, as they stand in `content`
};
// The first such place. None also for a text of nothing but these.
std::optional<NearMatch> FindNearMatch(std::string_view content, std::string_view wanted);

}  // namespace tools
