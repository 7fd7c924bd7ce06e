// Where a cell lies: "B3", "A1:D9", "C:E". Columns and rows count from 1.
#pragma once
#include <algorithm>
#include <compare>
#include <optional>
#include <string>
#include <string_view>

#include "base/error.h"

namespace xlsx {

inline constexpr int MaxColumn = 16'384;
inline constexpr int MaxRow = 1'048'576;

struct Position {
    int Row = 0, Column = 0;
    auto operator<=>(const Position&) const = default;  // as one reads: row by row
};

struct Area {
    int Top = 0, Left = 0, Bottom = 0, Right = 0;

    static Area Between(Position a, Position b) {
        return {std::min(a.Row, b.Row), std::min(a.Column, b.Column), std::max(a.Row, b.Row),
                std::max(a.Column, b.Column)};
    }
    int Height() const { return Bottom - Top + 1; }
    int Width() const { return Right - Left + 1; }
    bool Holds(Position at) const {
        return at.Row >= Top && at.Row <= Bottom && at.Column >= Left && at.Column <= Right;
    }
    bool Meets(const Area& other) const {
        return Top <= other.Bottom && other.Top <= Bottom && Left <= other.Right && other.Left <= Right;
    }
    bool operator==(const Area&) const = default;
};

std::string ColumnName(int column);
std::string CellName(Position at);
std::string AreaName(const Area& area);  // always with both corners

// One end of a reference: "$B3", "B" or "3". What is missing is 0.
struct Corner {
    Position At;
    bool FixedColumn = false, FixedRow = false;
};
std::optional<Corner> ParseCorner(std::string_view text);
// "B3", "B3:$D$9", "B:D" or "3:5".
std::optional<Area> ParseArea(std::string_view text);

base::Result<int> ParseColumn(std::string_view letters);
base::Result<Position> ParseCell(std::string_view name);
base::Result<> CheckPosition(Position at);

}  // namespace xlsx
