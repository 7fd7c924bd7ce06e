// A page's live picture. The browser casts a page only once, so all who watch share one cast.
#pragma once
#include <atomic>

#include "assistant/browser/devtools/session.h"
#include "assistant/browser/page/records.h"

namespace browser {

// Safe to use from several threads. No function of it waits for the browser.
class Cast {
public:
    explicit Cast(devtools::Session& session) : session(session) {}

    // `onFrame` runs under the Cast's lock, so that none runs after Leave: it must only put the frame away.
    int Join(int maxWidth, int maxHeight, std::function<void(const CastFrame&)> onFrame);
    void Leave(int watcher);
    void Take(const json::Value& frameEvent);
    void Restart();  // after a crash
    // At each event of the page: while that moves to another process, the browser refuses to start a cast.
    void RetryRefused();

private:
    struct watcher {
        int Width, Height;
        std::function<void(const CastFrame&)> OnFrame;
    };
    void adjustLocked();

    devtools::Session& session;
    const std::shared_ptr<std::atomic<bool>> refused =
        std::make_shared<std::atomic<bool>>();  // answers come late

    // Guarded by mutex.
    std::mutex mutex;
    std::map<int, watcher> watchers;
    int lastWatcher = 0;
    int width = 0, height = 0;      // of the cast; 0: there is none
    std::optional<CastFrame> last;  // a still page sends no other
    double lastTime = 0;            // of `last`, by the browser's clock, in seconds
};

}  // namespace browser
