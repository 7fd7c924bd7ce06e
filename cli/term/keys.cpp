/*
 * Turns a terminal's bytes into keys, pastes, wheel turns, focus changes and the shade of the
 * background. Add gives them to the termpaint library, whose callbacks fill Decoded, or, while
 * Pasted has a value, to the paste being collected; then it hands Decoded over. Read feeds it from
 * the terminal and calls Flush when something that has begun is not finished in time.
 */
#include "cli/term/keys.h"

#include <termpaint_input.h>

#include <charconv>
#include <optional>

#include "base/text.h"
#include "cli/term/terminal.h"

namespace cli::term {
namespace {

using namespace std::chrono_literals;

// A lone Esc is also the first byte of an arrow key; only a pause tells them apart.
constexpr auto escapeWait = 50ms;
constexpr auto pasteWait = 3s;  // a paste whose end got lost must not swallow every later key
constexpr std::size_t maxPaste = 64 << 20;
constexpr std::string_view pasteBegin = "\x1b[200~", pasteEnd = "\x1b[201~";
constexpr std::string_view shiftEnter[] = {"\x1b[13;2u", "\x1b[13;2~", "\x1b[27;2;13~"};

// The library names keys by pointers that its functions return, so inputOf calls Atom and compares
// addresses.
constexpr struct {
    const char* (*Atom)();
    std::string_view Name;
} keyNames[] = {
    {termpaint_input_enter, "enter"},     {termpaint_input_numpad_enter, "enter"},
    {termpaint_input_tab, "tab"},         {termpaint_input_space, "space"},
    {termpaint_input_escape, "esc"},      {termpaint_input_backspace, "backspace"},
    {termpaint_input_delete, "delete"},   {termpaint_input_insert, "insert"},
    {termpaint_input_arrow_up, "up"},     {termpaint_input_arrow_down, "down"},
    {termpaint_input_arrow_left, "left"}, {termpaint_input_arrow_right, "right"},
    {termpaint_input_home, "home"},       {termpaint_input_end, "end"},
    {termpaint_input_page_up, "pgup"},    {termpaint_input_page_down, "pgdown"},
};

// Shift is kept only for names longer than one character: a typed "A" shows it already, while
// "enter" does not.
Key keyOf(std::string_view name, int modifiers) {
    return {.Name = std::string(name),
            .Ctrl = (modifiers & TERMPAINT_MOD_CTRL) != 0 && name != "backspace",
            .Alt = (modifiers & TERMPAINT_MOD_ALT) != 0,
            .Shift = (modifiers & TERMPAINT_MOD_SHIFT) != 0 && text::CountRunes(name) > 1};
}

// "rgb:ffff/ffff/dddd", with one to four digits for each part.
std::optional<Input> backgroundOf(std::string_view colour) {
    const auto named = text::Cut(colour, ":");
    if (!named) return std::nullopt;
    const auto parts = text::Split(named->second, "/");
    if (parts.size() < 3) return std::nullopt;
    constexpr double weights[] = {0.30, 0.59, 0.11};
    double light = 0;
    // The first digit of each part is precise enough, whatever the part's length. "ffff/ffff/dddd"
    // gives 0.30 + 0.59 + 0.11 * 13 / 15, about 0.99, which is light; an empty part adds nothing.
    for (std::size_t i = 0; i < 3; i++)
        if (!parts[i].empty()) light += weights[i] * text::HexDigit(parts[i][0]) / 15;
    return Background{.Dark = light < 0.5};
}

std::optional<Input> inputOf(const termpaint_event& event) {
    constexpr int wheelUp = 4, wheelDown = 5, backgroundSlot = 11;
    switch (event.type) {
    case TERMPAINT_EV_CHAR:
        return keyOf({event.c.string, event.c.length}, event.c.modifier);
    case TERMPAINT_EV_KEY:
        for (const auto& [atom, name] : keyNames)
            if (event.key.atom == atom()) return keyOf(name, event.key.modifier);
        break;
    case TERMPAINT_EV_MOUSE:
        if (event.mouse.button == wheelUp || event.mouse.button == wheelDown)
            return Wheel{.Up = event.mouse.button == wheelUp};
        break;
    case TERMPAINT_EV_MISC:
        if (event.misc.atom == termpaint_input_focus_in()) return Focus{.Gained = true};
        if (event.misc.atom == termpaint_input_focus_out()) return Focus{.Gained = false};
        break;
    case TERMPAINT_EV_COLOR_SLOT_REPORT:
        if (const auto& report = event.color_slot_report; report.slot == backgroundSlot)
            return backgroundOf({report.color, report.length});
        break;
    }
    return std::nullopt;
}

}  // namespace

std::string Key::Chord() const {
    return std::string(Ctrl ? "ctrl+" : "") + (Alt ? "alt+" : "") + (Shift ? "shift+" : "") + Name;
}

// Alt is not looked at: Alt+b still gives "b", so a caller that inserts this text has to check Alt
// first. Names such as "enter" give nothing.
std::string Key::Text() const {
    if (Ctrl) return "";
    if (Name == "space") return " ";
    return text::CountRunes(Name) == 1 ? Name : "";
}

// Pastes are collected here: the library is slow on them, and lets a pasted Esc out as a key.
struct Keyboard::decoder {
    std::unique_ptr<termpaint_input, void (*)(termpaint_input*)> Library{termpaint_input_new(),
                                                                         termpaint_input_free};
    std::vector<Input> Decoded;
    std::optional<std::string> Pasted;  // while a paste arrives

