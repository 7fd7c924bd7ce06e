#include "assistant/tools/office/sheet_arguments.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <cmath>

#include "assistant/tools/formats/workbook_text.h"
#include "base/text.h"
#include "xlsx/calc/result_format.h"

namespace tools {
namespace {

using xlsx::Position;

constexpr std::size_t maxCells = 200'000, maxLooks = 2'000'000;
constexpr int rowsBeyondUse = 5000;

std::string plainReference(std::string_view written) {
    return text::Upper(text::ReplaceAll(text::Trim(written), "$", ""));
}

std::pair<std::string_view, std::string_view> endsOf(std::string_view range) {
    return text::Cut(range, ":").value_or(std::pair{range, range});
}

base::Result<std::string> resolveFormat(std::string_view written) {
    constexpr std::pair<std::string_view, std::string_view> presets[] = {
        {"integer", "#,##0"}, {"number", "#,##0.00"}, {"decimal", "#,##0.00"},
        {"percent", "0.0%"},  {"date", "yyyy-mm-dd"}, {"text", "@"}};
    written = text::Trim(written);
    if (written.empty()) return base::Error("a number format is empty");
    for (const auto& [word, code] : presets)
        if (text::EqualFold(word, written)) return std::string(code);
    return std::string(written);
}

// Whole columns have no rows.
base::Result<xlsx::Area> parseTarget(std::string_view written) {
    written = text::Trim(written);
    const auto [from, to] = endsOf(written);
    const auto first = xlsx::ParseCorner(from), last = xlsx::ParseCorner(to);
    if (!first || !last || !first->At.Column || !last->At.Column || !first->At.Row != !last->At.Row)
        return base::Error(text::Quote(written) + " is not a cell, range or column (B3, C2:E20, C or C:E)");
    return xlsx::Area::Between(first->At, last->At);
}

base::Result<xlsx::Area> cellsInUse(std::string_view written, xlsx::Area area, int usedRows) {
    area.Bottom = area.Top ? std::min(area.Bottom, std::max(usedRows, area.Top + rowsBeyondUse - 1))
                           : std::max(usedRows, 1);
    area.Top = std::max(area.Top, 1);
    if (double(area.Height()) * area.Width() > maxCells)
        return base::Error(text::Quote(text::Trim(written)) + " covers too many cells");
    return area;
}

// A spreadsheet keeps 15 digits, and would spoil the rest of a card number.
bool fitsNumber(std::string digits) {
    std::erase_if(digits, [](char c) { return c < '0' || c > '9'; });
    return digits.size() - std::min(digits.find_first_not_of('0'), digits.size()) <= 15;
}

class sheetPlan {
public:
    sheetPlan(xlsx::Workbook& book, xlsx::Sheet& sheet) : book(book), sheet(sheet), used(sheet.Extent()) {}

    base::Result<> SetCells(const SheetArgs& args) {
        for (const auto& [target, written] : args.Formats) {
            auto code = TRY(resolveFormat(written), "formats " + text::Quote(target));
            const bool isText = xlsx::NumberFormat(code).IsText();
            formats.emplace_back(target, TRY(parseTarget(target), "formats"), std::move(code), isText);
        }
        const auto start = text::Trim(args.Start).empty() || args.Rows.empty() ? "A1" : text::Trim(args.Start);
        const auto corner = TRY(xlsx::ParseCell(plainReference(start)), "start " + text::Quote(start));
        for (int row = 0; row < std::ssize(args.Rows); row++)
            for (int column = 0; column < std::ssize(args.Rows[row]); column++)
                TRY(setTypedCell({corner.Row + row, corner.Column + column}, args.Rows[row][column]));
        std::map<Position, const json::Value*> cells;  // from the top, since a list goes on as it began
        for (const auto& [name, value] : args.Cells)
            cells[TRY(xlsx::ParseCell(plainReference(name)), "cell " + text::Quote(name))] = &value;
        for (const auto& [at, value] : cells)
            TRY(value->is_null() ? sheet.SetValue(at, {}) : setTypedCell(at, *value));
        return {};
    }

