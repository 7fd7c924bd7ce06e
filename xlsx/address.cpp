#include "xlsx/address.h"

#include <fmt/format.h>

#include "base/text.h"

namespace xlsx {

std::string ColumnName(int column) {
    std::string name;
    for (; column > 0; column = (column - 1) / 26) name.insert(name.begin(), char('A' + (column - 1) % 26));
    return name;
}

std::string CellName(Position at) { return ColumnName(at.Column) + std::to_string(at.Row); }

std::string AreaName(const Area& area) {
    return CellName({area.Top, area.Left}) + ":" + CellName({area.Bottom, area.Right});
}

std::optional<Corner> ParseCorner(std::string_view text) {
    const auto takeDollar = [&] {
        const bool found = text.starts_with('$');
        text.remove_prefix(found);
        return found;
    };
    Corner corner;
    bool fixed = takeDollar();
    for (; !text.empty() && (text[0] | 0x20) >= 'a' && (text[0] | 0x20) <= 'z'; text.remove_prefix(1)) {
        corner.At.Column = corner.At.Column * 26 + (text[0] | 0x20) - 'a' + 1;
        if (corner.At.Column > MaxColumn) return std::nullopt;
    }
    if (corner.At.Column > 0) {
        corner.FixedColumn = fixed;
        if (text.empty()) return corner;
        fixed = takeDollar();
    }
    corner.FixedRow = fixed;
    corner.At.Row = text::IsDigits(text) ? text::Parse<int>(text).value_or(0) : 0;
    if (corner.At.Row < 1 || corner.At.Row > MaxRow) return std::nullopt;
    return corner;
}

std::optional<Area> ParseArea(std::string_view text) {
    const auto ends = text::Cut(text, ":");
    const auto first = ParseCorner(ends ? ends->first : text);
    const auto last = ends ? ParseCorner(ends->second) : first;
    if (!first || !last) return std::nullopt;
    auto a = first->At, b = last->At;
    if ((a.Row == 0) != (b.Row == 0) || (a.Column == 0) != (b.Column == 0)) return std::nullopt;
    if (a.Row && a.Column) return Area::Between(a, b);
    if (!ends) return std::nullopt;
    return a.Row ? Area::Between({a.Row, 1}, {b.Row, MaxColumn})
                 : Area::Between({1, a.Column}, {MaxRow, b.Column});
}

base::Result<int> ParseColumn(std::string_view letters) {
    const auto corner = ParseCorner(letters);
    if (!corner || corner->At.Row || corner->FixedColumn)
        return base::Error(text::Quote(letters) + " is not a column from A to XFD");
    return corner->At.Column;
}

base::Result<Position> ParseCell(std::string_view name) {
    const auto corner = ParseCorner(name);
    if (!corner || !corner->At.Row || !corner->At.Column)
        return base::Error(text::Quote(name) + " is not a cell from A1 to XFD1048576");
    return corner->At;
}

base::Result<> CheckPosition(Position at) {
    if (at.Column < 1 || at.Column > MaxColumn)
        return base::Error(
            fmt::format("column {} is not one of the {} that a sheet has", at.Column, MaxColumn));
    if (at.Row < 1 || at.Row > MaxRow)
        return base::Error(fmt::format("row {} is not one of the {} that a sheet has", at.Row, MaxRow));
    return {};
}

}  // namespace xlsx
