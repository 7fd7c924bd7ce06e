// From the log's single presses to the steps that a person would name.
#pragma once
#include <vector>

#include "assistant/tools/browser/core/action_log.h"
#include "assistant/tools/browser/recipes/making/values.h"

namespace tools {

// A walk through a calendar becomes a typed date, a field and its suggestion one step, a repetition its last.
std::vector<RecordedStep> MergeRecorded(std::vector<RecordedStep> log, const RecipeParamValues& params);

}  // namespace tools