    // Once the rows look as their list does.
    base::Result<> SetLooks(const SheetArgs& args, int headingRow) {
        // A column of dates or hours keeps its look.
        std::erase_if(looks, [&](const auto& look) {
            const auto& code = look.second.NumberFormat;
            const auto own = book.Styles.FormatAt(sheet.StyleAt(look.first)).Shows(),
                       typed = xlsx::NumberFormat(code).Shows();
            return (typed.Day || typed.Hour) && own.Day == typed.Day && (own.Hour || !typed.Hour) &&
                   !code.starts_with("[h]");
        });
        if (headingRow > 0) {
            TRY(xlsx::CheckPosition({std::min(headingRow, xlsx::MaxRow) + 1, 1}));
            TRY(mark({headingRow, 1, headingRow, used.Column}, [](auto& look) {
                look = {
                    .Bold = true, .Fill = "EEF1F5", .RuleBelow = "9AA4B2", .NumberFormat = look.NumberFormat};
            }));
            sheet.FreezeRows(headingRow);
        }
        for (const int row : args.BoldRows) {
            if (row < 1 || row > xlsx::MaxRow)
                return base::Error(fmt::format("bold_rows: {} is not a row number", row));
            TRY(mark({row, 1, row, std::max(used.Column, 1)}, [](auto& look) { look.Bold = true; }));
        }
        for (const auto& [target, cells, code, isText] : formats)
            TRY(mark(TRY(cellsInUse(target, cells, used.Row), "formats"),
                     [&](auto& look) { look.NumberFormat = code; }));
        return applyLooks();
    }

    std::vector<Position> NumberLike;  // cells that were given such a text

private:
    template <typename Change>
    base::Result<> mark(xlsx::Area area, Change change) {
        for (int row = area.Top; row <= area.Bottom; row++)
            for (int column = area.Left; column <= area.Right; column++) change(looks[{row, column}]);
        if (looks.size() > maxLooks) return base::Error("too many cells are formatted in one call");
        return {};
    }

    base::Result<> applyLooks() {
        std::map<std::pair<int, xlsx::StyleChange>, int> made;
        for (const auto& [at, look] : looks) {
            const auto [style, isNew] = made.try_emplace({sheet.StyleAt(at), look});
            if (isNew) style->second = TRY(book.Styles.Derive(sheet.StyleAt(at), look), xlsx::CellName(at));
            sheet.SetStyle(at, style->second);
        }
        return {};
    }

    bool hasTextFormat(Position at) const {
        const auto look = looks.find(at);
        return look != looks.end() && !look->second.NumberFormat.empty()
                   ? xlsx::NumberFormat(look->second.NumberFormat).IsText()
                   : book.Styles.FormatAt(sheet.StyleAt(at)).IsText();
    }
    // As it will be: a later format overrides an earlier one, and both the cell's own.
    bool isForText(Position at) const {
        for (const auto& format : formats | std::views::reverse)
            if (format.Cells.Holds({format.Cells.Top ? at.Row : 0, at.Column})) return format.IsText;
        const Position above{at.Row - 1, at.Column};
        const auto cell = sheet.Find(above);
        // A new row of a list of such numbers. A heading above it may be formatted as text, too.
        const bool goesOn = !sheet.Find(at) && cell && cell->Stored.IsText() &&
                            xlsx::NumberIn(cell->Stored.Text(), book.Calendar);
        return hasTextFormat(at) || (goesOn && hasTextFormat(above));
    }

    base::Result<> setTypedCell(Position at, const json::Value& value) {
        TRY(xlsx::CheckPosition(at));
        used = {std::max(used.Row, at.Row), std::max(used.Column, at.Column)};
        if (value.is_null()) return {};
        if (value.is_bool()) return sheet.SetValue(at, value.get_bool());
        if (value.is_string())
            return setTypedText(at, std::string(value.get_string().data(), value.get_string().size()));
        if (!value.is_number())
            return base::Error(fmt::format("{}: a cell is text, a number, true/false or null, not {}",
                                           xlsx::CellName(at), value.is_array() ? "a list" : "an object"));
        const auto number = value.to_number<double>();
        if (!std::isfinite(number))
            return base::Error(
                fmt::format("{}: {} is not a number a spreadsheet can hold", xlsx::CellName(at), number));
        return sheet.SetValue(at, number);
    }

