/*
 * Turns single characters from a raw terminal into one finished input. Instance::Readline makes a
 * line for each call; its Read loop draws, reads a character and hands it to handle, or to
 * handlePasted within a paste, until one of them returns a result. Plain editing keys act on the
 * Buffer through tables, the others have code of their own. Paste mode and history live in the
 * session, so a paste can go on over several calls.
 */
#include "cli/readline/readline.h"

#include <optional>
#include <utility>

#include "base/text.h"
#include "cli/readline/display.h"

namespace cli::readline {
namespace {

// Ctrl keeps the low five bits of a letter: 'A' is 0x41 and becomes 1.
constexpr char32_t control(char letter) { return static_cast<char32_t>(letter) & 0x1F; }
constexpr char32_t enter = '\r', escape = 0x1B, backspace = 0x7F;

// Keys that only edit; the rest needs more than the text.
using edit = void (Buffer::*)();
// These are looked up before the switch in handle, so a key listed here never reaches it. Ctrl+H
// and 0x7F both remove, as terminals differ in what Backspace sends.
constexpr std::pair<char32_t, edit> keys[] = {
    {control('A'), &Buffer::MoveToStart},     {control('E'), &Buffer::MoveToEnd},
    {control('B'), &Buffer::MoveLeft},        {control('F'), &Buffer::MoveRight},
    {control('H'), &Buffer::Remove},          {backspace, &Buffer::Remove},
    {control('K'), &Buffer::DeleteRemaining}, {control('U'), &Buffer::DeleteBefore},
    {control('W'), &Buffer::DeleteWord},
};
constexpr std::pair<char32_t, edit> keysWithAlt[] = {
    {'b', &Buffer::MoveLeftWord}, {'f', &Buffer::MoveRightWord}, {backspace, &Buffer::DeleteWord}};
constexpr std::pair<std::string_view, edit> namedKeys[] = {
    {"C", &Buffer::MoveRight},    {"D", &Buffer::MoveLeft},   {"3~", &Buffer::Delete},
    {"H", &Buffer::MoveToStart},  {"F", &Buffer::MoveToEnd},  // Home and End have three names each
    {"1~", &Buffer::MoveToStart}, {"4~", &Buffer::MoveToEnd}, {"7~", &Buffer::MoveToStart},
    {"8~", &Buffer::MoveToEnd},
};

bool press(const auto& keys, const auto& key, Buffer& buffer) {
    for (const auto& [name, edit] : keys) {
        if (name != key) continue;
        (buffer.*edit)();
        return true;
    }
    return false;
}

}  // namespace

// One input while it is typed.
class line {
public:
    // The display is built from `prompts` and `buffer`, which are therefore declared before it.
    // Within a paste that an earlier call began, the first row gets the further prompt too. The
    // prefill is taken out of the session, so it serves one input only.
    explicit line(Instance& session)
        : session(session),
          prompts(session.Prompt),
          display(session.terminal->Output, buffer,
                  prompts.UseAlt || session.Pasting ? prompts.AltPrompt : prompts.Prompt, prompts.AltPrompt) {
        buffer.Add(std::exchange(session.Prefill, {}));
    }

    base::Result<std::string> Read() {
        for (;;) {
            // Pasted text is drawn in one go.
            if (!session.terminal->Ready()) display.Show(hint());
            const auto typed = session.terminal->Read();
            if (!typed) return ErrEndOfInput;
            if (auto done = session.Pasting ? handlePasted(*typed) : handle(*typed)) return *std::move(done);
        }
    }

private:
    using result = std::optional<base::Result<std::string>>;  // none: the person types on

    std::string_view hint() const {
        const bool newLine =
            !buffer.IsEmpty() && buffer.Pos() == buffer.Text().size() && buffer.Text().back().IsBreak();
        if (newLine || (buffer.IsEmpty() && prompts.UseAlt)) return prompts.AltPlaceholder;
        if (buffer.IsEmpty() && !session.Pasting) return prompts.Placeholder;
        return "";
    }

    result handle(char32_t typed) {
        if (press(keys, typed, buffer)) return {};
        switch (typed) {
        case control('C'):
            return interrupt();
        case control('D'):
            if (buffer.IsEmpty()) return display.Finish(), ErrEndOfInput;
            buffer.Delete();
            return {};
        case control('G'):
            display.Erase();
            // The text travels in the error and is not put into the history.
            return base::Error::Of(ErrEditPrompt{buffer.String()});
        case control('L'):
            display.ClearScreen();
            return {};
        case control('N'):
            historyNext();
            return {};
        case control('P'):
            historyPrev();
            return {};
        case control('Z'):
            return handleCharCtrlZ();
        case '\t':
            // Typed tabs become eight spaces; handlePasted keeps them as they are.
            buffer.Add("        ");
            return {};
        case '\n':
            // Pasted text without marks around it still comes faster than anybody types.
            if (session.terminal->Burst()) return submit();
            buffer.Add(U'\n');
            return {};
        case enter:
            return submitLine();
        case escape:
            return handleEscape();
        default:
            if (typed >= ' ') buffer.Add(typed);
            return {};
        }
    }

