#include "testing/console.h"

#include <fcntl.h>
#include <stdlib.h>
#include <sys/ioctl.h>

#include <algorithm>
#include <stdexcept>

#include "base/console.h"
#include "base/text.h"
#include "testing/server.h"

namespace test {
namespace {

constexpr char mark = '\x05';  // shows nothing: what stands before it has arrived

}  // namespace

Console::Console(base::Terminal::Size size, Emoji emoji)
    : columns(size.Columns), height(size.Rows), emoji(emoji), rows(1, row(static_cast<std::size_t>(columns))) {
    person = base::Descriptor(::posix_openpt(O_RDWR | O_NOCTTY | O_CLOEXEC));
    if (::grantpt(person.Number()) == 0 && ::unlockpt(person.Number()) == 0)
        program = base::Descriptor(::open(::ptsname(person.Number()), O_RDWR | O_NOCTTY | O_CLOEXEC));
    const winsize cells{.ws_row = static_cast<unsigned short>(height),
                        .ws_col = static_cast<unsigned short>(columns),
                        .ws_xpixel = 0,
                        .ws_ypixel = 0};
    if (::ioctl(program.Number(), TIOCSWINSZ, &cells) != 0) throw std::runtime_error("no terminal");
}

void Console::Type(std::string_view keys) { (void)base::Print(person.Number(), keys); }

std::string Console::Screen() {
    (void)base::Print(program.Number(), std::string_view(&mark, 1));
    while (pending.find(mark) == pending.npos) {
        char buffer[65536];
        const auto count = ::read(person.Number(), buffer, sizeof buffer);
        if (count <= 0) throw std::runtime_error("the terminal is gone");
        pending.append(buffer, static_cast<std::size_t>(count));
    }
    const auto end = pending.rfind(mark);
    take(std::string_view(pending).substr(0, end));
    pending.erase(0, end + 1);

    std::string out;
    for (int line = 0; line < static_cast<int>(rows.size()); line++) {
        std::string text;
        for (int column = 0; column <= columns; column++) {
            if (line == y && column == x) text += '|';
            if (column < columns)
                text += rows[static_cast<std::size_t>(line)][static_cast<std::size_t>(column)].Text;
        }
        out.append(text::TrimAny("." + text, " ").substr(1)).append("\n");
    }
    while (out.ends_with('\n')) out.pop_back();
    return out;
}

bool Console::Shows(std::string_view text) {
    return Eventually([&] { return Screen().find(text) != std::string::npos; });
}

void Console::take(std::string_view shown) {
    while (!shown.empty()) {
        if (shown.starts_with("\x1b[")) {
            const auto last = shown.find_first_not_of("0123456789;?", 2);
            if (last == shown.npos) throw std::runtime_error("half a control sequence");
            control(shown[last], text::Parse<int>(shown.substr(2, last - 2)).value_or(0));
            shown.remove_prefix(last + 1);
            continue;
        }
        const auto character = shown.substr(0, text::FirstRune(shown).Size);
        shown.remove_prefix(character.size());
        if (character == "\r")
            x = 0;
        else if (character == "\n")
            lineFeed();
        else if (character == "\t")
            x = std::min(x / 8 * 8 + 8, columns - 1);
        else if (character[0] != mark)
            print(character);
    }
}

void Console::control(char last, int number) {
    const int count = std::max(number, 1);
    const auto clear = [&](int from) {
        auto& row = rows[static_cast<std::size_t>(y)];
        std::fill(row.begin() + std::min(from, columns - 1), row.end(), cell());
    };
    // Behind the last column is a state of printing only.
    if (std::string_view("ABCDGJK").find(last) != std::string_view::npos) x = std::min(x, columns - 1);
    switch (last) {
    case 'A':
        y = std::max(y - count, 0);
        break;
    case 'B':
        y += count;
        if (y >= static_cast<int>(rows.size()))
            throw std::runtime_error("moved down to where nothing was drawn");
        break;
    case 'C':
        x = std::min(x + count, columns - 1);
        break;
    case 'D':
        x = std::max(x - count, 0);
        break;
    case 'G':
        x = count - 1;
        break;
    case 'J':
        if (number == 2)
            rows.assign(1, row(static_cast<std::size_t>(columns))), y = 0;
        else
            clear(x), rows.resize(static_cast<std::size_t>(y) + 1);
        break;
    case 'K':
        clear(number == 2 ? 0 : x);
        break;
    case 'f':
        x = y = 0;
        break;
    case 'h':
    case 'l':
    case 'm':
        break;
    default:
        throw std::runtime_error(std::string("a control sequence that no test knows: ") + last);
    }
}

void Console::lineFeed() {
    if (++y == static_cast<int>(rows.size())) rows.emplace_back(static_cast<std::size_t>(columns));
    if (y < height) return;
    rows.erase(rows.begin());
    y--;
}

Console::cell* Console::lastPrinted() {
    auto& row = rows[static_cast<std::size_t>(y)];
    for (int at = x - 1; at >= 0; at--)
        if (auto& cell = row[static_cast<std::size_t>(at)]; !cell.Text.empty()) return &cell;
    return nullptr;
}

void Console::print(std::string_view character) {
    const int width = text::Width(character);
    if (auto* last = lastPrinted()) {
        const auto joined = last->Text + std::string(character);
        if (width == 0 || (emoji == Emoji::Joined && text::FirstCharacter(joined).size() == joined.size())) {
            last->Text = joined;
            return;
        }
    }
    if (x + width > columns) x = 0, lineFeed();
    auto& row = rows[static_cast<std::size_t>(y)];
    row[static_cast<std::size_t>(x)].Text = character;
    if (width == 2) row[static_cast<std::size_t>(x) + 1].Text.clear();
    x += width;
}

}  // namespace test
