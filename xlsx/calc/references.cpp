/*
 * Turns references as they are written in formulas into ranges of cells, and combines such ranges.
 * CellsRead picks the way by the kind of token: ordinary references are looked up by sheet, table
 * references by table and then by the words in their brackets. What can't be resolved comes back
 * as an error value inside the Operand, so callers have to look for a fault before they use the
 * ranges. TokensRead serves those who want to know which cells a formula depends on, and leaves
 * out references of which only the position matters.
 */
#include "xlsx/calc/references.h"

#include "base/text.h"
#include "xlsx/calc/functions.h"

namespace xlsx {
namespace {

// The limit for a union, which would otherwise grow with each "," applied to it.
constexpr std::size_t maxRanges = 10'000;

// The words in the innermost brackets; "@" is short for "#This Row".
std::vector<std::string> specifiers(std::string_view brackets) {
    std::vector<std::string> words;
    // Has a value only while a word is being read. "[[#This Row],[Price]]" thus gives "#this row"
    // and "price", and the outer brackets add nothing.
    std::optional<std::string> word;
    for (std::size_t at = 0; at < brackets.size(); at++) {
        const char c = brackets[at];
        if (c == '[') {
            word = "";
        } else if (c == '@' && at == 1) {
            // Only directly behind the first bracket. The word goes on being read, so "[@Price]"
            // gives "#this row" and then "price".
            words.push_back("#this row");
        } else if (c == ']') {
            if (word && !word->empty()) words.push_back(Folded(*word));
            word.reset();
        } else if (c == ',' && !word) {
            word = "";  // some programs write [[#This Row],Price]
        } else if (word) {
            *word += brackets[c == '\'' && at + 1 < brackets.size() ? ++at : at];
        }
    }
    return words;
}

Operand partOf(const Table& table, int sheet, std::string_view brackets, int ownRow) {
    const auto& all = table.Area;
    // For a table in rows 1 to 10 with one header and one total row the data are rows 2 to 9.
    // Without a total row the band of totals becomes 11 to 10, which marks it as empty.
    const int top = all.Top + table.HeaderRows, bottom = all.Bottom - table.TotalRows;
    const std::map<std::string_view, std::pair<int, int>> bands = {
        {"#all", {all.Top, all.Bottom}},  {"#data", {top, bottom}},
        {"#headers", {all.Top, top - 1}}, {"#totals", {bottom + 1, all.Bottom}},
        {"#this row", {ownRow, ownRow}},
    };
    std::vector<int> rows, columns;
    for (const auto& word : specifiers(brackets)) {
        // The formula has to stand beside the data or the totals; from a header or from outside
        // the table there is no such row.
        if (word == "#this row" && (ownRow < top || ownRow > all.Bottom)) return Fault::Value;
        const auto column = std::ranges::find(table.Columns, word, Folded);
        if (const auto band = bands.find(word); band != bands.end()) {
            // An empty band adds no rows, so data and totals asked for together give the data
            // alone when there are no totals.
            if (band->second.first > band->second.second) continue;
            rows.insert(rows.end(), {band->second.first, band->second.second});
        } else if (column != table.Columns.end()) {
            columns.push_back(all.Left + (column - table.Columns.begin()));
        } else {
            return Fault::Reference;
        }
    }
    // Here "[#" tells a reference that asked only for empty bands, which is an error, from one
    // that named no band and means the data.
    if (rows.empty() && (top > bottom || brackets.contains("[#"))) return Fault::Reference;
    if (rows.empty()) rows = {top, bottom};
    if (columns.empty()) columns = {all.Left, all.Right};
    // The smallest area around all that was named: from "[[Jan]:[Mar]]" come two columns, and
    // those between them belong to it too.
    return Range{
        sheet,
        {std::ranges::min(rows), std::ranges::min(columns), std::ranges::max(rows), std::ranges::max(columns)}};
}

// The number after "r" or "c": 0 when the letter is missing, below 0 when the number is wrong.
int takeAxis(std::string_view& text, char letter, int own) {
    if (!text.starts_with(letter)) return 0;
    // Reads up to the "c" that starts the column: of "r[-1]c2" it takes "[-1]" and leaves "c2" for
    // the next call.
    const auto written = text.substr(1, text.find('c', 1) - 1);
    text.remove_prefix(1 + written.size());
    const bool relative = written.starts_with('[') && written.ends_with(']');
    const auto number = text::Parse<int>(relative ? written.substr(1, written.size() - 2) : written);
    if (written.empty()) return own;
    // The upper limit also keeps the sum below from overflowing.
    if (!number || *number > MaxRow) return -1;
    const int place = relative ? own + *number : *number;
    // Seen from row 3, "[-1]" gives 2, while "[-3]" gives 0 and is wrong, as rows and columns
    // count from 1.
    return place > 0 ? place : -1;
}

}  // namespace

std::string FromR1C1(std::string_view reference, Position from) {
    // The sheet keeps its spelling; only the cells are folded. Without "!" this part is empty.
    const auto sheet = reference.substr(0, reference.rfind('!') + 1);
    const auto cells = Folded(reference.substr(sheet.size()));
    const auto [first, last] =
        text::Cut(cells, ":").value_or(std::pair<std::string_view, std::string_view>(cells, cells));
    std::vector<std::string> corners;
    for (auto corner : {first, last}) {
        const int row = takeAxis(corner, 'r', from.Row), column = takeAxis(corner, 'c', from.Column);
        // Text left over after both axes means that this is no such reference, and the result is
        // empty.
        if (!corner.empty() || row < 0 || column < 0) return "";
        // A single corner is used twice: "r2c3" becomes "C2:C2". Without a row only the column's
        // letters remain, so "c2" becomes "B:B".
        corners.push_back(ColumnName(column) + (row ? std::to_string(row) : ""));
    }
    return std::string(sheet) + text::Join(corners, ":");
}

Operand CellsNamed(const Workbook& book, const Token& reference, int ownSheet) {
    // Takes for granted that the body is an area, so only tokens of kind Reference may come here.
    const auto area = *ParseArea(reference.Body);
    if (reference.Prefix.empty()) return Range{ownSheet, area};
    const auto name = reference.SheetName();
    const auto ends = text::Cut(name, ":");
    const auto first = book.FindSheet(ends ? ends->first : name);
    const auto last = ends ? book.FindSheet(ends->second) : first;
    if (!first || !last) return Fault::Reference;
    Operand cells;
    // A run such as Jan:Mar!A1 may name its ends in either order; each sheet between them gives a
    // range of its own.
    for (int sheet = std::min(*first, *last); sheet <= std::max(*first, *last); sheet++)
        cells.Ranges.push_back({sheet, area});
    return cells;
}

Operand TableCellsNamed(const Workbook& book, std::string_view reference, Place from) {
    // Empty for "[@Price]", which means the table around the formula's own cell. A name without
    // brackets gives all columns of the data.
    const auto name = reference.substr(0, reference.find('['));
    for (int sheet = 0; sheet < std::ssize(book.Sheets); sheet++)
        for (const auto& table : book.Sheets[sheet].Tables)
            if (name.empty() ? sheet == from.Sheet && table.Area.Holds(from.At)
                             : Folded(table.Name) == Folded(name))
                return partOf(table, sheet, reference.substr(name.size()), from.At.Row);
    return Fault::Name;
}

const DefinedName* FindName(const Workbook& book, const Token& name, int ownSheet) {
    // An unknown sheet becomes -1, so that only names of the whole workbook can still be found.
    const int sheet = name.Prefix.empty() ? ownSheet : book.FindSheet(name.SheetName()).value_or(-1);
    const auto wanted = Folded(name.Body);
    const DefinedName* found = nullptr;
    for (const auto& defined : book.Names) {
        if (defined.Name.size() != name.Body.size() || Folded(defined.Name) != wanted) continue;
        // A name of the sheet itself wins at once; one of the whole workbook is kept only in case
        // none follows.
        if (defined.Sheet == sheet) return &defined;
        if (defined.Sheet < 0) found = &defined;
    }
    return found;
}

std::vector<Token> TokensRead(std::string_view formula, Reads which) {
    constexpr std::string_view measuring[] = {"ROW", "ROWS", "COLUMN", "COLUMNS"};
    auto tokens = Tokenize(formula);
    // Must come first: functionAt counts tokens, and a space would shift its distances.
    std::erase_if(tokens, [](const Token& token) { return token.Is == Token::Kind::Space; });
    const auto functionAt = [&](std::size_t before, std::size_t at) {
        const bool opens = at >= before && tokens[at - before].Is == Token::Kind::Function;
        return opens ? FunctionName(tokens[at - before].Body) : "";
    };
    const auto isRead = [&](std::size_t at) {
        // Whether the reference is a whole argument. In ROW(A1) it is, with the function two
        // tokens before; in ROW(A1+1) it isn't.
        const bool alone = at + 1 < tokens.size() && (tokens[at + 1].Body == "," || tokens[at + 1].Body == ")");
        const auto name = alone ? functionAt(2, at) : "";
        if (which == Reads::Perhaps) return !text::IsOneOf(name, measuring);
        // The second argument of CELL stands four tokens behind the name: "(", the first argument
        // and "," come between.
        if (functionAt(4, at) == "CELL") return false;
        const auto function = name.empty() ? nullptr : FindFunction(name);
        return !function || function->Takes(0) != 'p';
    };
    for (auto at = tokens.size(); at-- > 0;)  // from the end, so that what stands before is still there
        if (tokens[at].Is == Token::Kind::Reference && !isRead(at)) tokens.erase(tokens.begin() + at);
    return tokens;
}

Operand CellsRead(const Workbook& book, const Token& token, Place from) {
    if (token.Is == Token::Kind::Reference) return CellsNamed(book, token, from.Sheet);
    // A name that isn't defined may be a table written without brackets. A defined one gives no
    // ranges here.
    if (token.Is == Token::Kind::Table || (token.Is == Token::Kind::Name && !FindName(book, token, from.Sheet)))
        return TableCellsNamed(book, token.Body, from);
    return {};
}

Operand CombineRanges(const Operand& a, char sign, const Operand& b) {
    // Both sides must be cells. An error value on either side is passed on, that of the left one
    // first.
    for (const auto side : {&a, &b})
        if (side->Ranges.empty()) return side->Scalar.IsFault() ? side->Scalar.Fault() : Fault::Value;
    if (sign == ',') {
        // Ranges are appended as they are, so cells named twice are in the union twice.
        auto both = a;
        both.Ranges.insert(both.Ranges.end(), b.Ranges.begin(), b.Ranges.end());
        return both.Ranges.size() <= maxRanges ? both : Operand(Fault::Value);
    }
    // The two remaining operators work on the first range of each side.
    const auto& [sheet, x] = a.Ranges[0];
    const auto& y = b.Ranges[0].Area;
    if (sheet != b.Ranges[0].Sheet) return Fault::Value;
    using std::max, std::min;
    // The smallest area around both: B2 and A5 give A2:B5. The last case is the intersection,
    // where A1:C3 and B2:D4 give B2:C3.
    if (sign == ':')
        return Range{sheet,
                     {min(x.Top, y.Top), min(x.Left, y.Left), max(x.Bottom, y.Bottom), max(x.Right, y.Right)}};
    if (!x.Meets(y)) return Fault::Null;
    return Range{sheet,
                 {max(x.Top, y.Top), max(x.Left, y.Left), min(x.Bottom, y.Bottom), min(x.Right, y.Right)}};
}

}  // namespace xlsx
