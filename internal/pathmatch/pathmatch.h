// Paths that a model or a person typed a little differently from the names on disk: another kind of space,
// an accent composed differently, a letter in the wrong case. Begin with Correct.
#pragma once
#include <chrono>
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/context.h"

namespace pathmatch {

// In canonical composition, and every kind of space a plain one.
std::string Normalize(std::string_view text);

// The path with each missing part replaced by the one entry of its folder that it can mean. A relative path
// counts from `base` and stays relative. None when nothing is missing, or something has no single match.
std::optional<std::string> Correct(const std::string& base, const std::string& path);

struct SearchLimits {
    std::size_t MaxDepth, MaxEntries;
    std::chrono::milliseconds Timeout;
    std::size_t MaxResults;
};
struct Matches {
    std::vector<std::string> Paths;  // relative to the root
    bool Complete = true;            // false: the search was cut short, and there may be more
};
// The files below `root` whose path ends with `suffix`, whole names only. Folders of dependencies, builds and
// caches are not searched.
Matches FindBySuffix(base::Context& ctx, const std::string& root, std::string_view suffix,
                     const SearchLimits& limits);

}  // namespace pathmatch
