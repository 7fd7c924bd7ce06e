#include "cli/readline/display.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/process/console.h"
#include "base/text.h"

namespace cli::readline {
namespace {

constexpr std::string_view firstColumn = "\x1b[1G", clearRest = "\x1b[J", clearAll = "\x1b[2J\x1b[0;0f";
constexpr std::string_view hideCursor = "\x1b[?25l", showCursor = "\x1b[?25h";
constexpr std::string_view grey = "\x1b[38;5;245m", plain = "\x1b[0m";

// A terminal that is narrower breaks the rows where it likes.
constexpr int leastLineWidth = 8;

}  // namespace

Display::Display(int terminal, Buffer& input, std::string first, std::string further)
    : terminal(terminal),
      input(input),
      first(std::move(first)),
      further(std::move(further)),
      promptWidth(text::Width(this->first)) {}

void Display::Show(std::string_view hint) {
    measure();
    if (!started) startAgain(0);
    auto from = std::min(input.TakeUnchanged(), drawn);
    arrange(from);
    auto start = placeAfter(from);
    const auto target = placeOf(input.Pos());
    if (const auto least = std::min(start.Row, target.Row); least < top) {
        moveUp(cursor.Row - top);
        out.append(firstColumn).append(clearRest);
        startAgain(least);
        from = drawn;
        start = cursor;
    }
    draw(from, start, hint);
    moveTo(target);
    flush();
}

void Display::Finish(std::string_view then) {
    input.SetPos(input.Text().size());
    Show();
    out += then;
    flush();
    started = false;
}

void Display::Erase() {
    moveUp(cursor.Row - top);
    out.append(firstColumn).append(clearRest);
    flush();
    started = false;
}

void Display::ClearScreen() {
    out += clearAll;
    started = false;
}

void Display::measure() {
    const auto size = base::TerminalSize(terminal).value_or(base::Terminal::Size());
    const auto newHeight = static_cast<std::size_t>(size.Rows);
    if (size.Columns == width && newHeight == height) return;
    if (started) {
        // Terminals break rows that have become too long for them.
        auto rowsOf = [&](int columns) {
            return static_cast<std::size_t>((promptWidth + columns) / size.Columns);
        };
        auto above = rowsOf(cursor.Column);
        for (auto row = top; row < cursor.Row; row++) above += 1 + rowsOf(rows[row].Width - 1);
        moveUp(above);
        out.append(firstColumn).append(clearRest);
        started = false;
    }
    width = size.Columns;
    height = newHeight;
    lineWidth = std::max(width - promptWidth, leastLineWidth);
}

// Divides the text into rows, where the characters before `from` are as they were.
void Display::arrange(std::size_t from) {
    const auto& text = input.Text();
    while (rows.size() > 1 && rows.back().Begin >= from) rows.pop_back();
    rows.back().Width = 0;
    for (auto i = rows.back().Begin; i < text.size(); i++) {
        if (rows.back().Width > 0 && rows.back().Width + text[i].Width > lineWidth) rows.push_back({i});
        rows.back().Width += text[i].Width;
        // The cursor has no place behind a full row.
        if (text[i].IsBreak() || rows.back().Width >= lineWidth) rows.push_back({i + 1});
    }
}

Display::place Display::placeOf(std::size_t index) const {
    const auto next = std::ranges::upper_bound(rows, index, {}, &row::Begin);
    place out{.Row = static_cast<std::size_t>(next - rows.begin()) - 1};
    for (auto i = rows[out.Row].Begin; i < index; i++) out.Column += input.Text()[i].Width;
    return out;
}

// Where the cursor was left when the characters before `index` were drawn. A wide one at `index` may have to
// begin a new row.
Display::place Display::placeAfter(std::size_t index) const {
    if (index == 0) return {};
    const auto& before = input.Text()[index - 1];
    auto out = placeOf(index - 1);
    out.Column += before.Width;
    return before.IsBreak() || out.Column >= lineWidth ? place{.Row = out.Row + 1} : out;
}

// Draws what is new from the character `from` on, as far as the terminal is high enough with the cursor on it.
void Display::draw(std::size_t from, place start, std::string_view hint) {
    const auto& text = input.Text();
    const auto cursorRow = placeOf(input.Pos()).Row;
    if (cursorRow >= top + height) top = cursorRow + 1 - height;
    const auto last = std::min(rows.size(), top + height) - 1;
    const bool all = last + 1 == rows.size();
    const auto end = all ? text.size() : rows[last + 1].Begin;

    const bool replaces = from < drawn || more;
    if (from == end && !replaces && hint.empty()) return;
    moveTo(start);
    if (replaces) out += clearRest;
    auto row = start.Row;
    for (auto i = from; i <= end; i++) {
        for (; row < last && rows[row + 1].Begin <= i; row++) out.append("\n").append(further);
        if (i < end) out += text[i].Shown();
    }
    if (!hint.empty()) {
        // One column stays free: behind the last one terminals have no common idea of where the cursor is.
        const auto room = static_cast<std::size_t>(std::max(lineWidth - rows[last].Width - 1, 0));
        out.append(grey).append(text::CutRunes(hint, room)).append(plain);
    }
    more = !all || !hint.empty();
    drawn = all ? end : rows[last].Begin;
    cursor = more ? place{last, -1} : placeOf(end);
}

// Begins to draw at the cursor, which stands in the first column, with this row of the input.
void Display::startAgain(std::size_t row) {
    out += promptOf(row);
    started = true;
    top = row;
    drawn = rows[row].Begin;
    more = false;
    cursor = {.Row = row};
}

void Display::moveTo(place to) {
    if (to == cursor) return;
    if (to.Row < cursor.Row) moveUp(cursor.Row - to.Row);
    if (to.Row > cursor.Row) out += fmt::format("\x1b[{}B", to.Row - cursor.Row);
    out += firstColumn;
    cursor = to;

    bool sure = true;
    std::string before = promptOf(to.Row);
    const auto& text = input.Text();
    int column = 0;
    for (auto i = rows[to.Row].Begin; column < to.Column; column += text[i++].Width) {
        sure = sure && text[i].SureWidth;
        before += text[i].Shown();
    }
    // Where we can't tell how wide the text came out, writing it once more leads to its end.
    out += sure ? fmt::format("\x1b[{}C", promptWidth + column) : before;
}

void Display::moveUp(std::size_t count) {
    if (count > 0) out += fmt::format("\x1b[{}A", count);
}

void Display::flush() {
    if (out.find('\x1b') != out.npos) out = fmt::format("{}{}{}", hideCursor, out, showCursor);
    (void)base::Print(terminal, std::exchange(out, {}));  // a terminal that is gone is noticed by the next key
}

}  // namespace cli::readline
