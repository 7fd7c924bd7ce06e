// Who holds a tab, the agent or the person, and what the person did meanwhile.
#pragma once
#include <atomic>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "assistant/browser/tab/state.h"
#include "base/context.h"

namespace browser {

struct ControlChange {
    std::string Session, Tab;
    bool Held = false;
    std::string Reason{};      // of a take
    std::string Summary{};     // of a release
    bool ToolWaiting = false;  // a tool waits for this release, and reports the summary itself
};

// Safe to use from several threads.
class Control {
public:
    // They may read it. Passed comes in the order of the changes, and must not take or release it.
    struct Hooks {
        std::function<bool()> TaskRunning;          // in the tab's chat
        std::function<std::string()> Showing;       // "\"Title\" (address)"
        std::function<void(ControlChange)> Passed;  // Session and Tab are still to be filled in
        std::function<void()> Changed;
    };
    // `held` is kept true while the person holds the tab: the page looks at it before each key.
    Control(Hooks hooks, std::atomic<bool>& held) : hooks(std::move(hooks)), held(held) {}

    void UserInput();  // the person acts: a tab that the agent is using becomes theirs
    void Take(const std::string& title = {}, const std::string& reason = {});
    void Release(const std::string& note);  // nothing happens unless the person holds it
    void Log(const std::string& entry);     // the same
    void AgentActed();

    bool Held() const;
    ControlInfo Info() const;
    // The summary of what the person did; empty, at once, when they don't hold the tab.
    base::Result<std::string> AwaitHandBack(base::Context& ctx);
    // Gives the tab to the person, calls `given` and waits as above.
    base::Result<std::string> Ask(base::Context& ctx, const std::string& title, const std::string& reason,
                                  const std::function<void()>& given);

private:
    void take(bool asked, const std::string& title, const std::string& reason);
    void logLocked(const std::string& entry);
    base::Result<std::string> await(base::Context& ctx, int releasesBefore);

    const Hooks hooks;
    std::atomic<bool>& held;

    // From a change of hands until it has been told; before mutex. A take that was told after its release
    // would pause the run with nothing left to hand back.
    std::mutex passing;

    // Guarded by mutex.
    mutable std::mutex mutex;
    std::condition_variable released;
    ControlInfo info{.Holder = "agent"};
    bool agentActed = false;
    int waiting = 0, releases = 0;
    std::vector<std::string> log;
    std::string summary;
};

}  // namespace browser
