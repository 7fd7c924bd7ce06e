// The values of one task, and finding them in what a page says. A list of them is walked in its order, so it
// has the longest first: "New Delhi" must be found before "Delhi".
#pragma once
#include <string>
#include <string_view>
#include <vector>

namespace tools {

// A parameter with the value that was typed or chosen this time.
struct RecipeParamValue {
    std::string Name, Value;
    bool Personal = false;
    std::string About{};
    std::string Place{};  // of a short value: as PlaceOf gives it, where the name doesn't tell
    int Twin = 0;         // which of several fields of one name it is for; 0: any

    std::string Placeholder() const { return "{{" + Name + "}}"; }
};
using RecipeParamValues = std::vector<RecipeParamValue>;

bool IsShort(std::string_view value);  // a number of up to three digits, or one character

RecipeParamValues LongestFirst(RecipeParamValues params);

// The parameter whose value is the text, stands in it as whole words, or begins it. Null when there is none.
const RecipeParamValue* ParamEqualTo(std::string_view text, const RecipeParamValues& params);
const RecipeParamValue* ParamWithin(std::string_view text, const RecipeParamValues& params);
const RecipeParamValue* ParamAtStart(std::string_view text, const RecipeParamValues& params);

// With placeholders in the place of the values.
std::string WithParams(std::string_view text, const RecipeParamValues& params);
enum class NameOf { Press, Field };
// An element's name as it can be found at the next visit: with placeholders, and "…" for words with figures. A
// short number stays where it tells the element from its neighbours: "Room 204", "Passenger 2 name".
std::string StableName(std::string_view name, const RecipeParamValues& params, NameOf of = NameOf::Press);

// What tells an element from others of its name: the value in the text beside it. With "…" before it where
// other words come first, as the name of a record's manager does.
std::string BesideParam(const RecipeParamValue& param, std::string_view text);

bool ContainsWords(std::string_view text, std::string_view word);
bool ContainsFold(std::string_view text, std::string_view part);  // without regard to letter case
std::string FirstWords(std::string_view text, std::size_t count);

}  // namespace tools
