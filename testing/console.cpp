/*
 * Puts a terminal emulator behind a pseudo-terminal, so that a test can send keys to a program and
 * read its screen as plain text. A thread reads what the program writes from the `person` side
 * into Arrived; the `program` side is what the program is given. Screen(), All(), Shows() and
 * Resize() go through catchUp(), which sends a mark after the program's output, waits until the
 * thread has received it, and feeds the emulator with what came before. The emulator's state is
 * thus changed on the test's thread, and only Arrived is shared under the mutex.
 */
#include "testing/console.h"

#include <fcntl.h>
#include <stdlib.h>
#include <sys/ioctl.h>
#include <vterm.h>

#include <algorithm>
#include <condition_variable>
#include <stdexcept>
#include <thread>

#include "base/process/child.h"
#include "base/process/console.h"
#include "base/text.h"
#include "testing/server.h"

namespace test {
namespace {

constexpr char mark = '\x05';  // shows nothing: what stands before it has arrived
constexpr std::string_view beginFrame = "\x1b[?2026h", endFrame = "\x1b[?2026l";
// Number n in Joined is drawn as base + n: from 0x20000 on, characters take two columns, and the
// private ones from 0xE000 on take one.
constexpr char32_t wideStandIns = 0x20000, narrowStandIns = 0xE000;

// How much of it a terminal would show by now: not a frame that is still being written.
std::size_t shownPart(std::string_view output) {
    // Only the last frame can be unfinished. With "ab", a begin and "cd" the answer is 2; once the
    // end has come too, it is the whole size.
    const auto frame = output.rfind(beginFrame);
    return frame != output.npos && output.find(endFrame, frame) == output.npos ? frame : output.size();
}

}  // namespace

struct Console::emulator {
    emulator(int person, base::Terminal::Size size, Emoji emoji)
        : Joins(emoji == Emoji::Joined), Terminal(vterm_new(size.Rows, size.Columns), vterm_free) {
        vterm_set_utf8(Terminal.get(), true);
        Cells = vterm_obtain_screen(Terminal.get());
        Callbacks.settermprop = [](VTermProp property, VTermValue* value, void* self) {
            if (property == VTERM_PROP_CURSORVISIBLE) static_cast<emulator*>(self)->Cursor = value->boolean;
            return 1;
        };
        // A row that leaves the top is turned into text at once, because the cells are the
        // library's and are lent for the call.
        Callbacks.sb_pushline = [](int columns, const VTermScreenCell* cells, void* user) {
            auto& self = *static_cast<emulator*>(user);
            self.ScrollBack += self.TextOf({cells, cells + columns}) + "\n";
            return 1;
        };
        // The library keeps the pointer and not a copy, so Callbacks is a member, declared before
        // Terminal in order to outlive it.
        vterm_screen_set_callbacks(Cells, &Callbacks, this);
        vterm_screen_reset(Cells, true);
        // Started last, when the members that the thread uses are ready.
        Reader = std::jthread([this, person] { Read(person); });
    }
    // Cancelling wakes the thread from its poll. Reader is the last member and so the first
    // destroyed: it joins while the mutex, the buffer and the context still exist.
    ~emulator() { Reading.Cancel(); }

    // All the time, or a program that draws much would wait for the test's next look.
    void Read(int person) {
        const base::CancelSignal cancel(Reading, base::NewPipe().value());
        while (!Reading.Cancelled()) {
            pollfd waits[] = {{.fd = person, .events = POLLIN}, {.fd = cancel.Number(), .events = POLLIN}};
            base::Poll(waits, Reading.Deadline());
            char buffer[65536];
            // A read without something to report would block and miss the cancelling, so it
            // happens only after an event. It also stays outside the lock, and an end or an error
            // adds nothing.
            const auto count = waits[0].revents ? ::read(person, buffer, sizeof buffer) : 0;
            std::lock_guard lock(Mutex);
            if (count > 0) Arrived.append(buffer, static_cast<std::size_t>(count));
            Changed.notify_all();
        }
    }

    void Take(std::string_view output) {
        const auto shown = Joins ? WithStandIns(output) : std::string(output);
        // In pieces that the library's own buffers hold, each ending with a whole character.
        for (std::string_view rest = shown; !rest.empty();) {
            // 1300 plain letters go in as 512, 512 and 276. The minimum of one byte keeps the loop
            // moving if the cut leaves nothing.
            const auto piece = std::max<std::size_t>(text::CutBytes(rest, 512).size(), 1);
            vterm_input_write(Terminal.get(), rest.data(), piece);
            rest.remove_prefix(piece);
        }
    }

    // The library draws each part of an emoji, so it is given one other character of the same width.
    std::string WithStandIns(std::string_view output) {
        std::string shown;
        while (!output.empty()) {
            const auto character = text::FirstCharacter(output);
            output.remove_prefix(character.size());
            // Only a character whose whole width differs from that of its first rune is replaced;
            // the rest pass unchanged.
            const int width = text::Width(text::FirstRune(character).Value);
            if (text::Width(character) == width) {
                shown += character;
                continue;
            }
            // Entries are only ever appended, so a number keeps its meaning for cells drawn
            // earlier. If the second one found is wide, it becomes 0x20001 each time it appears.
            auto known = std::ranges::find(Joined, character);
            if (known == Joined.end()) known = Joined.emplace(known, character);
            const auto number = static_cast<char32_t>(known - Joined.begin());
            text::AppendRune(shown, (width == 2 ? wideStandIns : narrowStandIns) + number);
        }
        return shown;
    }

