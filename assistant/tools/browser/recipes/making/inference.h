// A recipe's parameters, worked out from the fields that were filled.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "assistant/tools/browser/core/action_log.h"
#include "assistant/tools/browser/recipes/making/values.h"

namespace tools {

RecipeParamValues InferParams(const std::vector<RecordedStep>& log);
// Adds one for each of the person's details that would else stand in the recipe as text, and marks those that
// stand for one under another name.
void AddPersonalParams(const std::vector<RecordedStep>& log, RecipeParamValues& params);

}  // namespace tools
