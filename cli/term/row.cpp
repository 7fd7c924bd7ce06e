/*
 * Builds rows of styled text, folds and cuts them to a width in columns, and turns them into
 * terminal output. Text comes in through Row::Add, which makes it visible, measures it and gathers
 * it in spans of one style. Wrap, Break and Cut take a row apart into cells, choose how many fit
 * and join those again with rowOf. Cells only point into the spans of their row, so that row must
 * stay alive and unchanged meanwhile. Write comes last and adds the escapes for the styles.
 */
#include "cli/term/row.h"

#include <fmt/format.h>

#include <algorithm>
#include <span>

#include "base/text.h"
#include "cli/term/character.h"

namespace cli::term {
namespace {

constexpr int tabStop = 4;

// Such a character is one byte and one column. Bytes of longer characters fail one of the two
// tests, whether char is signed or not.
bool isPlain(char c) { return c >= ' ' && c < 0x7f; }

// These make a terminal show the text in another order than the one in which a shell would read it.
bool turnsText(char32_t rune) {
    return (rune >= 0x202A && rune <= 0x202E) || (rune >= 0x2066 && rune <= 0x2069);
}

std::string visible(std::string_view text) {
    std::string out;
    while (!text.empty()) {
        const auto first = text::FirstRune(text);
        if (first.Value == '\n')
            out += "^J";
        else if (turnsText(first.Value))
            out += fmt::format("\\u{:04x}", static_cast<unsigned>(first.Value));
        else
            out += text::Visible(text.substr(0, first.Size));
        text.remove_prefix(first.Size);
    }
    return out;
}

// One character of a row.
struct cell {
    std::string_view Text;
    int Width;
    term::Style Style;

