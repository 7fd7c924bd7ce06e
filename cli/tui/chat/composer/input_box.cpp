/*
 * Draws a draft as terminal rows in a frame. Each line of text is split into cells, one for each
 * visible character, and the cells are packed into rows that break behind blanks or wide
 * characters. Only lines near the cursor are laid out, and a window of rows around it is cut from
 * them. An empty draft is replaced by the hint, which takes the same path.
 */
#include "cli/tui/chat/composer/input_box.h"

#include <algorithm>
#include <span>

#include "base/text.h"
#include "cli/tui/theme.h"

namespace cli::tui::chat {
namespace {

using term::Row;

// The frame and its inner blanks take 4 columns, so at least 8 are left for text.
constexpr int leastWidth = 12;

constexpr std::string_view hints[] = {
    "read this repo and tell me where to start",
    "what changed on this branch?",
    "run the tests and summarize failures",
    "find the riskiest code path in this folder",
    "search the web and compare the latest docs with this implementation",
    "summarize this file and suggest edits",
};

// One character.
struct cell {
    Row Shown;
    bool Blank = false;
    bool UnderCursor = false;
};

// Of the line that begins at `start`.
std::vector<cell> cellsOf(const Draft& draft, std::size_t start, term::Style style, bool cursor) {
    const auto end = draft.LineEnd(start);
    const auto line = FromRunes(std::u32string_view(draft.Runes).substr(start, end - start));
    std::vector<cell> cells;
    for (std::string_view rest = line; !rest.empty();) {
        const auto character = text::FirstCharacter(rest);
        // A character may consist of several runes. Draft positions count runes, so the step does
        // too, and a cursor within the character marks all of it.
        const auto next = start + text::CountRunes(character);
        const bool under = start <= draft.Cursor && draft.Cursor < next;
        cells.push_back({Row(character, under && cursor ? theme::Cursor : style), character == " ", under});
        rest.remove_prefix(character.size());
        start = next;
    }
    // Behind the last character there is nothing to highlight, so a block is added. With the
    // cursor hidden the cell is empty, but it still tells which row the cursor is in.
    if (draft.Cursor == end) cells.push_back({Row(cursor ? "█" : "", theme::Faint), false, true});
    return cells;
}

// A row ends behind a blank, which stays in it: the cursor may stand there.
std::size_t cellsInRow(std::span<const cell> cells, int width) {
    std::size_t count = 0, words = 0;
    for (; count < cells.size() && cells[count].Shown.Width() <= width; count++) {
        width -= cells[count].Shown.Width();
        // Wide characters allow a break behind them without a blank, as in Chinese text.
        if (cells[count].Blank || cells[count].Shown.Width() > 1) words = count + 1;
    }
    // A word longer than the row is cut where the row is full. At least 1 is returned so that the
    // caller moves on even when nothing fits.
    return count < cells.size() && words > 0 ? words : std::max<std::size_t>(count, 1);
}

term::Rows rowsAroundCursor(const Draft& draft, const InputBox& box, int width, term::Style style) {
    const int most = std::max(box.MostRows, 1);
    auto start = draft.LineStart(draft.Cursor);
    // Every line gives at least one row, so going back `most` lines yields enough rows above the
    // cursor without laying out the whole draft.
    for (int line = 0; line < most && start > 0; line++) start = draft.LineStart(start - 1);

    term::Rows rows;
    int cursorRow = -1;
    // `<=` lets the empty line behind a final line break have its row.
    while (start <= draft.Runes.size() && (cursorRow < 0 || std::ssize(rows) < cursorRow + most)) {
        const auto cells = cellsOf(draft, start, style, box.Cursor);
        std::span rest = cells;
        // Runs at least once, so an empty line still takes a row.
        do {
            const auto count = std::min(cellsInRow(rest, width), rest.size());
            auto& row = rows.emplace_back();
            for (const auto& one : rest.first(count)) {
                row.Add(one.Shown);
                if (one.UnderCursor) cursorRow = static_cast<int>(rows.size()) - 1;
            }
            rest = rest.subspan(count);
        } while (!rest.empty());
        start = draft.LineEnd(start) + 1;
    }
    const int all = static_cast<int>(rows.size()), shown = std::min(all, most);
    // Puts the cursor in the middle, except near the ends: with its row at 2, five rows laid out
    // and three shown, the window starts at 1.
    const auto first = rows.begin() + std::clamp(cursorRow - shown / 2, 0, all - shown);
    return {first, first + shown};
}

Row rule(std::string left, int width, std::string_view right) {
    // Starts at 2 because the corners take two columns.
    for (int column = 2; column < width; column++) left += "─";
    return Row(left.append(right), theme::Faint);
}

}  // namespace

term::Rows InputBoxRows(const Draft& draft, const InputBox& box) {
    const int width = std::max(box.Width, leastWidth), inner = width - 4;
    const auto body = draft.Runes.empty()
                          ? rowsAroundCursor({.Runes = ToRunes(box.Hint)}, box, inner, theme::Hint)
                          : rowsAroundCursor(draft, box, inner, {});
    term::Rows rows{rule("╭", width, "╮")};
    // The padding to inner + 1 includes the blank before the right edge.
    for (const auto& row : body)
        rows.push_back(Row("│", theme::Faint).Add(" ").Add(term::Pad(row, inner + 1)).Add("│", theme::Faint));
    rows.push_back(rule("╰", width, "╯"));
    return rows;
}

std::string_view EmptyChatHint(std::string_view chatID) {
    std::uint32_t hash = 2166136261;  // FNV-1a
    // Unsigned arithmetic wraps at 32 bits, as the hash needs, and unsigned char keeps bytes above
    // 127 from turning negative.
    for (const unsigned char byte : chatID) hash = (hash ^ byte) * 16777619;
    return hints[hash % std::size(hints)];
}

}  // namespace cli::tui::chat
