// What the person does to a run while it goes on: change its mode, pause it, write to it.
#pragma once
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "assistant/permissions/policy.h"
#include "base/hold.h"

namespace assistant {
class Session;
}

namespace ui {

// Between the socket's reader and the run. Safe to use from several threads.
class RunControls {
public:
    // For the run, as it comes about. A mode or a pause that the person has chosen is carried over.
    void Attach(std::shared_ptr<assistant::Policy> policy);
    void AllowPausing();
    base::Hold Attach(assistant::Session& session);
    std::vector<std::string> TakeNotes();

    // For the reader. The first two give none, and do nothing, while the run isn't that far.
    std::optional<assistant::Mode> SetMode(assistant::Mode mode);  // the one before
    std::optional<bool> SetPaused(bool paused);                    // whether it is paused now
    void AddNote(std::string_view note);

private:
    // Guarded by mutex.
    std::mutex mutex;
    std::shared_ptr<assistant::Policy> policy;
    std::optional<assistant::Mode> chosenMode;
    std::optional<bool> wantsPause;  // none: it can't pause yet
    assistant::Session* session = nullptr;
    std::vector<std::string> notes;
};

}  // namespace ui
