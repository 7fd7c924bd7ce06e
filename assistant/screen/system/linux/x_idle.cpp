// When the person last touched the mouse or the keyboard. Only the times are kept, never which key it was.
#include <xcb/xinput.h>

#include <algorithm>
#include <mutex>
#include <thread>

#include "assistant/screen/system/linux/x11/x_server.h"

namespace screen {
namespace {

using clock = base::Context::Clock;

constexpr std::uint32_t firstWheelButton = 4, lastWheelButton = 7;

// Raw events name the device that they came from, and reach us whoever has the focus or a grab.
bool listen(XServer& x) {
    if (!x.Has(xcb_input_id)) return false;
    if (!x.Await(xcb_input_xi_query_version_reply, xcb_input_xi_query_version(x, 2, 2))) return false;
    const struct {
        xcb_input_event_mask_t Head{XCB_INPUT_DEVICE_ALL_MASTER, 1};
        std::uint32_t Events = XCB_INPUT_XI_EVENT_MASK_RAW_KEY_PRESS |
                               XCB_INPUT_XI_EVENT_MASK_RAW_BUTTON_PRESS | XCB_INPUT_XI_EVENT_MASK_RAW_MOTION;
    } mask;
    xcb_input_xi_select_events(x, x.Root(), 1, &mask.Head);
    return x.Sync().has_value();
}

class idle : public IdlePort {
public:
    explicit idle(const Session& session) {
        auto x = XServer::Open(session);
        if (!x || !listen(*x)) return;
        anyInput = clock::now();
        watcher = std::jthread([this, x = std::move(*x)]() mutable { watch(x); });
    }
    ~idle() override { life.Cancel(); }

    std::optional<Duration> SinceAnyInput() override {
        std::lock_guard lock(mutex);
        if (!anyInput) return std::nullopt;
        return since(anyInput);
    }

    Duration SinceClick() override {
        std::lock_guard lock(mutex);
        return since(click);
    }

    Duration SinceClickOrKey() override {
        std::lock_guard lock(mutex);
        return since(std::max(click, key));
    }

private:
    using moment = std::optional<clock::time_point>;
    static Duration since(moment then) { return then ? clock::now() - *then : Never; }

    void watch(XServer& x) {
        const auto ours = x.TestDevices();
        while (auto event = x.NextEvent(life)) {
            if (event->response_type != XCB_GE_GENERIC) continue;
            const auto& raw = *reinterpret_cast<xcb_input_raw_button_press_event_t*>(event.get());
            if (std::ranges::count(ours, raw.sourceid)) continue;
            const bool wheel = raw.detail >= firstWheelButton && raw.detail <= lastWheelButton;
            std::lock_guard lock(mutex);
            anyInput = clock::now();
            if (raw.event_type == XCB_INPUT_RAW_BUTTON_PRESS && !wheel) click = anyInput;
            if (raw.event_type == XCB_INPUT_RAW_KEY_PRESS) key = anyInput;
        }
        std::lock_guard lock(mutex);
        anyInput.reset();
    }

    base::Context life;

    // Guarded by mutex.
    std::mutex mutex;
    moment anyInput, click, key;

    std::jthread watcher;
};

}  // namespace

std::shared_ptr<IdlePort> NewIdle(const Session& session) { return std::make_shared<idle>(session); }

}  // namespace screen
