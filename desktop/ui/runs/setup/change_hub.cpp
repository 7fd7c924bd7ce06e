#include "desktop/ui/runs/setup/change_hub.h"

namespace ui {

ChangeHub::Signal ChangeHub::Subscribe() {
    auto signal = std::make_shared<base::Queue<bool>>(1);
    std::lock_guard lock(mutex);
    std::erase_if(subscribers, [](const auto& each) { return each.expired(); });
    subscribers.push_back(signal);
    return signal;
}

void ChangeHub::Publish() {
    std::lock_guard lock(mutex);
    for (const auto& each : subscribers)
        if (const auto signal = each.lock()) signal->TryPush(true);
}

Handler AnnouncesMCPChange(ChangeHub& hub, Handler route) {
    return [&hub, route = std::move(route)](Call& call) -> base::Result<> {
        TRY(route(call));
        if (call.Writer.Status() < 300) hub.Publish();
        return {};
    };
}

}  // namespace ui
