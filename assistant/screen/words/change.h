// Tells what the work on an application changed, so that the model seldom has to read it again.
#pragma once
#include <string>
#include <vector>

#include "assistant/screen/ports/records.h"

namespace screen {

// `touched` are the numbers of the controls and windows that were acted on. Empty: there is nothing to tell.
std::string DescribeChange(const std::vector<int>& touched, const AXSnapshot& before, const AXSnapshot& after);

}  // namespace screen