    bool IsBlank() const { return Text == " "; }
};

cell firstCell(std::string_view shown, Style style) {
    if (isPlain(shown[0]) && (shown.size() == 1 || isPlain(shown[1]))) return {shown.substr(0, 1), 1, style};
    const auto character = text::FirstCharacter(shown);
    return {character, NewCharacter(std::string(character)).Width, style};
}

int shownWidth(std::string_view shown) {
    int width = 0;
    while (!shown.empty()) {
        const auto first = firstCell(shown, {});
        width += first.Width;
        shown.remove_prefix(first.Text.size());
    }
    return width;
}

std::vector<cell> cellsOf(const Row& row) {
    std::vector<cell> cells;
    cells.reserve(static_cast<std::size_t>(row.Width()));
    for (const auto& span : row.Spans())
        for (std::string_view rest = span.Text; !rest.empty(); rest.remove_prefix(cells.back().Text.size()))
            cells.push_back(firstCell(rest, span.Style));
    return cells;
}

// Neighbouring cells of one style lie side by side in one span.
Row rowOf(std::span<const cell> cells) {
    Row row;
    while (!cells.empty()) {
        std::size_t count = 0, bytes = 0;
        while (count < cells.size() && cells[count].Style == cells[0].Style)
            bytes += cells[count++].Text.size();
        // One view over the whole run, which works only because the cells are neighbours from one
        // row, and because Add keeps text of one style in one span.
        row.Add({cells[0].Text.data(), bytes}, cells[0].Style);
        cells = cells.subspan(count);
    }
    return row;
}

// How many cells fit into `width` columns: 0 when the first is already too wide, so callers that
// must get ahead take one at least.
std::size_t fitting(std::span<const cell> cells, int width) {
    std::size_t count = 0;
    while (count < cells.size() && cells[count].Width <= width) width -= cells[count++].Width;
    return count;
}

// Where a row that has room for `count` cells ends best. Scripts without blanks may end after any character.
std::size_t wordEnd(std::span<const cell> cells, std::size_t count) {
    // Blanks at the start are no place to end, or "  indentedword" at width 8 would give an empty
    // row first.
    const auto indent =
        static_cast<std::size_t>(std::ranges::find_if_not(cells, &cell::IsBlank) - cells.begin());
    // Reads the cell behind the row as well, so `count` must be less than the number of cells. For
    // "one two three" at width 8 that cell is the t of "three" and the one before it is blank: all
    // 8 stay.
    for (auto end = count; end > indent; end--)
        if (cells[end].IsBlank() || cells[end - 1].IsBlank() || cells[end - 1].Width > 1) return end;
    return count;
}

Rows eachLine(std::string_view text, int width, Style style, Rows (*fold)(const Row&, int)) {
    Rows rows;
    for (auto line : text::Split(text, "\n")) {
        // Else the carriage return of a "\r\n" would become visible text.
        if (line.ends_with('\r')) line.remove_suffix(1);
        Append(rows, fold(Row(line, style), width));
    }
    if (rows.empty()) rows.emplace_back();
    return rows;
}

// The first sixteen have codes of their own, which also terminals without more colours know.
std::string colourCode(int colour, int base) {
    if (colour < 0) return "";
    // With base 30, colour 1 gives 31 and colour 8 gives 90; with base 40 they give 41 and 100.
    if (colour < 16) return fmt::format(";{}", colour < 8 ? base + colour : base + 52 + colour);
    return fmt::format(";{};5;{}", base + 8, colour);
}

std::string codesOf(Style style, bool colours) {
    std::string codes;
    if (style.Bold) codes += ";1";
    if (style.Faint) codes += ";2";
    if (style.Italic) codes += ";3";
    if (style.Underline) codes += ";4";
    if (style.Reverse) codes += ";7";
    if (style.Struck) codes += ";9";
    if (colours) codes += colourCode(style.Colour, 30) + colourCode(style.Background, 40);
    // Each code brought its own semicolon; the first one goes.
    return codes.empty() ? codes : codes.substr(1);
}

}  // namespace

Style operator|(Style below, Style above) {
    return {.Bold = below.Bold || above.Bold,
            .Faint = below.Faint || above.Faint,
            .Italic = below.Italic || above.Italic,
            .Underline = below.Underline || above.Underline,
            .Struck = below.Struck || above.Struck,
            .Reverse = below.Reverse || above.Reverse,
            .Colour = above.Colour >= 0 ? above.Colour : below.Colour,
            .Background = above.Background >= 0 ? above.Background : below.Background};
}

Row& Row::Add(std::string_view text, Style style) {
    if (text.empty()) return *this;
    // Neighbouring spans thus differ in style, on which rowOf relies.
    if (spans.empty() || spans.back().Style != style) spans.push_back({.Style = style});
    auto& to = spans.back().Text;
    if (std::ranges::all_of(text, isPlain)) {
        to += text;
        width += static_cast<int>(text.size());
        return *this;
    }
    for (;;) {
        const auto tab = text.find('\t');
        const auto shown = visible(text.substr(0, tab));
        to += shown;
        width += shownWidth(shown);
        if (tab == text.npos) return *this;
        // Counted from the start of the row, not of this text: at width 3 a tab gives one blank,
        // at width 4 it gives four.
        const int blanks = tabStop - width % tabStop;
        to.append(static_cast<std::size_t>(blanks), ' ');
        width += blanks;
        text.remove_prefix(tab + 1);
    }
}

// The text of `more` is visible already and is taken as it is; blanks from its tabs keep the
// number they had there.
Row& Row::Add(const Row& more) {
    for (const auto& span : more.spans) {
        if (!spans.empty() && spans.back().Style == span.Style)
            spans.back().Text += span.Text;
        else
            spans.push_back(span);
    }
    width += more.width;
    return *this;
}

std::string Row::Text() const {
    std::string text;
    for (const auto& span : spans) text += span.Text;
    return text;
}

// Measures the visible form: a line feed counts 2, a tab 4.
int Width(std::string_view text) { return Row(text).Width(); }

Rows Wrap(const Row& row, int width) {
    if (row.Width() <= width) return {row};
    const auto cells = cellsOf(row);
    Rows rows;
    for (std::span rest = cells; !rest.empty();) {
        // One cell at least, or a wide character at width 1 would keep the loop going for ever.
        // Such a row is wider than asked.
        auto count = std::max<std::size_t>(fitting(rest, width), 1);
        // The last piece needs no better end, and wordEnd could not look behind it.
        if (count < rest.size()) count = wordEnd(rest, count);
        auto shown = count;
        while (shown > 0 && rest[shown - 1].IsBlank()) shown--;
        rows.push_back(rowOf(rest.first(shown)));
        while (count < rest.size() && rest[count].IsBlank()) count++;
        rest = rest.subspan(count);
    }
    // Happens when the row is empty and the width negative.
    if (rows.empty()) rows.emplace_back();
    return rows;
}

Rows Break(const Row& row, int width) {
    if (row.Width() <= width || row.IsEmpty()) return {row};
    const auto cells = cellsOf(row);
    Rows rows;
    for (std::span rest = cells; !rest.empty();) {
        const auto count = std::max<std::size_t>(fitting(rest, width), 1);
        rows.push_back(rowOf(rest.first(count)));
        rest = rest.subspan(count);
    }
    return rows;
}

Rows WrapText(std::string_view text, int width, Style style) { return eachLine(text, width, style, Wrap); }

Rows BreakText(std::string_view text, int width, Style style) { return eachLine(text, width, style, Break); }

Row Cut(const Row& row, int width, std::string_view ending) {
    if (row.Width() <= width || row.IsEmpty()) return row;
    // An ending that has no room is left out, so the result still keeps to the width.
    if (Width(ending) > width) ending = {};
    const auto cells = cellsOf(row);
    const auto count = fitting(cells, width - Width(ending));
    // The ending looks like the last cell kept, or like the first of the row when none is. A wide
    // character that fits only by half is dropped: "ab你好吗" cut to 6 with "…" is 5 columns wide.
    return rowOf(std::span(cells).first(count)).Add(ending, cells[count > 0 ? count - 1 : 0].Style);
}

Row Pad(Row row, int width, Style style) {
    if (row.Width() < width) row.Add(std::string(static_cast<std::size_t>(width - row.Width()), ' '), style);
    return row;
}

// A span's own colours win over `below`. Going through Add joins spans that have become alike.
Row Styled(const Row& row, Style below) {
    Row styled;
    for (const auto& span : row.Spans()) styled.Add(span.Text, below | span.Style);
    return styled;
}

Row Repeat(std::string_view text, int times, Style style) {
    std::string all;
    while (times-- > 0) all += text;
    return Row(all, style);
}

Rows Hang(const Row& mark, const Rows& rows) {
    auto hung = Indent(mark.Width(), rows);
    if (rows.empty()) return {mark};
    // Replaces the indented first row, so the mark stands there even if that row is empty.
    hung[0] = Row(mark).Add(rows[0]);
    return hung;
}

Rows Indent(int columns, const Rows& rows) {
    Rows indented;
    indented.reserve(rows.size());
    // Empty rows get no blanks and stay empty.
    for (const auto& row : rows) indented.push_back(row.IsEmpty() ? row : Pad({}, columns).Add(row));
    return indented;
}

void Append(Rows& to, Rows more) {
    to.insert(to.end(), std::make_move_iterator(more.begin()), std::make_move_iterator(more.end()));
}

std::string Text(const Rows& rows) {
    std::vector<std::string> lines;
    for (const auto& row : rows) lines.push_back(row.Text());
    return text::Join(lines, "\n");
}

std::string Write(const Row& row, bool colours) {
    std::string out;
    for (const auto& span : row.Spans()) {
        const auto codes = codesOf(span.Style, colours);
        // Each styled span ends with a reset, so no colour runs on into what is written behind the
        // row.
        out += codes.empty() ? span.Text : fmt::format("\x1b[{}m{}\x1b[0m", codes, span.Text);
    }
    return out;
}

}  // namespace cli::term
