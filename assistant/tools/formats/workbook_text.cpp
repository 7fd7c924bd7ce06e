#include "assistant/tools/formats/workbook_text.h"

#include <fmt/format.h>

#include "base/text.h"
#include "base/text_forms.h"
#include "xlsx/calc/open.h"
#include "xlsx/formula.h"

namespace tools {
namespace {

using xlsx::CellName;

constexpr int maxRows = 100, maxColumns = 26, maxFormulaLines = 60;
constexpr std::size_t maxCellRunes = 40, maxTextBytes = 100'000;
constexpr std::chrono::seconds computingTime{20};

struct formulaAt {
    int Column, Row;
    std::string Formula;
    auto operator<=>(const formulaAt&) const = default;

    bool Continues(const formulaAt& first, int distance) const {
        return Column == first.Column && Row == first.Row + distance &&
               Formula == xlsx::Shifted(first.Formula, distance, 0);
    }
};

std::string tableCell(std::string_view shown) {
    std::string cell;
    for (const auto word : text::Words(shown))
        cell += (cell.empty() ? "" : " ") + text::ReplaceAll(word, "|", "\\|");
    return text::Fit(cell, maxCellRunes);
}

std::string formulaList(std::vector<formulaAt> formulas) {
    std::ranges::sort(formulas);
    std::string out = formulas.empty() ? "" : "Formulas:\n";
    for (std::size_t at = 0, lines = 0; at < formulas.size(); lines++) {
        if (lines == maxFormulaLines)
            return out + fmt::format("… and {} more formula cells\n", formulas.size() - at);
        const auto& first = formulas[at];
        int run = 1;
        while (at + run < formulas.size() && formulas[at + run].Continues(first, run)) run++;
        const auto name = CellName({first.Row, first.Column});
        out += run == 1 ? fmt::format("- {} ={}\n", name, first.Formula)
                        : fmt::format("- {}:{} ={} (row by row)\n", name,
                                      CellName({first.Row + run - 1, first.Column}), first.Formula);
        at += run;
    }
    return out;
}

struct lines {
    std::vector<int> Rows, Columns;
};

std::vector<int> numbers(int first, int last) {
    std::vector<int> all;
    for (int number = first; number <= last; number++) all.push_back(number);
    return all;
}

// With the headings, and with as many columns as there is room for.
lines linesAround(const xlsx::Sheet& sheet, xlsx::Position extent, const std::vector<xlsx::Position>& cells) {
    constexpr int near = 2, mostHeadings = 3;
    std::set<int> rows, columns{1};
    for (int row = 1; row <= std::clamp(sheet.Frozen.Row, 1, mostHeadings); row++) rows.insert(row);
    for (const auto at : cells) {
        for (int row = std::max(at.Row - near, 1); row <= std::min(at.Row + near, extent.Row); row++)
            if (std::ssize(rows) < maxRows) rows.insert(row);
        if (std::ssize(columns) < maxColumns && at.Column <= extent.Column) columns.insert(at.Column);
    }
    for (int column = 1; column <= extent.Column && std::ssize(columns) < maxColumns; column++)
        columns.insert(column);
    return {{rows.begin(), rows.end()}, {columns.begin(), columns.end()}};
}

std::vector<std::string> runsOf(const std::vector<int>& numbers, const std::function<bool(int)>& belongs,
                                const std::function<std::string(int)>& nameOf) {
    std::vector<std::pair<int, int>> runs;
    for (const int number : numbers) {
        if (!belongs(number)) continue;
        if (runs.empty() || runs.back().second != number - 1) runs.emplace_back(number, number);
        runs.back().second = number;
    }
    std::vector<std::string> names;
    for (const auto& [first, last] : runs) names.push_back(nameOf(first) + ":" + nameOf(last));
    return names;
}

// By a filter, or by hand.
std::string hiddenAmong(const xlsx::Sheet& sheet, const lines& shown) {
    const auto isHidden = [&](int row) {
        const auto settings = sheet.Rows.find(row);
        return settings != sheet.Rows.end() && settings->second.Hidden;
    };
    auto hidden = runsOf(shown.Rows, isHidden, [](int row) { return std::to_string(row); });
    std::ranges::move(
        runsOf(
            shown.Columns, [&](int column) { return sheet.ColumnAt(column).Hidden; }, xlsx::ColumnName),
        std::back_inserter(hidden));
    return hidden.empty() ? "" : fmt::format("(hidden from the person: {})\n", text::Join(hidden, ", "));
}

std::string sheetNames(const xlsx::Workbook& book, std::size_t from = 0) {
    std::vector<std::string> names;
    for (; from < book.Sheets.size(); from++) names.push_back(book.Sheets[from].Name);
    return text::Join(names, ", ");
}

}  // namespace

bool IsWorkbookPath(std::string_view path) {
    constexpr std::string_view extensions[] = {".xlsx", ".xlsm", ".xltx", ".xltm"};
    return text::IsOneOf(text::Lower(files::Extension(path)), extensions);
}

base::Result<std::string> ReadWorkbookFile(const std::string& workingDir, std::string_view path, Reach reach) {
    if (text::EqualFold(files::Extension(path), ".xls"))
        return base::Error(fmt::format(
            "{} is the old binary Excel format, which this tool does not open; save it as .xlsx first", path));
    if (!IsWorkbookPath(path))
        return base::Error(fmt::format("{} is not an .xlsx workbook (for a .csv, use read and write)", path));
    const auto file = TRY(OpenRegularFile(workingDir, path, reach));
    if (file.Info.Size > MaxWorkbookBytes)
        return base::Error(fmt::format("{} is too large to open here ({} MB)", path, file.Info.Size >> 20));
    return ReadAllWithinLimit(file.File.Number(), MaxWorkbookBytes);
}

base::Result<xlsx::Area> ParseWindow(std::string_view range) {
    const auto cleaned = text::Upper(text::ReplaceAll(text::Trim(range), "$", ""));
    const auto ends = text::Cut(cleaned, ":");
    const auto first = TRY(xlsx::ParseCell(ends ? ends->first : cleaned), "range " + text::Quote(cleaned));
    const auto last = TRY(xlsx::ParseCell(ends ? ends->second : cleaned), "range " + text::Quote(cleaned));
    return xlsx::Area::Between(first, last);
}

std::string RenderSheet(const xlsx::Workbook& book, int index, const RenderOptions& options) {
    const auto& sheet = book.Sheets[index];
    const auto extent = sheet.Extent();
    if (extent.Row == 0) return fmt::format("## {}\n(empty)\n", sheet.Name);
    const auto window = options.Window.value_or(xlsx::Area{1, 1, xlsx::MaxRow, xlsx::MaxColumn});
    const int height = std::min(extent.Row, window.Bottom), width = std::min(extent.Column, window.Right);
    const int bottom = std::clamp(height, window.Top, window.Top + maxRows - 1);
    const int right = std::clamp(width, window.Left, window.Left + maxColumns - 1);
    const bool isCut = height > bottom || width > right;
    const auto shown = isCut && !options.Around.empty()
                           ? linesAround(sheet, extent, options.Around)
                           : lines{numbers(window.Top, bottom), numbers(window.Left, right)};

    std::string out = fmt::format("## {} (A1:{})\n| |", sheet.Name, CellName(extent)), rule = "\n|---|";
    for (const int column : shown.Columns) {
        out += fmt::format(" {} |", xlsx::ColumnName(column));
        rule += "---|";
    }
    out += rule + "\n";
    std::vector<formulaAt> formulas;
    const auto shownAt = [&](xlsx::Position at) -> std::string {
        const auto cell = sheet.Find(at);
        if (!cell) return "";
        const bool calculated = cell->Formula || sheet.Filled.contains(at);
        if (!calculated || !options.Calculator) return tableCell(book.Shown(cell->Stored, cell->Style));
        if (cell->Formula) formulas.push_back({at.Column, at.Row, cell->Formula->TextAt(at)});
        const auto result = options.Calculator->Compute({index, at});
        return result ? tableCell(book.Shown(*result, cell->Style)) : "(not computed)";  // and not empty
    };
    for (int last = 0; const int row : shown.Rows) {
        if (last > 0 && row > last + 1) out += "| … |\n";
        last = row;
        out += fmt::format("| {} |", row);
        for (const int column : shown.Columns) {
            const auto text = shownAt({row, column});
            out += text.empty() ? " |" : " " + text + " |";
        }
        out += '\n';
    }
    out += hiddenAmong(sheet, shown);
    for (const auto& [at, note] : sheet.Notes)
        if (window.Holds(at) && options.Around.empty())
            out += fmt::format("(note at {}: {})\n", CellName(at), text::OneLine(note));
    if (isCut && !options.Around.empty())
        return out + "(the rows around the changes: read others with a range)\n";
    if (height > bottom)
        out += fmt::format("({} more rows: read with range {}:{})\n", height - bottom,
                           CellName({bottom + 1, window.Left}),
                           CellName({std::min(bottom + maxRows, height), right}));
    if (width > right)
        out += fmt::format("(columns past {} not shown: read with a range)\n", xlsx::ColumnName(right));
    return out + formulaList(std::move(formulas));
}

base::Result<std::string> DescribeWorkbook(base::Context& ctx, std::string_view name, std::string bytes,
                                           std::string_view sheet, std::optional<xlsx::Area> window) {
    base::Context computing(ctx, computingTime);
    auto book = TRY(xlsx::OpenWorkbook(computing, std::move(bytes)), name);
    const int first = sheet.empty() ? 0 : book.FindSheet(sheet).value_or(-1);
    const int end = sheet.empty() ? book.Sheets.size() : first + 1;
    if (first < 0)
        return base::Error(
            fmt::format("{} has no sheet {}; its sheets are {}", name, text::Quote(sheet), sheetNames(book)));
    std::optional<xlsx::Calculator> calculator(std::in_place, computing, book, xlsx::Recalculate::Missing);
    if (!calculator->FindSpilling().empty()) {  // the program that made the file left that to the applications
        xlsx::Calculate(computing, book, xlsx::Recalculate::Missing);
        calculator.emplace(computing, book, xlsx::Recalculate::Missing);
    }
    auto out = fmt::format("{}: {}.\n", name, SheetList(book));
    for (int index = first; index < end; index++) {
        TRY(ctx.Check());
        if (out.size() > maxTextBytes)
            return out + fmt::format("\n({} not shown: read with sheet)", sheetNames(book, index));
        out += "\n" + RenderSheet(book, index, {.Window = window, .Calculator = &*calculator});
    }
    out.pop_back();
    return out + OldNumbers(book);
}

std::string OldNumbers(const xlsx::Workbook& book) {
    constexpr std::size_t mostFrozen = 20;
    std::vector<std::string> pivots, frozen;
    for (const auto& sheet : book.Sheets) {
        if (std::ranges::any_of(sheet.Pivots, &xlsx::Pivot::IsOld)) pivots.push_back(sheet.Name);
        for (const auto& [at, cell] : sheet.Cells())
            // The cells beside it, which show more of its result, say "COMPUTED_VALUE".
            if (cell->Formula && cell->Formula->Source->contains("__xludf.DUMMYFUNCTION(") &&
                !cell->Formula->Source->contains("COMPUTED_VALUE"))
                frozen.push_back(fmt::format("{}!{}", sheet.Name, CellName(at)));
    }
    std::string out;
    if (!pivots.empty())
        out += fmt::format(
            "\n\nThe pivot tables on {} show numbers from before the last change, and so do formulas that read "
            "them: Excel renews them when it opens the file. Until then, work totals out from the data.",
            text::Join(pivots, ", "));
    if (!frozen.empty()) {
        const auto more = frozen.size() > mostFrozen ? frozen.size() - mostFrozen : 0;
        frozen.resize(frozen.size() - more);
        out += fmt::format(
            "\n\nFrozen at what Google Sheets showed when it exported the file: {}{}. Only there are such "
            "formulas "
            "calculated, so nothing that changes here reaches them: work their results out from the data.",
            text::Join(frozen, ", "), more ? fmt::format(" and {} more", more) : "");
    }
    return out;
}

std::string SheetList(const xlsx::Workbook& book) {
    return fmt::format("{} {} ({})", book.Sheets.size(), book.Sheets.size() == 1 ? "sheet" : "sheets",
                       sheetNames(book));
}

int ShownWidth(std::string_view shown) {
    constexpr std::pair<char32_t, char32_t> wide[] = {{0x1100, 0x115F}, {0x2E80, 0xA4CF},   {0xAC00, 0xD7A3},
                                                      {0xF900, 0xFAFF}, {0xFE30, 0xFE4F},   {0xFF00, 0xFF60},
                                                      {0xFFE0, 0xFFE6}, {0x1F300, 0x10FFFF}};
    int width = 0;
    while (!shown.empty()) {
        const auto rune = text::FirstRune(shown);
        width += 1 + std::ranges::any_of(
                         wide, [&](auto run) { return rune.Value >= run.first && rune.Value <= run.second; });
        shown.remove_prefix(rune.Size);
    }
    return width;
}

}  // namespace tools