    base::Result<> setTypedText(Position at, const std::string& typed) {
        static const RE2 plain(R"(-?(0|[1-9][0-9]*)(\.[0-9]+)?)"), percent(R"((-?[0-9]+(?:\.([0-9]+))?)%)"),
            date("[0-9]{4}-[0-9]{2}-[0-9]{2}([ T][0-9]{1,2}:[0-5][0-9](?::[0-5][0-9])?)?"),
            clock("([0-9]{1,4}):[0-5][0-9](:[0-5][0-9])?( ?[AaPp][Mm])?");
        if (typed.starts_with('=') && text::Trim(typed).size() > 1)
            return sheet.SetFormula(at, text::Trim(typed.substr(1)));
        if (typed.empty()) return sheet.SetValue(at, {});  // COUNTA would count a text without letters
        if (typed.starts_with('\'')) return sheet.SetValue(at, typed.substr(1));
        if (isForText(at)) {
            if (!hasTextFormat(at)) looks[at].NumberFormat = "@";
            if (IsNumberLike(typed, book.Calendar)) NumberLike.push_back(at);
            return sheet.SetValue(at, typed);
        }
        if (RE2::FullMatch(typed, plain) && fitsNumber(typed))
            return sheet.SetValue(at, text::Parse<double>(typed).value_or(0));
        if (std::string digits, decimals;
            RE2::FullMatch(typed, percent, &digits, &decimals) && fitsNumber(digits)) {
            looks[at].NumberFormat = decimals.empty() ? "0%" : "0." + std::string(decimals.size(), '0') + "%";
            return sheet.SetValue(at, text::Parse<double>(digits + "e-2").value_or(0));
        }
        std::string time, hour, seconds, half;
        const bool isDate = RE2::FullMatch(typed, date, &time),
                   isTime = RE2::FullMatch(typed, clock, &hour, &seconds, &half);
        const auto serial = isDate || isTime ? book.Calendar.Parse(typed) : std::nullopt;
        if (!serial) {
            if (IsNumberLike(typed, book.Calendar)) NumberLike.push_back(at);
            return sheet.SetValue(at, typed);
        }
        if (!isTime) {
            looks[at].NumberFormat = time.empty() ? "yyyy-mm-dd" : "yyyy-mm-dd hh:mm";
        } else {
            const auto hours = hour.size() == 2 && hour[0] == '0' ? "hh" : *serial < 1 ? "h" : "[h]";
            looks[at].NumberFormat =
                fmt::format("{}:mm{}{}", hours, seconds.empty() ? "" : ":ss", half.empty() ? "" : " AM/PM");
        }
        return sheet.SetValue(at, *serial);
    }

    struct format {
        std::string_view Target;
        xlsx::Area Cells;
        std::string Code;
        bool IsText;
    };

