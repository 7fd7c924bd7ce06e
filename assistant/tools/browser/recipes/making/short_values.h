// Short values are anybody's: 4 may be the number of a ticket as well as the hours spent on it. Such a value
// gives way to its parameter only where the field, or the words around it, name that; or where no other place
// is left.
#pragma once
#include "assistant/tools/browser/core/action_log.h"
#include "assistant/tools/browser/recipes/making/values.h"
#include "base/error.h"

namespace tools {

// "Ticket 4" as "Ticket {{ticket}}", "/tickets/4/log" as "/tickets/{{ticket}}/log".
std::string WithShortValues(std::string_view text, const RecipeParamValues& params);

// Gives each parameter that no field is named after the one place that is left for its value. Fails when there
// are several.
base::Result<> PlaceShortValues(const std::vector<RecordedStep>& steps, RecipeParamValues& params);

}  // namespace tools
