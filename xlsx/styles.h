// How cells look. A cell names its style by a number; styles are only ever added.
#pragma once
#include <compare>
#include <memory>
#include <string>

#include "base/error.h"
#include "xlsx/values/number_format.h"

namespace xlsx {

// Colours are six hexadecimal digits, with theme, palette and tint applied; empty when none is stated. Words
// are those of the file format.
struct Style {
    struct Edge {
        std::string Line, Color;  // "thin", "mediumDashed"…
    };
    std::string Font;
    double Size = 0;
    bool Bold = false, Italic = false, Underline = false, Strike = false;
    std::string Color, Fill;
    std::string Horizontal, Vertical;
    bool Wrap = false;
    int Indent = 0, Rotation = 0;
    Edge Top, Right, Bottom, Left;
};

// What is empty stays as it is.
struct StyleChange {
    bool Bold = false;
    std::string Fill;
    std::string RuleBelow;  // the colour of a thin line that replaces all borders
    std::string NumberFormat;
    auto operator<=>(const StyleChange&) const = default;
};

class Styles {
public:
    static base::Result<Styles> Parse(std::string_view styles, std::string_view theme);

    Style At(int number) const;  // empty for one that does not exist
    const NumberFormat& FormatAt(int number) const;
    // The number of a style that is `number` with the change.
    base::Result<int> Derive(int number, const StyleChange& change);
    // … that is `number` with what another one has of these.
    enum class Part { Font, Fill, Borders };
    base::Result<int> With(int number, Part part, int other);

    bool Changed() const;
    std::string Print() const;

private:
    struct state;
    std::shared_ptr<state> self;
};

}  // namespace xlsx
