/*
 * Holds what the person wants of a run, and passes it on to the policy and the session as these
 * appear. The socket's reader sets the mode, the pause and the notes, while the run attaches its
 * parts and takes the notes; one mutex covers both sides.
 */
#include "desktop/ui/agent/controls.h"

#include "assistant/run/session.h"
#include "base/text.h"

namespace ui {

void RunControls::Attach(std::shared_ptr<assistant::Policy> next) {
    std::lock_guard lock(mutex);
    policy = std::move(next);
    // A policy that replaces an earlier one would otherwise fall back to its own mode.
    if (chosenMode) policy->SetMode(*chosenMode);
}

void RunControls::AllowPausing() {
    std::lock_guard lock(mutex);
    // Turns none into false, from where SetPaused takes effect.
    wantsPause = false;
}

base::Hold RunControls::Attach(assistant::Session& opened) {
    std::lock_guard lock(mutex);
    session = &opened;
    if (wantsPause == true) session->Pause();
    // Has to be let go before the session ends, or SetPaused would use a dead pointer.
    return base::Hold([this] {
        std::lock_guard again(mutex);
        session = nullptr;
    });
}

std::vector<std::string> RunControls::TakeNotes() {
    std::lock_guard lock(mutex);
    return std::exchange(notes, {});
}

std::optional<assistant::Mode> RunControls::SetMode(assistant::Mode mode) {
    std::lock_guard lock(mutex);
    if (!policy) return std::nullopt;
    const auto before = policy->Mode();
    policy->SetMode(mode);
    chosenMode = mode;
    return before;
}

std::optional<bool> RunControls::SetPaused(bool paused) {
    std::lock_guard lock(mutex);
    if (!wantsPause) return std::nullopt;
    wantsPause = paused;
    // Only noted for now; Attach pauses the session when it opens.
    if (!session) return paused;
    if (paused)
        session->Pause();
    else
        session->Resume();
    return session->Paused();
}

void RunControls::AddNote(std::string_view note) {
    const auto words = text::Trim(note);
    std::lock_guard lock(mutex);
    if (!words.empty()) notes.emplace_back(words);
}

}  // namespace ui
