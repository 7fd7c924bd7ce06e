// What becomes of each event of a run: its media are kept, the chat is written, uses are counted, and whoever
// watches is told.
#pragma once
#include <functional>
#include <memory>
#include <string>

#include "assistant/event.h"
#include "desktop/ui/runs/history.h"

namespace ui {

// Agents in the background call these after the run too: they must own what they use. Each may be missing.
struct RunWatcher {
    std::function<void(const assistant::Event&)> OnEvent;
    std::function<void(const store::ChatUsage&)> OnUsage;
};

// Never fails the run. Safe to use from several threads.
class RunEvents : public assistant::EventSink {
public:
    // `request`: the person's words, as typed.
    RunEvents(store::Store& store, const std::string& chatID, const std::string& model, std::string request,
              RunWatcher watcher);

    base::Result<> Emit(const assistant::Event& event) override;
    void Close();
    void TellLoss();  // of what History could not save; each event and Close do so too

    AgentHistory History;

private:
    void pass(const assistant::Event& event);

    store::Store& store;
    const std::string chatID;
    const std::string request;
    const RunWatcher watcher;
};

}  // namespace ui
