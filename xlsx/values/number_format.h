// Number formats: "#,##0.00", "yyyy-mm-dd", "0.0%;[Red](0.0%)". Names and signs are those of American English.
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "xlsx/values/dates.h"
#include "xlsx/values/day_names.h"
#include "xlsx/values/value.h"

namespace xlsx {

class NumberFormat {
public:
    explicit NumberFormat(std::string_view code = {});

    bool IsGeneral() const { return numbers.empty(); }        // it leaves numbers as they are
    bool IsText() const { return numbers.empty() && texts; }  // what is typed into such a cell stays text
    // None for a date that the calendar does not hold.
    std::optional<std::string> Show(const Value& value, Calendar calendar) const;

    // What of a moment it shows, if any.
    struct Moment {
        bool Day = false, Hour = false;
    };
    Moment Shows() const;
    bool LacksNames() const;  // of months or days in the language that it asks for

    struct Piece {
        enum class Kind {
            Literal,
            Digit,
            Point,
            Comma,
            Percent,
            Exponent,
            Slash,
            Text,
            General,
            Clock,
            Elapsed,
            Noon
        };
        Kind Is;
        std::string Code;
    };
    // What stands between two semicolons.
    struct Section {
        std::vector<Piece> Pieces;
        std::string Comparison;  // of a condition such as [>=100]
        double Bound = 0;
        std::string Language;           // of the names of months and days, if it says one
        std::optional<DayNames> Names;  // in that, where the system has them; else they are English

        bool Has(Piece::Kind kind) const;
    };

private:
    std::vector<Section> numbers;
    std::optional<Section> texts;
};

// The code of a format that files name only by its number; empty for General.
std::string_view BuiltInFormat(int id);

}  // namespace xlsx
