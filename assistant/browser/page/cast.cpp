#include "assistant/browser/page/cast.h"

#include "assistant/browser/devtools/values.h"
#include "base/random.h"

namespace browser {

using namespace devtools;

namespace {
constexpr double longestDelay = 10;  // seconds; what is older comes from a clock that was set back
}

int Cast::Join(int maxWidth, int maxHeight, std::function<void(const CastFrame&)> onFrame) {
    std::lock_guard lock(mutex);
    if (last) onFrame(*last);
    watchers[++lastWatcher] = {maxWidth, maxHeight, std::move(onFrame)};
    adjustLocked();
    return lastWatcher;
}

void Cast::Leave(int watcher) {
    std::lock_guard lock(mutex);
    watchers.erase(watcher);
    adjustLocked();
}

void Cast::Restart() {
    std::lock_guard lock(mutex);
    if (width > 0) width = -1;
    adjustLocked();
}

void Cast::RetryRefused() {
    if (refused->exchange(false)) Restart();
}

void Cast::adjustLocked() {
    int widest = 0, highest = 0;
    for (const auto& [id, each] : watchers) {
        widest = std::max(widest, each.Width);
        highest = std::max(highest, each.Height);
    }
    if (widest == width && highest == height) return;
    if (width != 0) session.Tell("Page.stopScreencast");
    width = widest;
    height = highest;
    if (width == 0) return last.reset();
    session.Tell("Page.startScreencast",
                 {{"format", "jpeg"}, {"quality", 60}, {"maxWidth", width}, {"maxHeight", height}},
                 [refused = refused](const Answer& answer) { *refused = !answer; });
}

void Cast::Take(const json::Value& frameEvent) {
    session.Tell("Page.screencastFrameAck",
                 {{"sessionId", IntAt(frameEvent, "sessionId")}});  // or no more come
    auto jpeg = base::FromBase64(json::Text(json::Find(frameEvent, "data")));
    const auto& about = At(frameEvent, "metadata");
    std::lock_guard lock(mutex);
    if (!jpeg || watchers.empty()) return;
    // The browser packs several pictures at a time, so an older one may come last, and would stay.
    const double time = NumberAt(about, "timestamp");
    if (last && time < lastTime && time > lastTime - longestDelay) return;
    lastTime = time;
    last = CastFrame{std::move(*jpeg), NumberAt(about, "deviceWidth"), NumberAt(about, "deviceHeight"),
                     NumberAt(about, "scrollOffsetX"), NumberAt(about, "scrollOffsetY")};
    for (const auto& [id, each] : watchers) each.OnFrame(*last);
}

}  // namespace browser
