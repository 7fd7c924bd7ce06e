/*
 * Works out which date or time format suits the result of a formula, without calculating it.
 * FormatOfResult parses the text of the cell's formula and walks the tree from its root:
 * references take the kind of a cell they name, calls go by a table of functions, and sums combine
 * the kinds of their operands. A kind is a pair of flags, for a day and for an hour, and becomes a
 * format only at the end. Whatever the walk does not know sets neither flag.
 */
#include "xlsx/calc/result_format.h"

#include "base/text.h"
#include "xlsx/calc/references.h"
#include "xlsx/calc/syntax.h"

namespace xlsx {
namespace {

using Moment = NumberFormat::Moment;

struct known {
    std::string_view Function;
    Moment Gives{};
    // With -1 the function has a kind of its own, in Gives.
    int Argument = -1;  // whose kind is the result's
};
constexpr known functions[] = {
    {"DATE", {.Day = true}},
    {"DATEVALUE", {.Day = true}},
    {"EDATE", {.Day = true}},
    {"EOMONTH", {.Day = true}},
    {"NOW", {.Day = true, .Hour = true}},
    {"TIME", {.Hour = true}},
    {"TIMEVALUE", {.Hour = true}},
    {"TODAY", {.Day = true}},
    {"WORKDAY", {.Day = true}},
    {"WORKDAY.INTL", {.Day = true}},
    {"AVERAGE", {}, 0},
    {"AVERAGEIFS", {}, 0},
    {"CHOOSE", {}, 1},
    {"FILTER", {}, 0},
    {"IF", {}, 1},
    {"IFERROR", {}, 0},
    {"INDEX", {}, 0},
    {"LARGE", {}, 0},
    {"MAX", {}, 0},
    {"MAXIFS", {}, 0},
    {"MEDIAN", {}, 0},
    {"MIN", {}, 0},
    {"MINIFS", {}, 0},
    {"MOD", {}, 0},
    {"SMALL", {}, 0},
    {"SORT", {}, 0},
    {"SORTBY", {}, 0},
    {"SUBTOTAL", {}, 1},
    {"SUM", {}, 0},
    {"SUMIF", {}, 2},
    {"SUMIFS", {}, 0},
    {"UNIQUE", {}, 0},
    {"XLOOKUP", {}, 2},
};

// For these, later arguments are asked too until one shows a day or an hour: =IF(A1,"",B1) takes
// the kind of B1.
constexpr std::string_view givingOneOfMany[] = {"CHOOSE", "IF", "MAX", "MIN"};

class reader {
public:
    reader(const Workbook& book, Place place, const std::function<Moment(Place)>& formatAt)
        : book(book), place(place), formatAt(formatAt) {}

    Moment Read(const Node& node) const {
        switch (node.Is) {
        case Node::Kind::Reference:
            return ofCells(node.Source);
        case Node::Kind::Call:
            return ofCall(node);
        case Node::Kind::Chain:
            return ofChain(node);
        // Constants, arrays, negated values and percentages have no kind, so =TODAY()+1 is a date
        // by its call alone.
        default:
            return {};
        }
    }

private:
    Moment ofCells(const Token& reference) const {
        if (reference.Prefix.contains('[')) return {};
        const auto cells = reference.Is == Token::Kind::Reference
                               ? CellsNamed(book, reference, place.Sheet)
                               : TableCellsNamed(book, reference.Body, place);
        if (cells.Ranges.empty()) return {};
        const auto& [sheet, area] = cells.Ranges[0];
        // A whole column begins with its heading.
        Position first{area.Height() == MaxRow ? area.Top + 1 : area.Top, area.Left};
        // Rows are sorted, so this goes down to the first cell that holds something. Only the
        // leftmost column of the first range counts; if that is blank, its first place is asked.
        const auto column = book.Sheets[sheet].Columns.find(area.Left);
        if (column != book.Sheets[sheet].Columns.end())
            for (auto cell = column->second.lower_bound(first.Row);
                 cell != column->second.end() && cell->first <= area.Bottom; ++cell)
                if (!cell->second.IsEmpty()) {
                    first.Row = cell->first;
                    break;
                }
        return formatAt({sheet, first});
    }

    Moment ofCall(const Node& node) const {
        const auto name = FunctionName(node.Source.Body);
        const auto found = std::ranges::find(functions, std::string_view(name), &known::Function);
        if (found == std::end(functions)) return {};
        // No argument beyond the last can be asked. Without arguments count - 1 is -1, so that
        // TODAY() and even SUM() end at Gives.
        const int count = node.Children.size(), argument = std::min(found->Argument, count - 1);
        if (argument < 0) return found->Gives;
        auto kind = Read(node.Children[argument]);
        if (text::IsOneOf(name, givingOneOfMany))
            for (int next = argument + 1; next < count && !kind.Day && !kind.Hour; next++)
                kind = Read(node.Children[next]);
        return kind;
    }

    // A date less a date is a number of days, and a time times 24 a number of hours.
    Moment ofChain(const Node& node) const {
        auto kind = Read(node.Children[0]);
        for (const auto& next : std::span(node.Children).subspan(1)) {
            if (next.Sign != "+" && next.Sign != "-") return {};
            const auto other = Read(next);
            // With days on both sides =B1-A1 loses the day but keeps an hour: two cells of date
            // and time give [h]:mm, two plain dates nothing.
            const bool isSpan = next.Sign == "-" && kind.Day && other.Day;
            kind = {.Day = (kind.Day || other.Day) && !isSpan, .Hour = kind.Hour || other.Hour};
        }
        return kind;
    }

    const Workbook& book;
    const Place place;
    const std::function<Moment(Place)>& formatAt;
};

}  // namespace

std::string FormatOfResult(const Workbook& book, Place place, const std::function<Moment(Place)>& formatAt) {
    // The cell must exist and hold a formula; neither is checked. The text stays in a variable
    // because the tree points into it.
    const auto text = book.Sheets[place.Sheet].Find(place.At)->Formula->TextAt(place.At);
    const auto tree = ParseFormula(text);
    if (!tree) return "";
    const auto [day, hour] = reader(book, place, formatAt).Read(*tree);
    // A sum of hours may well be more than a day.
    return day ? hour ? "yyyy-mm-dd h:mm" : "yyyy-mm-dd" : hour ? "[h]:mm" : "";
}

}  // namespace xlsx
