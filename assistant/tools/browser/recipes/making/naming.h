// The names of recipes, and the parameters as the model gives them.
#pragma once
#include <string>
#include <string_view>

#include "assistant/tool.h"
#include "assistant/tools/browser/recipes/making/values.h"

namespace tools {

std::string SiteLabel(std::string_view site);  // "Example" of "shop.example.com"; empty when it has no name
std::string RecipeNameFor(std::string_view site, std::string_view text);

// Of the arguments "params" and "personal", in the order in which a form asks for them. None is empty.
RecipeParamValues ParamValues(const assistant::Arguments& arguments);

}  // namespace tools
