// A workbook as the page draws it. Begin with ViewWorkbook.
#pragma once
#include "base/context.h"
#include "base/json/json.h"

namespace ui {

struct BorderLook {
    // In pixels, from 1 to 3 as borderLook sets it.
    int Width = 0;
    std::string Style;
    std::string Color;
};
// The color is the only part left out when empty; borderLook fills it with black when the file
// names none.
constexpr auto JsonFields(const BorderLook&) {
    return json::Fields{
        json::Field("w", &BorderLook::Width),
        json::Field("s", &BorderLook::Style),
        json::Field("c", &BorderLook::Color, json::WhenSet),
    };
}

// How a cell is drawn, in words that CSS knows. Defaults are left out of the JSON, so a plain look
// is an empty object.
struct CellLook {
    std::string Font;
    // In points; 0 if not given, which fitUnsizedColumns takes as 11.
    double Size = 0;
    bool Bold = false;
    bool Italic = false;
    bool Underline = false;
    bool Strike = false;
    // Like #00b050; empty for black as well as for no color.
    std::string Color;
    std::string Fill;
    // One of left, right, center, justify and fill, or empty for the page's own choice.
    std::string H;
    // Either top or center; empty for the rest.
    std::string V;
    bool Wrap = false;
    int Indent = 0;
    int Rotate = 0;
    std::optional<BorderLook> Top;
    std::optional<BorderLook> Right;
    std::optional<BorderLook> Bottom;
    std::optional<BorderLook> Left;
};
// LookTable tells looks apart by this JSON. A new member must be listed here too, or styles that
// differ only in it would share one look.
constexpr auto JsonFields(const CellLook&) {
    return json::Fields{
        json::Field("font", &CellLook::Font, json::WhenSet),
        json::Field("size", &CellLook::Size, json::WhenSet),
        json::Field("bold", &CellLook::Bold, json::WhenSet),
        json::Field("italic", &CellLook::Italic, json::WhenSet),
        json::Field("underline", &CellLook::Underline, json::WhenSet),
        json::Field("strike", &CellLook::Strike, json::WhenSet),
        json::Field("color", &CellLook::Color, json::WhenSet),
        json::Field("fill", &CellLook::Fill, json::WhenSet),
        json::Field("h", &CellLook::H, json::WhenSet),
        json::Field("v", &CellLook::V, json::WhenSet),
        json::Field("wrap", &CellLook::Wrap, json::WhenSet),
        json::Field("indent", &CellLook::Indent, json::WhenSet),
        json::Field("rotate", &CellLook::Rotate, json::WhenSet),
        json::Field("top", &CellLook::Top, json::WhenSet),
        json::Field("right", &CellLook::Right, json::WhenSet),
        json::Field("bottom", &CellLook::Bottom, json::WhenSet),
        json::Field("left", &CellLook::Left, json::WhenSet),
    };
}

// One listed cell. Empty cells with neither a formula nor a fill or border do not get this far.
struct CellView {
    // Counted from 1, so its width is at C - 1 in ColWidths.
    int C = 0;              // the column
    std::string T;          // the text as shown
    int S = 0;              // its place in Styles
    std::string K;          // "n" number, "b" truth value, "e" error value; empty for text
    std::string F;          // the formula
    bool Computed = false;  // here: the file has no result
};
// The style is left out when it is 0, so a cell without "s" has the first look, that of style 0.
constexpr auto JsonFields(const CellView&) {
    return json::Fields{
        json::Field("c", &CellView::C),
        json::Field("t", &CellView::T, json::WhenSet),
        json::Field("s", &CellView::S, json::WhenSet),
        json::Field("k", &CellView::K, json::WhenSet),
        json::Field("f", &CellView::F, json::WhenSet),
        json::Field("computed", &CellView::Computed, json::WhenSet),
    };
}

// Rows without listed cells are skipped, so R, counted from 1, is needed to place a row.
struct SheetRowView {
    int R = 0;
    std::vector<CellView> Cells;
};
constexpr auto JsonFields(const SheetRowView&) {
    return json::Fields{
        json::Field("r", &SheetRowView::R),
        json::Field("cells", &SheetRowView::Cells),
    };
}

struct SheetView {
    std::string Name;
    bool Hidden = false;
    // Both counts are those after the cut to the limits; Truncated tells whether something was
    // cut.
    int RowCount = 0;
    int ColCount = 0;
    bool Truncated = false;
    std::vector<double> ColWidths;  // pixels, like the heights; 0: hidden
    // For the rows that RowHeights does not list.
    double RowHeight = 0;
    // By row number, written as text because JSON names are strings; 0 means hidden.
    std::map<std::string, double> RowHeights;
    std::vector<SheetRowView> Rows;
    // Not cut to RowCount and ColCount, so an area may reach beyond what is shown.
    std::vector<std::vector<int>> Merges;  // top, left, bottom, right
    int FrozenRows = 0;
    int FrozenCols = 0;
    bool Gridlines = false;
    // The looks gathered up to and including this sheet. A number means the same look in all
    // sheets, but an earlier sheet's list may be shorter.
    std::vector<CellLook> Styles;
};
constexpr auto JsonFields(const SheetView&) {
    return json::Fields{
        json::Field("name", &SheetView::Name),
        json::Field("hidden", &SheetView::Hidden, json::WhenSet),
        json::Field("rowCount", &SheetView::RowCount),
        json::Field("colCount", &SheetView::ColCount),
        json::Field("truncated", &SheetView::Truncated, json::WhenSet),
        json::Field("colWidths", &SheetView::ColWidths),
        json::Field("rowHeight", &SheetView::RowHeight),
        json::Field("rowHeights", &SheetView::RowHeights, json::WhenSet),
        json::Field("rows", &SheetView::Rows, json::NullWhenEmpty),
        json::Field("merges", &SheetView::Merges, json::WhenSet),
        json::Field("frozenRows", &SheetView::FrozenRows, json::WhenSet),
        json::Field("frozenCols", &SheetView::FrozenCols, json::WhenSet),
        json::Field("gridlines", &SheetView::Gridlines),
        json::Field("styles", &SheetView::Styles),
    };
}

struct WorkbookView {
    std::vector<SheetView> Sheets;
    // How many results were worked out here because the file had none.
    int Computed = 0;
    // One text for each problem, 20 at most.
    std::vector<std::string> NotComputed;
};
constexpr auto JsonFields(const WorkbookView&) {
    return json::Fields{
        json::Field("sheets", &WorkbookView::Sheets, json::NullWhenEmpty),
        json::Field("computed", &WorkbookView::Computed, json::WhenSet),
        json::Field("notComputed", &WorkbookView::NotComputed, json::WhenSet),
    };
}

// Given both for a file too big to open and for a view that grows too big. The route answers 413
// when it measures the file itself, but 422 when this comes from ViewWorkbook.
inline constexpr base::ErrorKind ErrWorkbookTooLarge{
    "this workbook is too large to show here; open it in its app"};

// Fails if the file is too large or cannot be opened, if the view outgrows its limit, or if ctx
// ends. Takes the bytes by value so that they can be moved on to the reader.
base::Result<WorkbookView> ViewWorkbook(base::Context& ctx, std::string bytes);

}  // namespace ui
