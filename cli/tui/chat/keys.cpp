// Who gets a key: a dialog that is open, the person's bindings, vim, or the built-in keys.
#include <fmt/format.h>

#include <algorithm>

#include "cli/tui/chat/state.h"

namespace cli::tui::chat {
namespace {

constexpr int wheelRows = 3;
// typingPause is how long after a key a sentence still counts as being written; armedFor is how
// long the first press of a quit key stays good for the second.
constexpr std::chrono::seconds typingPause{1}, armedFor{5};

// The text, when nothing but several characters came at once: a file that was dropped on a terminal that
// doesn't mark pastes.
std::string burst(std::span<const term::Input> inputs) {
    // One key without text or with Alt, one paste or one turn of the wheel among the inputs makes
    // the whole batch ordinary input.
    std::string text;
    for (const auto& input : inputs) {
        const auto* key = std::get_if<term::Key>(&input);
        if (!key || key->Alt || key->Text().empty()) return "";
        text += key->Text();
    }
    // A single character is a key press, not a drop.
    return inputs.size() > 1 ? text : "";
}

// Text that answers no approval.
bool isProse(std::string_view typed) { return !typed.empty() && typed != "1" && typed != "2" && typed != "3"; }

}  // namespace

// A batch that attaches as a file is used up whole. If it names none, its keys are handled one by
// one, as typing. Once a key has set quitting, the rest of the batch is dropped.
void Chat::Handle(base::Context& ctx, std::span<const term::Input> inputs) {
    if (const auto dropped = burst(inputs); !dropped.empty() && !hasDialog() && attach(dropped)) return;
    for (const auto& input : inputs) {
        if (quitting) return;
        if (const auto* key = std::get_if<term::Key>(&input)) press(ctx, *key);
        if (const auto* pasted = std::get_if<term::Paste>(&input)) paste(pasted->Text);
        if (const auto* wheel = std::get_if<term::Wheel>(&input); wheel && inspector)
            inspector->Scroll(wheel->Up ? -wheelRows : wheelRows);
    }
}

// The inspector comes first and takes each key, including the one that closes it; the transcript
// must then be printed again. Next come the two actions that work over an open dialog too, then
// the dialog, and last the composer.
void Chat::press(base::Context& ctx, const term::Key& key) {
    if (inspector) {
        if (inspector->Press(key)) return;
        inspector.reset();
        status.clear();
        return transcript.Reprint();
    }
    const auto action = BuiltInAction(key);
    if (action == KeyAction::ToggleTranscript || action == KeyAction::CyclePermissionMode)
        return perform(ctx, *action);
    if (!pressInDialog(ctx, key)) pressInComposer(ctx, key);
}

// False when none is open.
bool Chat::pressInDialog(base::Context& ctx, const term::Key& key) {
    if (!hasDialog()) return false;
    const bool cancel = key.Name == "esc" || key.Chord() == "ctrl+c", enter = key.Chord() == "enter";
    // With a draft in the composer, a "1" typed 0.3 s after the last key goes into the draft, and
    // after a pause of over a second it can answer. A letter goes into the draft after any pause.
    // A key that doesn't go on with the draft is swallowed until the approval has been up for
    // UnreadFor, and a key with Shift decides nothing.
    if (approval) {
        // The prompt has come in the middle of a sentence, whose "1" or Enter must not approve anything.
        const bool goesOn = Clock::now() - typedAt < typingPause || isProse(key.Text());
        if (!cancel && !composer.Empty() && goesOn)
            goOnTyping(key);
        else if (Clock::now() - approval->Since < options().UnreadFor)
            return true;
        else if (const auto decided = key.Shift ? std::nullopt : approval->Prompt.Press(key))
            answer(*decided);
        return true;
    }
    if (cancel) status.clear();
    if (signIn) {
        // signIn is emptied here because an abandoned job's posts are dropped, so endSignIn won't
        // do it.
        if (cancel) std::exchange(signIn, std::nullopt)->Job->Abandon();
    } else if (modelPicker) {
        // The list sees the key before selectModel reads the selection. On Enter the picker is
        // left to selectModel, which keeps it open when there is nothing to take.
        modelPicker->List.Press(key);
        if (cancel) modelPicker.reset();
        if (enter) selectModel(ctx);
    } else {
        if (key.Name == "up" || key.Name == "down") thinkPicker->Move(key.Name == "up" ? -1 : 1);
        // The selection must be read before the picker is reset.
        if (enter) setThink(thinkPicker->Selected());
        if (enter || cancel) thinkPicker.reset();
    }
    return true;
}

// Behind an approval. Enter and the arrows do nothing and don't prolong the wait: they may be meant for it.
void Chat::goOnTyping(const term::Key& key) {
    if (BuiltInAction(key) == KeyAction::DeleteBackward)
        composer.DeleteBackward();
    else if (!key.Text().empty())
        composer.Insert(key.Text());
    else
        return;
    typedAt = Clock::now();
}

// Typing here is what pressInDialog measures its pause from. The person's bindings win over vim,
// and vim wins over the built-in keys; text that none of them takes is inserted, unless Alt was
// held.
void Chat::pressInComposer(base::Context& ctx, const term::Key& key) {
    typedAt = Clock::now();
    const auto builtIn = BuiltInAction(key);
    const bool quitKey = builtIn == KeyAction::Interrupt || builtIn == KeyAction::Exit;
    // After an esc, a key other than Escape disarms. Otherwise only the quit keys leave things
    // armed, so that the second ctrl+c still finds the first.
    if (armed == "esc" ? builtIn != KeyAction::Escape : !quitKey) disarm();

    // Loaded at the first key that reaches the composer and then kept, so that problems with the
    // bindings are reported once.
    if (!bindings) {
        bindings = LoadKeybindings();
        for (const auto& diagnostic : bindings->Diagnostics)
            transcript.Add(Role::Error, "keybindings: " + diagnostic);
    }
    if (const auto bound = bindings->Find(key)) return perform(ctx, *bound);
    // An Escape that vim uses goes no further: it neither stops a job nor arms the clearing of the
    // input.
    if (builtIn == KeyAction::Escape && vim.Escape()) return;
    if (!key.Text().empty() && vim.Type(key.Text(), composer)) return;
    if (builtIn) return perform(ctx, *builtIn);
    if (!key.Alt) composer.Insert(key.Text());
}

void Chat::perform(base::Context& ctx, KeyAction action) {
    switch (action) {
    case KeyAction::CompleteOrSubmit:
        // An Enter that applied a completion doesn't also send the message.
        if (!completions().ApplyOnEnter()) submit(ctx);
        return;
    case KeyAction::Submit:
        return submit(ctx);
    case KeyAction::Newline:
        return composer.Insert("\n");
    case KeyAction::HistoryPrevious:
        return moveVertically(-1);
    case KeyAction::HistoryNext:
        return moveVertically(1);
    case KeyAction::CursorLeft:
    case KeyAction::CursorRight:
        composer.MoveHorizontal(action == KeyAction::CursorLeft ? -1 : 1);
        return;
    case KeyAction::CursorWordLeft:
    case KeyAction::CursorWordRight:
        composer.MoveWord(action == KeyAction::CursorWordLeft ? -1 : 1);
        return;
    case KeyAction::CursorLineStart:
        composer.MoveToLineStart();
        return;
    case KeyAction::CursorLineEnd:
        composer.MoveToLineEnd();
        return;
    case KeyAction::DeleteBackward:
        return composer.DeleteBackward();
    case KeyAction::DeleteForward:
        return composer.DeleteForward();
    case KeyAction::DeleteWordBackward:
        return composer.DeleteWordBackward();
    case KeyAction::Clear:
        return composer.Clear();
    case KeyAction::Complete:
        completions().Apply();
        return;
    case KeyAction::ScrollUp:
    case KeyAction::ScrollDown:
        // What is printed lies in the terminal's scroll-back, which only the terminal can move.
        status = "press shift+page up, or turn the wheel, to scroll";
        return;
    case KeyAction::ToggleTranscript:
        // This action can come straight from press, past the disarming in pressInComposer.
        disarm();
        return transcript.ToggleDetails();
    case KeyAction::CyclePermissionMode:
        return togglePermissionMode();
    case KeyAction::ToggleVim:
        return toggleVim();
    case KeyAction::Interrupt:
        return interrupt();
    case KeyAction::Exit:
        // With text in the composer this key does nothing, so that a draft can't be lost by it.
        if (composer.Empty()) armQuit("ctrl+d");
        return;
    case KeyAction::Escape:
        return escape();
    }
}

void Chat::paste(std::string_view text) {
    if (!hasDialog() || (approval && !inspector)) {  // behind an approval typing goes on too
        disarm();
        typedAt = Clock::now();
        if (!attach(text)) composer.Paste(text);
    } else if (modelPicker && !inspector) {
        // A paste adds to the picker's filter; the sign-in and thinking dialogs take none.
        modelPicker->List.Type(text);
    }
}

// False when the text names no file for the model.
bool Chat::attach(std::string_view text) { return options().MultiModal && composer.InsertFiles(text); }

// While history is being browsed, it goes on before anything else. Otherwise the completions get
// the key, then the cursor within the text, then the history. A draft with a line break never
// starts browsing, so moving past its first or last row doesn't replace it.
void Chat::moveVertically(int direction) {
    if (composer.Browsing() && composer.MoveHistory(direction)) return;
    if (completions().Move(direction) || composer.MoveVertical(direction)) return;
    if (!composer.Now().Runes.contains(U'\n')) composer.MoveHistory(direction);
}

// A draft is cleared before any job is stopped. With a draft and a job going on, the first press
// clears, the second stops, the third arms and the fourth quits.
void Chat::interrupt() {
    if (composer.Empty()) {
        if (!stop()) armQuit("ctrl+c");
        return;
    }
    composer.Clear();
    armed.clear();
    status.clear();
}

void Chat::escape() {
    if (stop()) return;
    status.clear();
    // The exchange disarms in any case, so after a clearing esc the next one only arms again.
    if (std::exchange(armed, "") == "esc") return composer.Clear();
    armed = "esc";
    // An esc on an empty composer is armed too, but silently, as there is nothing to clear.
    if (!composer.Empty()) status = "press esc again to clear input";
}

// Compared before armed is overwritten: ctrl+c followed by ctrl+d only arms the second chord. A
// second ctrl+c after 4 s quits; after 6 s it counts as a first one and starts another 5 s.
void Chat::armQuit(std::string_view chord) {
    // The chat is kept nowhere: a key that was pressed minutes ago means nothing any more.
    quitting = armed == chord && Clock::now() < armedUntil;
    armed = chord;
    armedUntil = Clock::now() + armedFor;
    status = fmt::format("press {} again to quit", chord);
}

void Chat::disarm() {
    armed.clear();
    armedUntil = Clock::time_point::max();
    // Only hints that begin this way are removed, so other status texts survive the next key.
    if (status.starts_with("press ")) status.clear();
}

}  // namespace cli::tui::chat
