// Screen control: one chat's hands on the person's computer. Begin here. input.h moves the pointer and types,
// aim.h clicks what a screenshot showed, apps/ works applications through their controls.
#pragma once
#include <deque>

#include "assistant/screen/computer.h"
#include "assistant/screen/hand_over.h"
#include "base/time.h"

namespace screen {

// Any other word allows looking, as "screen" does, and no control.
inline constexpr std::string_view ScopeNone = "none";
inline constexpr std::string_view ScopeScreen = "screen";
inline constexpr std::string_view ScopeFull = "full";

// Something that the agent did, for the person.
struct Action {
    std::string Kind{};
    std::string Detail{};
    int X = 0, Y = 0;
    base::Time At{};
};
constexpr auto JsonFields(const Action&) {
    return json::Fields{
        json::Field("kind", &Action::Kind),
        json::Field("detail", &Action::Detail),
        json::Field("x", &Action::X, json::WhenSet),
        json::Field("y", &Action::Y, json::WhenSet),
        json::Field("at", &Action::At),
    };
}

// The window's own browser. Either may be missing.
struct EmbeddedBrowsing {
    std::function<base::Result<>(base::Context& ctx, const std::string& url)> Navigate{};  // the chat's tab
    std::function<bool(const std::string& url)> ShowURL{};  // whether the window took it into its panel
};

struct ControllerOptions {
    IdleWatch Idle{};
    std::chrono::milliseconds RateWindow = std::chrono::minutes(1);
    std::chrono::milliseconds LayoutLife = std::chrono::minutes(30);
};

// How far a chat may go, and what it remembers between its steps. A new one may look, and control nothing.
// Safe to use from several threads; no listener is called under a lock.
class Controller : public HandOver {
public:
    explicit Controller(screen::Computer& computer, ControllerOptions options = {})
        : HandOver(computer.Ports, options.Idle), Computer(computer), options(options) {}

    screen::Computer& Computer;

    void SetScope(std::string_view scope);  // any but "none" ends a stop
    std::string Scope() const;
    void Stop();
    bool Stopped() const;

    void SetOnAction(std::function<void(const Action&)> listener);
    void SetEmbeddedBrowsing(EmbeddedBrowsing browsing);
    EmbeddedBrowsing Embedded() const;

    // The gates.
    base::Result<> AllowView() const;          // to look
    base::Result<> PermittedView() const;      // to control; nothing is counted
    base::Result<> Permitted();                // the same, as one of the 240 events of a minute
    base::Result<> Allow(base::Context& ctx);  // for pointer and keys: the person's turn first, then Permitted
    // After any wait behind a gate: meanwhile the task may have ended, or the person stopped or taken over.
    base::Result<> StillAllowed(base::Context& ctx) const;
    base::Result<base::Turn::Held> TakeInput(base::Context& ctx);  // the input lock, and then StillAllowed

    // Both tell the listener. After Record, a click or key of the person's means that they take over.
    void Record(Action action);
    void RecordInBackground(Action action);

    // The application that keys are meant for; without a name, whichever is in front. The process id tells
    // two of one name apart.
    void SetTarget(std::string_view name, int pid = 0);
    AXApp Target() const;

    // Remembers where the windows are as a screenshot is taken.
    void NoteScreen();
    std::vector<Window> NotedWindows() const;  // none when that is too long ago

private:
    base::Result<> controlsLocked() const;

    const ControllerOptions options;

    // Guarded by mutex.
    mutable std::mutex mutex;
    std::string scope;
    bool stopped = false;
    std::deque<Clock::time_point> events;
    std::function<void(const Action&)> onAction;
    EmbeddedBrowsing embedded;
    AXApp target;
    std::vector<Window> layout;
    Clock::time_point layoutAt;
};

}  // namespace screen
