// What a field is for, by its names, and the parameter that is called after it.
#pragma once
#include <string>
#include <string_view>

#include "assistant/tools/browser/core/action_log.h"
#include "assistant/tools/browser/recipes/making/values.h"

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

int TwinOf(const RecordedStep& field);  // 2 for the second "Last name" of a page, 1 for its first or only one
// Two travellers of one surname have a parameter each, since the next two may have two.
std::string PlaceOf(const RecordedStep& field);
bool IsTwins(const RecipeParamValue& param, const RecordedStep& field);
// The one with that value, the field's own if there is one. Null when there is none.
const RecipeParamValue* ParamFor(const RecordedStep& field, std::string_view value,
                                 const RecipeParamValues& params);
bool IsPersonalField(const RecordedStep& field);
bool IsPersonalParam(std::string_view name, const std::string& value);

}  // namespace tools
