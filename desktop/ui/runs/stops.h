// How the page stops a chat's runs, and how signing out stops them all.
#pragma once
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/hold.h"
#include "desktop/ui/http/call.h"

namespace ui {

struct StopRunRequest {
    std::string ChatID;
};
constexpr auto JsonFields(const StopRunRequest&) {
    return json::Fields{json::Field("chatId", &StopRunRequest::ChatID)};
}

struct StopRunResponse {
    bool Stopped = false;
};
constexpr auto JsonFields(const StopRunResponse&) {
    return json::Fields{json::Field("stopped", &StopRunResponse::Stopped)};
}

// Why a run's Context ends when the person has pressed Stop: its chat says so from then on.
inline constexpr base::ErrorKind ErrStopped{"cancelled"};

// What else ends with a chat's runs. Neither is called for a chat that had none.
struct StopHooks {
    using Hook = std::function<void(const std::string& chatID)>;
    Hook Interrupt = [](auto&) {};  // by the route: its use of the screen, until its next run
    Hook EndScope = [](auto&) {};   // by StopAll: its right to the screen and the browser
};

// Safe to use from several threads. It must outlive what it gives out.
class RunStops {
public:
    explicit RunStops(StopHooks hooks = {}) : hooks(std::move(hooks)) {}

    // While it is held, stopping the chat cancels `run`. A blank id files nothing.
    base::Hold Register(std::string_view chatID, base::Context& run);
    // False: it had no run. Does not wait for the runs to end.
    bool Stop(std::string_view chatID, const base::Error& why = base::ErrCancelled);
    std::vector<std::string> StopAll(const base::Error& why);  // the chats that it stopped

    // Until the chat's stopped runs have stored their ends, which its next run must read. Gives up on one that
    // does not end.
    void AwaitStopped(base::Context& ctx, std::string_view chatID);
    // Whether no run that goes on was registered before this one: two at once would do the same work twice.
    bool IsFirst(std::string_view chatID, const base::Context& run);

    base::Result<> StopRun(Call& call);

private:
    struct handle;
    std::vector<std::shared_ptr<handle>> handlesOf(std::string_view chatID);
    bool stopThen(const StopHooks::Hook& hook, const std::string& chatID, const base::Error& why);

    const StopHooks hooks;

    // Guarded by mu, which is never held while a run is cancelled.
    std::mutex mu;
    std::map<std::string, std::vector<std::shared_ptr<handle>>, std::less<>> stops;
};

}  // namespace ui