    bool HoldsBack() const { return termpaint_input_peek_buffer_length(Library.get()) > 0; }

    // True for the sequences that the library is not to see.
    bool Filter(std::string_view sequence) {
        // Once Pasted has a value, Add sends the bytes that follow to TakePasted.
        if (sequence == pasteBegin)
            Pasted.emplace();
        else if (text::IsOneOf(sequence, shiftEnter))
            Decoded.push_back(Key{.Name = "enter", .Shift = true});
        else if (sequence == "\x1b\x1b")  // pressed twice, far more often than with Alt
            Decoded.insert(Decoded.end(), 2, Key{.Name = "esc"});
        else
            return false;
        return true;
    }

    // Each takes some of the bytes and tells how many.
    std::size_t TakeKeys(std::string_view bytes) {
        // No further than where a paste may begin.
        const auto count = std::min(bytes.find(pasteBegin.back()), bytes.size() - 1) + 1;
        // The begin mark ends in "~", so stopping there lets Filter see it before any pasted byte
        // is handed over: "\x1b[200~hi" gives 6. Without a "~" the count is all of bytes, which
        // Add makes sure is not empty.
        termpaint_input_add_data(Library.get(), bytes.data(), static_cast<unsigned>(count));
        return count;
    }

    std::size_t TakePasted(std::string_view bytes) {
        const auto before = Pasted->size();
        *Pasted += bytes;
        // Starts up to six bytes before the new ones, as the end mark may be torn between two
        // reads.
        const auto end = Pasted->find(pasteEnd, before - std::min(before, pasteEnd.size()));
        if (end == Pasted->npos) {
            const auto size = Pasted->size();
            // Cuts from the middle and keeps the last six bytes, or a torn end mark could no
            // longer be found.
            if (size > maxPaste + pasteEnd.size()) Pasted->erase(maxPaste, size - maxPaste - pasteEnd.size());
            return bytes.size();
        }
        Pasted->resize(end);
        EndPaste();
        // Counts only this call's bytes. If 10 were there, the last three being "\x1b[2", the mark
        // is found at 7, and 7 + 6 - 10 = 3 are taken; the rest are keys again.
        return end + pasteEnd.size() - before;
    }

    void EndPaste() {
        // \r\n has to go first, or it would become two line ends.
        const auto lines = text::ReplaceAll(text::ReplaceAll(*Pasted, "\r\n", "\n"), "\r", "\n");
        Decoded.push_back(Paste{text::ToUtf8(lines)});
        Pasted.reset();
    }
};

Keyboard::Keyboard() : self(std::make_unique<decoder>()) {
    // The library's own paste handling is off, so that the begin mark comes to Filter as a plain
    // sequence.
    termpaint_input_handle_paste(self->Library.get(), false);
    const auto filter = [](void* to, const char* data, unsigned length, bool) {
        return static_cast<decoder*>(to)->Filter({data, length});
    };
    const auto take = [](void* to, termpaint_event* event) {
        if (auto input = inputOf(*event)) static_cast<decoder*>(to)->Decoded.push_back(*std::move(input));
    };
    termpaint_input_set_raw_filter_cb(self->Library.get(), filter, self.get());
    termpaint_input_set_event_cb(self->Library.get(), take, self.get());
}

// Stands here because unique_ptr can delete a decoder only where its type is complete.
Keyboard::~Keyboard() = default;

std::vector<Input> Keyboard::Add(std::string_view bytes) {
    while (!bytes.empty()) bytes.remove_prefix(self->Pasted ? self->TakePasted(bytes) : self->TakeKeys(bytes));
    // Leaves an empty list behind, so no input is given out twice.
    return std::exchange(self->Decoded, {});
}

std::vector<Input> Keyboard::Flush() {
    // Only puts the paste into Decoded; the Add below gives it out, even with no bytes.
    if (self->Pasted) self->EndPaste();
    return Add(self->HoldsBack() ? "\x1b[0n" : "");  // a report that means nothing, and ends whatever has begun
}

// Gives at least one input or an error. Bytes that make no input yet, such as half a sequence,
// lead to another round with a shorter wait.
base::Result<std::vector<Input>> Keyboard::Read(base::Context& ctx, Terminal& terminal) {
    for (;;) {
        auto limit = base::Context::Clock::duration::max();
        if (self->HoldsBack()) limit = escapeWait;
        if (self->Pasted) limit = pasteWait;
        base::Context waiting(ctx, limit);
        const auto bytes = terminal.Read(waiting);
        // When only the short wait ran out, this is no failure, and Flush below finishes what was
        // held back.
        if (!bytes && (ctx.Cancelled() || !waiting.Cancelled())) return bytes.error();
        if (bytes && bytes->empty()) return ErrTerminalGone;
        if (auto inputs = bytes ? Add(*bytes) : Flush(); !inputs.empty()) return inputs;
    }
}

}  // namespace cli::term
