// What a field is for, by its names, and the parameter that is called after it.
#pragma once
#include <string>
#include <string_view>

#include "assistant/tools/browser/core/action_log.h"

namespace tools {

bool IsOpenerRole(std::string_view role);  // of what may open a field or a list when it is pressed

// Lower case, digits and "_", with a letter first. Empty when the text gives no such name.
std::string RecipeParamKey(std::string_view text);
// By the field's own name where that is a word, else by its label.
std::string ParamNameFor(const std::string& field, const std::string& label);
bool IsWordish(const std::string& field);
std::string StandardName(const std::string& name);       // "date" of "depart_on"
std::string_view WithoutCounter(std::string_view name);  // "date" of "date_2"
bool IsNamedAfter(std::string_view paramName, const RecordedStep& field);
bool IsPersonalField(const RecordedStep& field);
bool NamesPlace(std::string_view paramName);
bool IsPersonalParam(std::string_view name, const std::string& value);

}  // namespace tools
