/*
 * Opens a workbook, computes the results it lacks and lays out its sheets for drawing.
 * ViewWorkbook hands one viewer to all sheets in turn, so they share a table of looks and a count
 * of bytes. For each sheet, layoutOf settles the size and the widths first, then View lists the
 * cells within that size, and fitUnsizedColumns widens columns last, as it needs the listed texts
 * and looks.
 */
#include "desktop/ui/workspace/sheets/view.h"

#include <cmath>

#include "assistant/tools/formats/workbook_text.h"
#include "desktop/ui/workspace/sheets/looks.h"
#include "xlsx/calc/open.h"

namespace ui {
namespace {

constexpr int maxRows = 20'000, maxColumns = 400, maxCells = 500'000, maxNotes = 20;
constexpr std::size_t maxViewBytes = 512u << 20;  // a small file may name one long text in every cell
// Covers opening and calculating together, not the listing of cells.
constexpr std::chrono::seconds computingTime{4};

// A point is 1/72 inch and a CSS pixel 1/96, so 15 points give 20 pixels.
double pixels(double points) { return std::round(points * 96 / 72); }

SheetView layoutOf(const xlsx::Sheet& sheet) {
    SheetView view{.Name = sheet.Name,
                   .Hidden = sheet.Hidden,
                   .FrozenRows = sheet.Frozen.Row,
                   .FrozenCols = sheet.Frozen.Column,
                   .Gridlines = sheet.Gridlines};
    auto used = sheet.Extent();
    // The drawn area grows to hold the stated dimension and the merged areas, even where they have
    // no cells.
    const auto takeIn = [&](const xlsx::Area& area) {
        used = {std::max(used.Row, area.Bottom), std::max(used.Column, area.Right)};
    };
    if (sheet.Dimension) takeIn(*sheet.Dimension);
    for (const auto& area : sheet.Merges) {
        takeIn(area);
        view.Merges.push_back({area.Top, area.Left, area.Bottom, area.Right});
    }
    view.ColCount = std::min(used.Column, maxColumns);
    // The columns are cut first, because the rows allowed by maxCells depend on them. An empty
    // sheet has 0 columns, and max keeps the division valid.
    view.RowCount = std::min({used.Row, maxRows, maxCells / std::max(view.ColCount, 1)});
    view.Truncated = view.RowCount < used.Row || view.ColCount < used.Column;

    const auto height = sheet.RowHeight > 0 ? sheet.RowHeight : 15;
    view.RowHeight = pixels(height);
    // Only rows that differ from the sheet's usual height by more than 0.01 points are listed, and
    // hidden ones as 0.
    for (const auto& [row, settings] : sheet.Rows)
        if (row <= view.RowCount &&
            (settings.Hidden || (settings.Height > 0 && std::abs(settings.Height - height) > 0.01)))
            view.RowHeights[std::to_string(row)] = settings.Hidden ? 0 : pixels(settings.Height);
    for (int column = 1; column <= view.ColCount; column++) {
        const auto settings = sheet.ColumnAt(column);
        const auto width = settings.Width.value_or(sheet.ColumnWidth);
        // Widths are in characters of 7 pixels, plus 5 for padding: 8.43 gives 64.01 and so 64.
        // The negated test also catches a NaN.
        view.ColWidths.push_back(settings.Hidden || !(width > 0) ? 0 : std::floor(7 * width + 5));
    }
    return view;
}

void fitUnsizedColumns(const xlsx::Sheet& sheet, SheetView& view) {
    // A column counts as unsized if its width equals that of the sheet's last possible column, so
    // one setting spanning all columns does not count as a choice.
    const auto unsized = sheet.ColumnAt(xlsx::MaxColumn).Width.value_or(sheet.ColumnWidth);
    for (const auto& [row, cells] : view.Rows)
        for (auto cell = cells.begin(); cell != cells.end(); ++cell) {
            const auto column = sheet.ColumnAt(cell->C);
            const auto next = cell + 1;
            // Text may run over into the next column when no text is listed there; numbers, truth
            // values and errors may not. This relies on the cells being in column order.
            const bool spills =
                cell->K.empty() && (next == cells.end() || next->C != cell->C + 1 || next->T.empty());
            if (cell->T.empty() || spills || column.Hidden ||
                column.Width.value_or(sheet.ColumnWidth) != unsized)
                continue;
            const auto& look = view.Styles[cell->S];
            // About 7.4 pixels per character at 11 points, scaled by the font size. Twenty
            // characters at 22 points need 20 * 7.4 * 2 + 10 = 306; in bold that is 330.48, cut to
            // 320.
            const auto plain = tools::ShownWidth(cell->T) * 7.4 * (look.Size > 0 ? look.Size : 11) / 11 + 10;
            const auto needed = std::ceil(std::min(look.Bold ? plain * 1.08 : plain, 320.0));
            const xlsx::Position at{row, cell->C};
            auto& width = view.ColWidths[cell->C - 1];
            // Columns are only ever widened here. A cell in a merged area is passed over, since
            // its own column does not tell how much room it has.
            if (needed > width &&
                std::ranges::none_of(sheet.Merges, [&](const auto& area) { return area.Holds(at); }))
                width = needed;
        }
}

// Used for all sheets of one workbook, so maxViewBytes limits their sum. It keeps references to
// the book and the computed places, which must outlive it.
class viewer {
public:
    viewer(const xlsx::Workbook& book, const std::set<xlsx::Place>& computed)
        : book(book), computed(computed), looks(book.Styles) {}

