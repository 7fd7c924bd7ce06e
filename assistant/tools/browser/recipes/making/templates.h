// From one logged action to the step of a recipe, which holds for other values and at other visits.
#pragma once
#include <string>

#include "assistant/skills/recipe.h"
#include "assistant/tools/browser/core/action_log.h"
#include "assistant/tools/browser/recipes/making/values.h"

namespace tools {

// A press on one of several offers becomes a "decide" step.
assistant::RecipeStep TemplateStep(const RecipeParamValues& params, const RecordedStep& step);

// What is kept of an opened address behind its host: no details of the person's.
std::string OpenedPath(const RecordedStep& step);

// What the address has to hold after a step that led from `before` to `after`. Empty: nothing can be said.
std::string AddressCheck(const std::string& before, const std::string& after, const RecipeParamValues& params);

}  // namespace tools
