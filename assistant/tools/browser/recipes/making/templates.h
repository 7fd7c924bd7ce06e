// From one logged action to the step of a recipe, which holds for other values and at other visits.
#pragma once
#include <string>

#include "assistant/skills/recipe.h"
#include "assistant/tools/browser/core/action_log.h"
#include "assistant/tools/browser/recipes/making/values.h"

namespace tools {

// A press on one of several offers becomes a "decide" step.
assistant::RecipeStep TemplateStep(const RecipeParamValues& params, const RecordedStep& step);

// What a "decide" asks for that no press answers, and the element that it is about.
struct AskedDeed {
    std::string Action{};  // "type" or "attach", as in the log; empty: a press
    std::string Role{};    // of an element that has no name
    int At = 0, Of = 0;    // its place among the page's others of that role without a name; 0: not known
};
// Read from the step's own words, which is all that recipes of earlier versions hold of it.
AskedDeed DeedAskedFor(const assistant::RecipeStep& decide);

// What the address has to hold after a step that led from `before` to `after`. Empty: nothing can be said.
std::string AddressCheck(const std::string& before, const std::string& after, const RecipeParamValues& params);

}  // namespace tools