    base::Result<SheetView> View(base::Context& ctx, int index) {
        const auto& sheet = book.Sheets[index];
        auto view = layoutOf(sheet);
        for (int row = 1; row <= view.RowCount; row++) {
            TRY(ctx.Check());
            SheetRowView listed{row};
            for (int column = 1; column <= view.ColCount; column++) {
                auto cell = cellAt({index, {row, column}});
                const auto& look = looks.Looks()[cell.S];
                const bool drawn = !look.Fill.empty() || look.Top || look.Right || look.Bottom || look.Left;
                // An empty cell is worth listing only if it has a fill or a border; a font alone
                // shows nothing.
                if (cell.T.empty() && cell.F.empty() && !drawn) continue;
                bytes += sizeof cell + cell.T.size() + cell.F.size();
                listed.Cells.push_back(std::move(cell));
            }
            // Checked after each row, so the count can pass the limit by one row at most before
            // the view is given up.
            if (bytes > maxViewBytes) return ErrWorkbookTooLarge;
            if (!listed.Cells.empty()) view.Rows.push_back(std::move(listed));
        }
        // Must come before fitUnsizedColumns, which looks up fonts in view.Styles. The copy holds
        // the looks of earlier sheets too, so the cells' numbers fit it.
        view.Styles = looks.Looks();
        bytes += view.Styles.size() * sizeof(CellLook);
        if (bytes > maxViewBytes) return ErrWorkbookTooLarge;
        fitUnsizedColumns(sheet, view);
        return view;
    }

private:
    CellView cellAt(xlsx::Place place) {
        const auto& sheet = book.Sheets[place.Sheet];
        // The style is asked of the sheet, not of the cell, so that a place without a cell still
        // gets its look.
        CellView view{.C = place.At.Column, .S = looks.Index(sheet.StyleAt(place.At))};
        const auto cell = sheet.Find(place.At);
        if (!cell) return view;
        const auto& value = cell->Stored;
        view.T = book.Shown(value, cell->Style);
        if (!view.T.empty())
            view.K = value.IsNumber() ? "n" : value.IsBool() ? "b" : value.IsFault() ? "e" : "";
        if (value.IsNumber() && book.Styles.FormatAt(cell->Style).IsGeneral())
            view.T = xlsx::GeneralNumber(value.Number());
        if (!cell->Formula) return view;
        view.F = cell->Formula->TextAt(place.At);
        view.Computed = computed.contains(place);
        // A formula still without a result shows itself, as in =FOO(), and has no kind, so it is
        // treated as text.
        if (value.IsBlank()) view.T = "=" + view.F;
        return view;
    }

    const xlsx::Workbook& book;
    const std::set<xlsx::Place>& computed;
    LookTable looks;
    std::size_t bytes = 0;
};

}  // namespace

base::Result<WorkbookView> ViewWorkbook(base::Context& ctx, std::string bytes) {
    if (bytes.size() > tools::MaxWorkbookBytes) return ErrWorkbookTooLarge;
    base::Context computing(ctx, computingTime);
    auto book = TRY(xlsx::OpenWorkbook(computing, std::move(bytes)));
    // Not under TRY: formulas that could not be computed become notes, and the workbook is still
    // shown.
    const auto done = xlsx::Calculate(computing, book, xlsx::Recalculate::Missing);

    WorkbookView view{.Computed = int(done.Computed.size())};
    for (const auto& problem : done.Problems | std::views::take(maxNotes))
        view.NotComputed.push_back(problem.Text());
    // Made after Calculate, so that the cells already hold the new results.
    viewer sheets(book, done.Computed);
    for (int index = 0; index < std::ssize(book.Sheets); index++)
        view.Sheets.push_back(TRY(sheets.View(ctx, index)));
    return view;
}

}  // namespace ui