    // Turns cells back into text, with the replaced emoji restored; a cursor of -1 matches no
    // column.
    std::string TextOf(const std::vector<VTermScreenCell>& cells, int cursor = -1) const {
        std::string text;
        for (int column = 0; column < std::ssize(cells); column++) {
            const auto& cell = cells[static_cast<std::size_t>(column)];
            if (column == cursor) text += '|';
            if (cell.chars[0] == 0) text += ' ';
            if (cell.chars[0] == UINT32_MAX) continue;  // the right half of the one before
            for (int i = 0; i < VTERM_MAX_CHARS_PER_CELL && cell.chars[i] != 0; i++) {
                const char32_t rune = cell.chars[i];
                // The subtraction is unsigned: 0x20001 gives 1, while a plain "a" wraps round to a
                // huge number, fails the size check below and is kept as it is.
                const auto number = rune - (rune >= wideStandIns ? wideStandIns : narrowStandIns);
                number < Joined.size() ? (void)text.append(Joined[number]) : text::AppendRune(text, rune);
            }
        }
        // For a row of blanks the search gives npos, and npos + 1 is 0, so the text is empty.
        // Blanks before a cursor bar stay.
        return text.substr(0, text.find_last_not_of(' ') + 1);
    }

    VTermPos CursorPlace() const {
        VTermPos cursor;
        vterm_state_get_cursorpos(vterm_obtain_state(Terminal.get()), &cursor);
        return cursor;
    }

    // Empty ones have no cells, unless the cursor is there.
    std::vector<std::vector<VTermScreenCell>> Rows() const {
        const auto cursor = CursorPlace();
        int height = 0, width = 0;
        vterm_get_size(Terminal.get(), &height, &width);
        std::vector<std::vector<VTermScreenCell>> rows;
        for (int row = 0; row < height; row++) {
            rows.emplace_back();
            const int used = vterm_screen_is_eol(Cells, {row, 0}) && row != cursor.row ? 0 : width;
            for (int column = 0; column < used; column++)
                vterm_screen_get_cell(Cells, {row, column}, &rows.back().emplace_back());
        }
        return rows;
    }

    // The test's own.
    const bool Joins;
    VTermScreenCallbacks Callbacks{};
    const std::unique_ptr<VTerm, void (*)(VTerm*)> Terminal;
    VTermScreen* Cells;
    std::vector<std::string> Joined;
    // Held is output that has arrived but belongs to an unfinished frame.
    std::string ScrollBack, Held;
    bool Cursor = true;

    // Guarded by Mutex.
    std::mutex Mutex;
    std::condition_variable Changed;
    std::string Arrived;

    base::Context Reading;
    std::jthread Reader;
};

Console::Console(base::Terminal::Size size, Emoji emoji) {
    person = base::Descriptor(::posix_openpt(O_RDWR | O_NOCTTY | O_CLOEXEC));
    // The console keeps this side open itself: catchUp() writes its mark here, and the terminal
    // stays usable after the program has ended.
    if (::grantpt(person.Number()) == 0 && ::unlockpt(person.Number()) == 0)
        program = base::Descriptor(::open(::ptsname(person.Number()), O_RDWR | O_NOCTTY | O_CLOEXEC));
    // A failure in any step above leaves `program` closed, so one check is enough.
    if (!program.IsOpen()) throw std::runtime_error("no terminal");
    terminal = std::make_unique<emulator>(person.Number(), size, emoji);
    Resize(size);
}

// Defined here, where emulator is complete. Members go in reverse order, so the reading thread has
// ended before its descriptor closes.
Console::~Console() = default;

void Console::Type(std::string_view keys) { (void)base::Print(person.Number(), keys); }

void Console::Resize(base::Terminal::Size size) {
    // What was written for the old size is laid out in that size first.
    catchUp();
    vterm_set_size(terminal->Terminal.get(), size.Rows, size.Columns);
    const winsize cells{.ws_row = static_cast<unsigned short>(size.Rows),
                        .ws_col = static_cast<unsigned short>(size.Columns)};
    if (::ioctl(program.Number(), TIOCSWINSZ, &cells) != 0) throw std::runtime_error("the terminal is gone");
}

void Console::catchUp() {
    if (!base::Print(program.Number(), std::string_view(&mark, 1)))
        throw std::runtime_error("the terminal is gone");
    auto& held = terminal->Held;
    {
        std::unique_lock lock(terminal->Mutex);
        auto& arrived = terminal->Arrived;
        terminal->Changed.wait(lock, [&] { return arrived.contains(mark); });
        // The terminal keeps the order of bytes, so all that was written before the mark stands
        // before it. The mark is dropped, and later bytes wait for the next call.
        const auto end = arrived.find(mark);
        held.append(arrived, 0, end);
        arrived.erase(0, end + 1);
    }
    const auto shown = shownPart(held);
    terminal->Take(std::string_view(held).substr(0, shown));
    held.erase(0, shown);
}

std::string Console::Screen() {
    catchUp();
    const auto cursor = terminal->CursorPlace();
    std::string out;
    // With a hidden cursor `number` stays 0, which does no harm because it is then not looked at.
    for (int number = 0; const auto& row : terminal->Rows())
        out += terminal->TextOf(row, terminal->Cursor && number++ == cursor.row ? cursor.col : -1) + "\n";
    return out.substr(0, out.find_last_not_of('\n') + 1);
}

std::string Console::All() {
    // Taken first, on its own line: catching up can push more rows into ScrollBack, and the
    // operands of + have no fixed order.
    const auto screen = Screen();
    return terminal->ScrollBack + screen;
}

bool Console::Shows(std::string_view text) {
    return Eventually([&] { return Screen().contains(text); });
}

}  // namespace test
