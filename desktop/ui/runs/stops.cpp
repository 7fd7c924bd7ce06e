#include "desktop/ui/runs/stops.h"

#include "base/text.h"

namespace ui {
namespace {

using namespace std::chrono_literals;

constexpr auto patience = 10s;  // a tool may ignore that it is cancelled

}  // namespace

// A run may end, and its Context with it, while Stop has this in hand.
struct RunStops::handle {
    std::recursive_mutex Mutex;  // what wakes on the cancellation may give the handle back
    base::Context* Run = nullptr;
};

base::Hold RunStops::Register(std::string_view chatID, base::Context& run) {
    const std::string id(text::Trim(chatID));
    if (id.empty()) return {};
    const auto filed = std::make_shared<handle>();
    filed->Run = &run;
    std::lock_guard lock(mu);
    stops[id].push_back(filed);
    return base::Hold([this, id, filed] {
        {
            std::lock_guard lock(filed->Mutex);
            filed->Run = nullptr;
        }
        std::lock_guard lock(mu);
        std::erase(stops[id], filed);
        if (stops[id].empty()) stops.erase(id);
    });
}

std::vector<std::shared_ptr<RunStops::handle>> RunStops::handlesOf(std::string_view chatID) {
    std::lock_guard lock(mu);
    const auto found = stops.find(text::Trim(chatID));
    return found == stops.end() ? std::vector<std::shared_ptr<handle>>() : found->second;
}

void RunStops::AwaitStopped(base::Context& ctx, std::string_view chatID) {
    const auto isEnding = [](const auto& filed) {
        std::lock_guard lock(filed->Mutex);
        return filed->Run && filed->Run->Cancelled();
    };
    base::Context limited(ctx, patience);
    while (std::ranges::any_of(handlesOf(chatID), isEnding) && limited.Sleep(10ms)) {
    }
}

bool RunStops::IsFirst(std::string_view chatID, const base::Context& run) {
    for (const auto& filed : handlesOf(chatID)) {
        std::lock_guard lock(filed->Mutex);
        if (filed->Run == &run) break;
        if (filed->Run && !filed->Run->Cancelled()) return false;
    }
    return true;
}

bool RunStops::Stop(std::string_view chatID, const base::Error& why) {
    const auto handles = handlesOf(chatID);
    for (const auto& filed : handles) {
        std::lock_guard lock(filed->Mutex);
        if (filed->Run) filed->Run->Cancel(why);
    }
    return !handles.empty();
}

bool RunStops::stopThen(const StopHooks::Hook& hook, const std::string& chatID, const base::Error& why) {
    if (!Stop(chatID, why)) return false;
    hook(chatID);
    return true;
}

std::vector<std::string> RunStops::StopAll(const base::Error& why) {
    std::vector<std::string> ids;
    {
        std::lock_guard lock(mu);
        for (const auto& [id, handles] : stops) ids.push_back(id);
    }
    std::erase_if(ids, [&](const std::string& id) { return !stopThen(hooks.EndScope, id, why); });
    return ids;
}

base::Result<> RunStops::StopRun(Call& call) {
    const auto asked = call.Body<StopRunRequest>({.Limit = 4096}).value_or(StopRunRequest{});
    return call.Answer(
        StopRunResponse{stopThen(hooks.Interrupt, std::string(text::Trim(asked.ChatID)), ErrStopped)});
}

}  // namespace ui
