// The names of months and days, as this system has them for each language.
#pragma once
#include <array>
#include <optional>
#include <string>
#include <string_view>

namespace xlsx {

struct DayNames {
    std::array<std::string, 12> Months, ShortMonths;
    std::array<std::string, 7> Days, ShortDays;  // from Sunday on
};

// `language` is a number format's: "407" or "de-DE". None: this system does not know it.
std::optional<DayNames> DayNamesIn(std::string_view language);

}  // namespace xlsx
