// What a Page is made of. For this folder, and for the tab that feeds it the browser's events.
#pragma once
#include <atomic>

#include "assistant/browser/page/cast.h"
#include "assistant/browser/page/page.h"
#include "assistant/browser/page/worlds.h"
#include "base/turn.h"

namespace browser {

// The marks of one chat: no number is given out twice.
struct Marks {
    base::Turn Listing;
    int Next = 1;  // guarded by Listing
};

struct PageCore {
    PageCore(std::shared_ptr<devtools::Connection> connection, std::string session, std::string target,
             std::shared_ptr<browser::Marks> marks)
        : Session(std::move(connection), std::move(session)),
          Progress(std::move(target)),
          Marks(std::move(marks)) {}

    void Take(const devtools::Event& event);  // on the connection's thread
    void Close(const base::Error& why);

    devtools::Answer Ask(base::Context& ctx, ScriptCall call) { return Worlds.Call(ctx, "", std::move(call)); }
    // The same, but asks the next document when this one goes meanwhile. For what changes nothing.
    devtools::Answer Read(base::Context& ctx, const ScriptCall& call);
    // Waits for news of the page, at most for `time`. Fails when the page can't go on.
    base::Result<> Pause(base::Context& ctx, Clock::duration time);

    devtools::Session Session;
    browser::Progress Progress;
    browser::Worlds Worlds{Session, Progress};
    browser::Cast Cast{Session};
    const std::shared_ptr<browser::Marks> Marks;
    base::Turn Acting;
    std::atomic<bool> HeldByPerson = false;
    std::atomic<int> LastWatch = 0;
    std::atomic<int> Fills = 0;  // which ones LookAgain looks at

    std::mutex NetworkMutex;
    int NetworkUsers = 0;  // guarded by NetworkMutex
};

// Whether nothing more can be done on the page in this call, whatever the frame.
bool EndsTheCall(base::Context& ctx, const base::Error& error);

}  // namespace browser