    xlsx::Workbook& book;
    xlsx::Sheet& sheet;
    std::vector<format> formats;
    Position used;
    std::map<Position, xlsx::StyleChange> looks;
};

base::Result<> setLayout(xlsx::Sheet& sheet, const SheetArgs& args) {
    for (const auto& [columns, width] : args.Widths) {
        const auto [from, to] = endsOf(text::Trim(columns));
        const auto first = xlsx::ParseColumn(from), last = xlsx::ParseColumn(to);
        if (!first || !last || width < 1 || width > 255)
            return base::Error(fmt::format("widths: {}: {} is not a column and a width from 1 to 255",
                                           text::Quote(columns), width));
        for (int column = std::min(*first, *last); column <= std::max(*first, *last); column++)
            sheet.SetWidth(column, width);
    }
    for (const auto& range : args.Merge) {
        const auto ends = text::Cut(text::Trim(range), ":");
        if (!ends) return base::Error(fmt::format("merge: {} is not a range like A1:D1", text::Quote(range)));
        const auto first = TRY(xlsx::ParseCell(ends->first), "merge " + text::Quote(range));
        const auto last = TRY(xlsx::ParseCell(ends->second), "merge " + text::Quote(range));
        sheet.Merge(xlsx::Area::Between(first, last));
    }
    return {};
}

base::Result<SheetArgs> parseSheet(const json::Value& sheet) {
    constexpr std::string_view keys[] = {"name",       "rows",      "start",  "cells", "formats",
                                         "header_row", "bold_rows", "widths", "merge"};
    if (sheet.is_object())
        for (const auto& member : sheet.get_object())
            if (!text::IsOneOf(text::Lower(member.key_c_str()), keys))
                return base::Error("unknown field " + text::Quote(member.key_c_str()));
    return json::Read<SheetArgs>(json::Write(sheet));
}

}  // namespace

base::Result<std::vector<SheetArgs>> ParseSheets(json::Value given) {
    if (given.is_string())
        given = TRY(json::Parse(given.get_string().c_str()), "sheets must be a list of sheets");
    if (given.is_object()) given = json::Array(1, given);
    if (!given.is_array() || given.get_array().empty())
        return base::Error(
            R"(sheets must list at least one sheet, e.g. [{"name": "Budget", "rows": [["Category", "Amount"], ["Rent", 1500]]}])");
    std::vector<SheetArgs> sheets;
    std::size_t cells = 0;
    for (const auto& one : given.get_array()) {
        auto sheet = parseSheet(one);
        if (!sheet)
            return base::Error(
                fmt::format("sheets: {} (a sheet has name, rows, start, cells, formats, header_row, bold_rows, "
                            "widths, merge)",
                            sheet.error().Text()));
        cells += sheet->Cells.size();
        for (const auto& row : sheet->Rows) cells += row.size();
        sheets.push_back(*std::move(sheet));
    }
    if (cells > maxCells)
        return base::Error(fmt::format("{} cells is more than one call writes ({})", cells, maxCells));
    return sheets;
}

// "007" is a name, "3-4" may be a score and "May 2026" a heading.
bool IsNumberLike(std::string_view typed, xlsx::Calendar calendar) {
    static const std::string
        minus = R"([-\x{2212}])",
        digits = R"(([0-9]+([,.'’ \x{A0}\x{2009}\x{202F}][0-9]{3})*|[0-9]{1,2}(,[0-9]{2})+,[0-9]{3}))"
                 R"(([.,][0-9]+)?)",
        money = R"((\p{Sc}|[Kk]r|Rs\.?|USD|EUR|GBP|CHF|JPY|CAD|AUD|SEK|NOK|DKK|PLN|INR|CNY))";
    // With blanks between, such names are telephone numbers.
    static const RE2 name(R"(0[0-9]+( [0-9]+)*|\+[0-9]{1,3}( [0-9]+){3,})"),
        shortDate("[0-9]{1,2}([-/][0-9]{1,2}){1,2}"), signs("[-+()0-9.,/%$ eE]+|.*[0-9]:[0-5][0-9].*"),
        // Without one of these it is a number, or a name such as 10.1.1.2. Banks put the minus behind it.
        grouped(R"([,'’\pL\p{Sc}\x{2212} \x{A0}\x{2009}\x{202F}]|[0-9][0-9]-$)"),
        amount("(" + minus + "|[+(])?(" + money + " ?" + minus + "?)?" + digits + minus + "?( ?(" + money +
               "|%|h|C[Rr]|D[Rr]))?\\)?"),
        dottedDate(R"([0-9]{1,2}\.[0-9]{1,2}\.[0-9]{4})");
    typed = text::Trim(typed);
    if (!fitsNumber(std::string(typed)) || RE2::FullMatch(typed, name) || RE2::FullMatch(typed, shortDate))
        return false;
    return RE2::FullMatch(typed, dottedDate) ||
           (RE2::PartialMatch(typed, grouped) && RE2::FullMatch(typed, amount)) ||
           (RE2::FullMatch(typed, signs) && xlsx::NumberIn(typed, calendar));
}

base::Result<Applied> ApplySheets(xlsx::Workbook& book, const std::vector<SheetChange>& changes) {
    Applied applied;
    std::vector<sheetPlan> plans;
    const auto step = [&](const SheetChange& change) {
        return "sheet " + text::Quote(book.Sheets[change.Sheet].Name);
    };
    for (const auto& change : changes) {
        auto& plan = plans.emplace_back(book, book.Sheets[change.Sheet]);
        TRY(plan.SetCells(*change.Args), step(change));
    }
    if (!std::ranges::all_of(changes, &SheetChange::IsNew)) {
        applied.Below = TRY(book.GrowTables());
        TRY(book.FollowRows());
        TRY(book.FollowHeadings());
    }
    for (std::size_t at = 0; at < changes.size(); at++) {
        const auto& [index, isNew, args] = changes[at];
        TRY(plans[at].SetLooks(*args, args->HeaderRow.value_or(isNew && !args->Rows.empty())),
            step(changes[at]));
        TRY(setLayout(book.Sheets[index], *args), step(changes[at]));
        for (const auto cell : plans[at].NumberLike)
            if (book.Sheets[index].Find(cell)->Stored.IsText()) applied.NumberLike.push_back({index, cell});
    }
    return applied;
}

base::Result<> FormatFormulas(xlsx::Workbook& book, const std::vector<int>& sheets) {
    // A timesheet's days to come are empty below those that have their hours.
    constexpr int daysToCome = 31;
    const auto formatAt = [&](xlsx::Place place) {
        const auto& sheet = book.Sheets[place.Sheet];
        const auto isEmpty = [&](Position at) {
            const auto cell = sheet.Find(at);
            return !cell || cell->IsEmpty();
        };
        const int first = std::max(place.At.Row - daysToCome, 1);
        auto above = place.At;
        while (above.Row > first && isEmpty(above)) above.Row--;
        if (above.Row == 1 || isEmpty({above.Row - 1, above.Column})) above = place.At;  // hours as headings
        const auto own = book.Styles.FormatAt(sheet.StyleAt(place.At)).Shows(),
                   continued = book.Styles.FormatAt(sheet.StyleAt(above)).Shows();
        return own.Day || own.Hour || continued.Day ? own : continued;
    };
    std::map<std::pair<int, std::string>, int> made;
    bool any = true;
    for (int round = 0; any && round < 3; round++) {  // a formula may read one that comes later
        any = false;
        for (const int index : sheets) {
            auto& sheet = book.Sheets[index];
            for (const auto& [at, was] : sheet.Edited) {
                const auto cell = sheet.Find(at);
                if (!cell || !cell->Formula || !book.Styles.FormatAt(cell->Style).IsGeneral()) continue;
                const auto format = xlsx::FormatOfResult(book, {index, at}, formatAt);
                if (format.empty()) continue;
                const auto [style, isNew] = made.try_emplace({cell->Style, format});
                if (isNew)
                    style->second =
                        TRY(book.Styles.Derive(cell->Style, {.NumberFormat = format}), xlsx::CellName(at));
                sheet.SetStyle(at, style->second);
                any = true;
            }
        }
    }
    return {};
}

void FitColumns(const xlsx::Workbook& book, xlsx::Sheet& sheet) {
    for (const auto& [column, cells] : sheet.Columns) {
        if (sheet.NewWidths.contains(column)) continue;
        int longest = 0;
        for (const auto& [row, cell] : cells) {
            const int width = ShownWidth(book.Shown(cell.Stored, cell.Style));
            const Position at{row, column};
            if (width > longest &&
                std::ranges::none_of(sheet.Merges, [&](const auto& area) { return area.Holds(at); }))
                longest = width;
        }
        if (longest > 0) sheet.SetWidth(column, std::clamp(longest + 2, 8, 50));
    }
}

}  // namespace tools
