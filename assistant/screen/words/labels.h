// Many programs show a label beside a field, and don't connect the two.
#pragma once
#include <set>
#include <span>
#include <vector>

#include "assistant/screen/ports/records.h"

namespace screen {

// Names each nameless field of a window by the text to the left on its line, else right above it. Where the two
// have no place, by the text beside it in the tree. Those `calledByTip` take another name from the left only.
// Answers the fields that it has named.
std::vector<const AXNode*> NameByLabels(std::span<AXNode> nodes, const std::set<int>& calledByTip = {});

}  // namespace screen
