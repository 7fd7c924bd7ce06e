#include "xlsx/calc/arrays.h"

#include "base/text.h"
#include "xlsx/calc/functions.h"
#include "xlsx/calc/references.h"

namespace xlsx {
namespace {

// Their result may take another number of cells tomorrow.
constexpr std::string_view growing[] = {"ANCHORARRAY", "BYCOL",     "BYROW",     "CHOOSECOLS", "CHOOSEROWS",
                                        "DROP",        "EXPAND",    "FILTER",    "HSTACK",     "MAKEARRAY",
                                        "MAP",         "RANDARRAY", "SCAN",      "SEQUENCE",   "SORT",
                                        "SORTBY",      "TAKE",      "TEXTSPLIT", "TOCOL",      "TOROW",
                                        "TRIMRANGE",   "UNIQUE",    "VSTACK",    "WRAPCOLS",   "WRAPROWS"};

bool namesMany(const Workbook& book, const Token& token, int ownSheet) {
    if (token.Is == Token::Kind::Table) return !token.Body.contains("[#This Row]");
    if (token.Is == Token::Kind::Name) {
        const auto name = FindName(book, token, ownSheet);
        return name && name->Formula.contains(':');
    }
    if (token.Is != Token::Kind::Reference) return false;
    const auto area = *ParseArea(token.Body);
    return area.Height() > 1 || area.Width() > 1;
}

// Looks for a range where one value is wanted.
struct rangeSearch {
    const Workbook& Book;
    int OwnSheet;

    // `whole`: within a function that calculates with arrays also in a plain formula.
    bool Finds(const Node& node, bool wantsValue, bool whole) const {
        if (node.Is == Node::Kind::Reference)
            return wantsValue && !whole && namesMany(Book, node.Source, OwnSheet);
        if (node.Is == Node::Kind::Call) return findsInCall(node, wantsValue, whole);
        const bool combines = node.Is == Node::Kind::Chain && text::IsOneOf(node.Children[1].Sign, rangeSigns);
        return std::ranges::any_of(node.Children,
                                   [&](const Node& child) { return Finds(child, !combines, whole); });
    }

private:
    static constexpr std::string_view rangeSigns[] = {":", " ", ","};
    static constexpr std::string_view calculatingWhole[] = {"SUMPRODUCT", "LOOKUP", "INDEX", "MMULT"};
    // Within those, too, they look at one value only.
    static constexpr std::string_view choosing[] = {"CHOOSE", "IF", "IFERROR", "IFNA", "IFS", "SWITCH"};

    bool findsInCall(const Node& node, bool wantsValue, bool whole) const {
        const auto name = FunctionName(node.Source.Body);
        if (wantsValue && !whole && text::IsOneOf(name, growing)) return true;
        const auto function = FindFunction(name);
        for (std::size_t at = 0; at < node.Children.size(); at++) {
            const bool takesValue = function && function->Takes(at) == 'v';
            const bool inner =
                takesValue ? whole && !text::IsOneOf(name, choosing) : text::IsOneOf(name, calculatingWhole);
            if (Finds(node.Children[at], takesValue, inner)) return true;
        }
        return false;
    }
};

}  // namespace

std::set<std::string> GrowingFunctions(std::string_view formula) {
    std::set<std::string> names;
    for (const auto& token : Tokenize(formula))
        if (token.Is == Token::Kind::Function && text::IsOneOf(FunctionName(token.Body), growing))
            names.insert(FunctionName(token.Body));
    return names;
}

bool MayWorkOnArrays(const Workbook& book, std::string_view formula, int ownSheet) {
    return !GrowingFunctions(formula).empty() ||
           std::ranges::any_of(Tokenize(formula), [&](const Token& token) {
               return token.Body == "{" || namesMany(book, token, ownSheet);
           });
}

bool NeedsArrays(const Workbook& book, std::string_view formula, int ownSheet) {
    if (formula.find_first_of("(:[#") == formula.npos) return false;
    const auto tree = ParseFormula(formula);
    return tree && rangeSearch{book, ownSheet}.Finds(*tree, true, false);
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
