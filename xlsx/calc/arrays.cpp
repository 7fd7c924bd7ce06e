#include "xlsx/calc/arrays.h"

#include "base/text.h"
#include "xlsx/calc/references.h"

namespace xlsx {

bool MayGrow(std::string_view formula) {
    constexpr std::string_view growing[] = {
        "ANCHORARRAY", "BYCOL",  "BYROW",  "CHOOSECOLS", "CHOOSEROWS", "DROP",      "EXPAND",
        "FILTER",      "HSTACK", "LAMBDA", "MAP",        "MAKEARRAY",  "RANDARRAY", "SCAN",
        "SEQUENCE",    "SORT",   "SORTBY", "TAKE",       "TOCOL",      "TEXTSPLIT", "TOROW",
        "TRIMRANGE",   "UNIQUE", "VSTACK", "WRAPCOLS",   "WRAPROWS"};
    return std::ranges::any_of(Tokenize(formula), [&](const Token& token) {
        return token.Is == Token::Kind::Function && text::IsOneOf(FunctionName(token.Body), growing);
    });
}

bool MayWorkOnArrays(const Workbook& book, std::string_view formula, int ownSheet) {
    return MayGrow(formula) || std::ranges::any_of(Tokenize(formula), [&](const Token& token) {
               if (token.Is != Token::Kind::Reference)
                   return token.Is == Token::Kind::Name || token.Is == Token::Kind::Table || token.Body == "{";
               const auto named = CellsNamed(book, token, ownSheet);
               return std::ranges::any_of(named.Ranges, [](const Range& range) {
                   return range.Area.Height() > 1 || range.Area.Width() > 1;
               });
           });
}

Area AreaFrom(Position at, const Operand& result) {
    const int height = result.Array ? result.Array->Height : 1, width = result.Array ? result.Array->Width : 1;
    return {at.Row, at.Column, at.Row + height - 1, at.Column + width - 1};
}

bool HasRoom(const Workbook& book, Place formula, const Area& area) {
    if (area.Height() == 1 && area.Width() == 1) return true;
    if (area.Bottom > MaxRow || area.Right > MaxColumn) return false;
    const auto& sheet = book.Sheets[formula.Sheet];
    const auto meets = [&](const Area& other) { return other.Meets(area); };
    if (std::ranges::any_of(sheet.Merges, meets) || std::ranges::any_of(sheet.Tables, meets, &Table::Area))
        return false;
    for (auto column = sheet.Columns.lower_bound(area.Left);
         column != sheet.Columns.end() && column->first <= area.Right; ++column)
        for (auto cell = column->second.lower_bound(area.Top);
             cell != column->second.end() && cell->first <= area.Bottom; ++cell) {
            const Position at{cell->first, column->first};
            const auto from = sheet.Filled.find(at);
            const bool isOwn = at == formula.At || (from != sheet.Filled.end() && from->second == formula.At);
            if (!isOwn &&
                (from != sheet.Filled.end() || cell->second.Formula || !cell->second.Stored.IsBlank()))
                return false;
        }
    return true;
}

bool IsRepeated(const Sheet& sheet, Position at) {
    const auto same = [&](int row) {
        const auto other = sheet.Find({row, at.Column});
        return other && other->Formula && *other->Formula->Source == *sheet.Find(at)->Formula->Source;
    };
    return same(at.Row - 1) || same(at.Row + 1);
}

}  // namespace xlsx
