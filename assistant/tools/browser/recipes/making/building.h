// From what a task did in the browser to a recipe. Touches neither the browser nor the disk.
#pragma once
#include <functional>
#include <string>
#include <vector>

#include "assistant/skills/recipe.h"
#include "assistant/tools/browser/core/action_log.h"
#include "assistant/tools/browser/recipes/making/values.h"

namespace tools {

inline constexpr auto HandOverTitle = "Pay for your booking";
inline constexpr int LeaveOutNone = 0;  // in place of numbers: every step belongs to the recipe

struct RecipeRequest {
    std::string Name, Title;
    bool EndsAtPayment = false;
    RecipeParamValues Params{};   // none: they are named after their fields
    std::vector<int> LeaveOut{};  // steps, by their numbers in what is built without this
};

struct BuiltRecipe {
    assistant::Recipe Recipe;
    std::vector<std::string> Notes;  // on what was left out
};

// What each step of a path means, as ReadPath tells.
using PathReader = std::function<base::Result<std::vector<StepMeaning>>(const std::vector<RecordedStep>&)>;

base::Result<BuiltRecipe> BuildRecipe(const std::vector<RecordedStep>& log, const RecipeRequest& request,
                                      const PathReader& read);

std::string NumberedSteps(const assistant::Recipe& recipe);  // a line for each, as LeaveOut counts them

// Of the newest address in the log. Empty when it has none.
std::string NewestSite(const std::vector<RecordedStep>& log);

}  // namespace tools