    // Text that is pasted presses no keys: whoever wrote it may be a stranger.
    result handlePasted(char32_t character) {
        switch (character) {
        case control('C'):  // a person for whom the end of the paste got lost
            return interrupt();
        case escape:
            return handleEscape();
        case enter:
            return submitLine();
        case '\n':
            return submit();
        default:
            if (character >= ' ' || character == '\t') buffer.Add(character);
            return {};
        }
    }

    result handleEscape() {
        // The key follows the Escape, and repeated Escapes count as one.
        auto next = session.terminal->Read();
        while (next == escape) next = session.terminal->Read();
        if (!next) return ErrEndOfInput;
        if (*next == '[' || *next == 'O') return handleSequence();
        if (!session.Pasting) press(keysWithAlt, *next, buffer);
        return {};
    }

    // Keys without a character of their own: parameters, then a letter or "~". Unknown ones do nothing.
    result handleSequence() {
        // "[1;5C" comes down to "C" and so moves like the plain arrow, while "[3~" keeps its
        // number.
        std::string parameters;
        std::optional<char32_t> last;
        while ((last = session.terminal->Read()) && *last >= ' ' && *last < '@')
            parameters += static_cast<char>(*last);
        if (!last) return ErrEndOfInput;

        // Before a letter they only say that Shift or the like was held.
        const auto name = (*last == '~' ? parameters : "") + static_cast<char>(*last);
        // The marks around a paste switch the mode. Inside it other sequences are read to their
        // end and dropped, so none of them shows up as text.
        if (name == "200~" || name == "201~") session.Pasting = name == "200~";
        if (session.Pasting || press(namedKeys, name, buffer)) return {};
        if (name == "A") historyPrev();
        if (name == "B") historyNext();
        return {};
    }

    result submitLine() {
        session.terminal->Skip('\n');  // some lines end with both
        return submit();
    }

    result submit() {
        auto text = buffer.String();
        // A further line goes to the newest entry, even when empty. Otherwise an empty input is
        // remembered only within a paste.
        if (session.Prompt.UseAlt)
            session.history.GoOn(text);
        else if (!text.empty() || session.Pasting)
            session.history.Add(text);
        display.Finish("\n");
        return text;
    }

    result interrupt() {
        // Without this the next call would still take keys for pasted text.
        session.Pasting = false;
        display.Finish();
        return ErrInterrupt;
    }

    // The shell has the terminal until it continues us; then the input stands there again.
    result handleCharCtrlZ() {
        // Finish puts the cursor behind the text, so its place is kept here and set again after
        // the pause.
        const auto pos = buffer.Pos();
        display.Finish("\n");
        session.terminal->Suspend();
        if (auto back = session.terminal->SetRawMode(); !back) return back.error();
        buffer.SetPos(pos);
        return {};
    }

    void historyPrev() {
        auto& history = session.history;
        if (history.Pos() == 0) return;
        // Only the step away from the end saves the typed text. With two entries the position goes
        // from 2 to 1 and 0; back at 2, historyNext puts the text in again. Changes to a recalled
        // entry are lost with the next step.
        if (history.Pos() == history.Size()) begun = buffer.String();
        buffer.Replace(history.Prev());
    }

    void historyNext() {
        auto& history = session.history;
        if (history.Pos() == history.Size()) return;
        const auto entry = history.Next();
        buffer.Replace(history.Pos() == history.Size() ? begun : entry);
    }

    Instance& session;
    const Prompts& prompts;
    Buffer buffer;
    Display display;
    std::string begun;  // what was typed before the first look into the history
};

base::Result<std::unique_ptr<Instance>> New(Prompts prompts, int input, int output) {
    auto terminal = TRY(term::NewTerminal(input, output));
    return std::unique_ptr<Instance>(new Instance(std::move(prompts), std::move(terminal), NewHistory()));
}

base::Result<std::string> Instance::Readline() {
    // Only now is the last input sure to be whole: a further line would come with UseAlt or in the
    // same paste.
    if (!Prompt.UseAlt && !Pasting) history.Save();
    TRY(terminal->SetRawMode());
    auto typed = line(*this).Read();
    // Holds for one call, so it has to be set again for each further line.
    Prompt.UseAlt = false;
    // Raw mode stays on during a paste, or the terminal could echo and edit what arrives between
    // two calls.
    if (!Pasting) terminal->UnsetRawMode();
    return typed;
}

}  // namespace cli::readline
