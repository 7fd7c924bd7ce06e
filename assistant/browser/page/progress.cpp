#include "assistant/browser/page/progress.h"

#include <algorithm>

#include "assistant/browser/devtools/values.h"
#include "base/text.h"

namespace browser {
namespace {

using namespace devtools;
using namespace std::chrono_literals;

constexpr auto youngRequest = 3s;  // an older one is a long poll
// An answer that nobody reads never finishes: it is over when it has begun and gone quiet.
constexpr auto quietAnswer = 250ms;
constexpr std::size_t mostRequests = 2000, mostFrames = 1000;

// Streams never end, and nothing that the page shows waits for the others.
constexpr std::string_view untracked[] = {"EventSource",        "WebSocket", "Media",     "Ping",    "Prefetch",
                                          "CSPViolationReport", "Other",     "Preflight", "Manifest"};

}  // namespace

void Progress::Take(const Event& event) {
    std::lock_guard lock(mutex);
    if (event.Method.starts_with("Network."))
        takeRequestLocked(event.Method, event.Params);
    else if (event.Method == "Page.javascriptDialogOpening")
        now.Dialog = true;
    else if (event.Method == "Page.javascriptDialogClosed")
        now.Dialog = false;
    else if (event.Method == "Page.windowOpen")
        now.Windows++;
    else if (event.Method == "Inspector.targetCrashed")
        now.Navigating = now.Dialog = false;
    else if (event.Method.starts_with("Page.") && event.Method != "Page.screencastFrame")
        takeFrameLocked(event.Method, event.Params);
    else
        return;
    now.Version++;
    changed.notify_all();
}

void Progress::takeFrameLocked(std::string_view method, const json::Value& params) {
    const auto id =
        method == "Page.frameNavigated" ? TextAt(At(params, "frame"), "id") : TextAt(params, "frameId");
    const auto frame = std::ranges::find(frames, id, &Frame::ID);
    if (method == "Page.frameAttached") {
        if (frame == frames.end() && frames.size() < mostFrames)
            frames.push_back({id, TextAt(params, "parentFrameId"), ++documents});
    } else if (method == "Page.frameDetached" && id != main) {
        dropChildrenLocked(id);
        std::erase_if(frames, [&](const Frame& each) { return each.ID == id; });
    } else if (method == "Page.frameNavigated" && frame != frames.end()) {
        frame->Document = ++documents;
        dropChildrenLocked(id);
    } else if (method == "Page.domContentEventFired" && committed) {
        now.Navigating = false;
    }
    if (id != main) return;

    const bool requested =
        method == "Page.frameRequestedNavigation" && TextAt(params, "disposition") == "currentTab";
    if (requested || method == "Page.frameStartedLoading" || method == "Page.frameStartedNavigating") {
        now.Starts++;
        now.Navigating = true;
        committed = false;
    } else if (method == "Page.frameNavigated") {
        now.Commits++;
        now.Navigating = committed = true;
        requests.clear();
    } else if (method == "Page.navigatedWithinDocument") {
        now.SameDocument++;
    } else if (method == "Page.frameStoppedLoading") {
        now.Navigating = false;  // also of one that never commits: a download, an answer without content
    }
}

void Progress::dropChildrenLocked(const std::string& parent) {
    std::vector<std::string> dropped{parent};
    std::erase_if(frames, [&](const Frame& frame) {
        if (std::ranges::find(dropped, frame.Parent) == dropped.end()) return false;
        dropped.push_back(frame.ID);
        return true;
    });
}

void Progress::takeRequestLocked(std::string_view method, const json::Value& params) {
    const auto id = TextAt(params, "requestId");
    const auto time = Clock::now();
    if (method == "Network.requestWillBeSent") {
        if (text::IsOneOf(TextAt(params, "type"), untracked)) return;
        now.Sent++;
        if (requests.size() >= mostRequests)
            std::erase_if(requests, [&](const auto& each) { return time - each.second.Began > youngRequest; });
        if (requests.size() < mostRequests) requests[id] = {time, {}};
        return;
    }
    if (method == "Network.webSocketFrameSent") now.Sent++;  // an order may go this way too
    const auto found = requests.find(id);
    if (found == requests.end()) return;
    if (method == "Network.responseReceived" || method == "Network.dataReceived") {
        found->second.Heard = time;
        if (TextAt(At(params, "response"), "mimeType") == "text/event-stream") requests.erase(found);
    } else if (method == "Network.loadingFinished" || method == "Network.loadingFailed") {
        requests.erase(found);
        now.LastRequest = time;
    }
}

void Progress::Wake() {
    std::lock_guard lock(mutex);
    now.Version++;
    changed.notify_all();
}

void Progress::NoteInput() {
    std::lock_guard lock(mutex);
    now.LastInput = Clock::now();
}

void Progress::NoteKey() {
    std::lock_guard lock(mutex);
    now.LastKey = now.LastInput = Clock::now();
}

void Progress::ForgetRequests() {
    std::lock_guard lock(mutex);
    requests.clear();
}

Moment Progress::Now() const {
    std::lock_guard lock(mutex);
    auto moment = now;
    const auto time = Clock::now();
    for (const auto& [id, each] : requests) {
        if (each.Heard != Clock::time_point{} && time - each.Heard > quietAnswer) continue;
        moment.Requests++;
        if (time - each.Began < youngRequest) moment.YoungRequests++;
    }
    return moment;
}

base::Result<> Progress::AwaitNews(base::Context& ctx, int version, Clock::duration time) {
    {
        const auto wake = ctx.OnCancel([this] { Wake(); });
        std::unique_lock lock(mutex);
        changed.wait_until(lock, std::min(ctx.Deadline(), Clock::now() + time),
                           [&] { return now.Version != version; });
    }
    return ctx.Check();
}

std::vector<Frame> Progress::Frames() const {
    std::lock_guard lock(mutex);
    return frames;
}

}  // namespace browser
