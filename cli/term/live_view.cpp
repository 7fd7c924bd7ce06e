#include "cli/term/live_view.h"

#include <algorithm>

#include "base/process/console.h"

namespace cli::term {
namespace {

// Shown at once where the terminal can, without a cursor, and with no row wrapping into the next.
constexpr std::string_view beginFrame = "\x1b[?2026h\x1b[?25l\x1b[?7l";
constexpr std::string_view endFrame = "\x1b[?7h\x1b[?2026l";
constexpr std::string_view clearScreen = "\x1b[H\x1b[J";

constexpr std::size_t landmarkRows = 3;

std::size_t hashOf(const std::string& line) { return std::hash<std::string>()(line); }

}  // namespace

base::Result<> LiveView::Draw(std::size_t from, std::span<const Row> finished, std::span<const Row> live) {
    from = std::min(from, printed.size());
    std::vector<std::string> lines;
    for (const auto& row : finished) lines.push_back(line(row));

    const auto top = printed.size() - printedOnScreen;
    const auto kept = from > top ? from - top : 0;
    std::deque next(screen.begin(), screen.begin() + static_cast<std::ptrdiff_t>(kept));
    next.insert(next.end(), lines.begin() + static_cast<std::ptrdiff_t>(scrolledAway(from, lines)),
                lines.end());
    printedOnScreen = next.size();
    printed.resize(from);
    for (const auto& written : lines) printed.push_back(hashOf(written));

    for (const auto& row : live.last(std::min(live.size(), Room()))) next.push_back(line(row));
    if (live.empty()) next.push_back(line({}));
    if (next == screen) return {};

    const auto frame = fmt::format("{}{}{}{}", beginFrame, std::exchange(clear, false) ? clearScreen : "",
                                   changesTo(next), endFrame);
    screen = std::move(next);
    while (std::ssize(screen) > std::max(size.Rows, 1)) {
        screen.pop_front();
        printedOnScreen--;
    }
    return base::Print(output, frame);
}

void LiveView::Clear() {
    Resume();
    printed.clear();
    clear = true;
}

void LiveView::Resize(base::Terminal::Size to) {
    size = to;
    Clear();
}

void LiveView::Resume() {
    screen.clear();
    printedOnScreen = 0;
}

// It is written over the old row, since erasing first would flicker. Behind a full row, erasing would take its
// last column.
std::string LiveView::line(const Row& row) const {
    if (row.Width() > size.Columns) return line(Cut(row, size.Columns));
    return Write(row, colours) + (row.Width() < size.Columns ? "\x1b[K" : "");
}

// How many of the lines that replace the rows from `from` on are in the scroll-back already, out of reach. When
// one of those has changed, it stays as it was and we go on behind the last rows that left the screen. Where
// these are gone too, all from the change on is printed again: twice is better than never.
std::size_t LiveView::scrolledAway(std::size_t from, std::span<const std::string> lines) const {
    const auto top = printed.size() - printedOnScreen;
    if (from >= top) return 0;
    const auto away = std::span(printed).subspan(from, top - from);
    const auto [changed, firstNew] = std::ranges::mismatch(away, lines, {}, {}, hashOf);
    const auto same = static_cast<std::size_t>(firstNew - lines.begin());
    if (away.end() - changed <= static_cast<std::ptrdiff_t>(landmarkRows)) return same;
    const auto found = std::ranges::search(lines.subspan(same), away.last(landmarkRows), {}, hashOf);
    return found.empty() ? same : same + static_cast<std::size_t>(found.end() - lines.subspan(same).begin());
}

std::string LiveView::changesTo(const std::deque<std::string>& next) const {
    const auto cursor = screen.empty() ? 0 : screen.size() - 1;
    const auto changed = static_cast<std::size_t>(std::ranges::mismatch(next, screen).in1 - next.begin());
    const auto first = std::min({changed, cursor, next.size() - 1});

    auto out = first < cursor ? fmt::format("\x1b[{}A\r", cursor - first) : "\r";
    if (screen.empty()) out += "\x1b[J";
    for (auto row = first; row < next.size(); row++) {
        if (row > first) out += "\r\n";
        if (row >= screen.size() || next[row] != screen[row]) out += next[row];
    }
    return out + (next.size() < screen.size() ? "\r\n\x1b[J\x1b[A" : "\r");
}

}  // namespace cli::term
