/*
 * Steers a tab: loads addresses, moves through its history, sets its size and colour scheme, and
 * keeps track of when the person last acted. Tab is a thin front whose state lives in the shared
 * TabCore, where Mutex guards Info and the other changing fields. Commands go out through the
 * core's DevTools session, either told without waiting or called for an answer, and Hooks.Changed
 * reports what the panel should show anew. Several core methods lock Mutex themselves, so callers
 * must release it first.
 */
#include "assistant/browser/tab/tab.h"

#include <algorithm>

#include "assistant/browser/devtools/values.h"
#include "assistant/browser/tab/destinations.h"
#include "assistant/browser/tab/tab_core.h"

namespace browser {
namespace {

using namespace devtools;
using namespace std::chrono_literals;

// With one more, the path added first is forgotten.
constexpr std::size_t mostOpenedPaths = 50;

// Width, height, scale and mobile, in the order of Viewport's fields; the first two entries keep
// scale 1 and are not mobile.
const std::pair<std::string_view, Viewport> devices[] = {
    {"laptop", {1280, 800}},
    {"desktop", {1920, 1080}},
    {"tablet", {820, 1180, 2, true}},
    {"mobile", {390, 844, 2, true}},
};

// Null for an unknown name, and for "fit", which is deliberately not in the table.
const Viewport* deviceNamed(std::string_view name) {
    const auto found = std::ranges::find(devices, name, [](const auto& each) { return each.first; });
    return found == std::end(devices) ? nullptr : &found->second;
}

// A dialog that the call itself raises ("leave this page?") is no failure.
base::Result<> sent(const Answer& answer) {
    if (!answer && !answer.error().Is(ErrDialog)) return answer.error();
    return {};
}

}  // namespace

std::string TabCore::Owner() const {
    std::lock_guard lock(Mutex);
    return Info.Owner;
}

// Marks an act of the person. The time is noted in a block of its own, because Owner locks Mutex
// again.
void TabCore::PersonActs() {
    {
        std::lock_guard lock(Mutex);
        PersonActed = Clock::now();
    }
    Control.UserInput();
    Hooks.Used(Owner());
}

// Whether what a page does now may be put down to the person. True while they hold the tab;
// otherwise their last act must be under 5 seconds old and later than the agent's. A click 3
// seconds ago counts if the agent's last input was 4 seconds ago, but not if it was 2.
bool TabCore::PersonActedLately() const {
    const auto agentActed = Parts->Progress.Now().LastInput;
    std::lock_guard lock(Mutex);
    return Control.Held() || (PersonActed > agentActed && Clock::now() - PersonActed < 5s);
}

// Notes a local file that was opened by address. Addresses that name no file are ignored.
void TabCore::AllowOpened(const std::string& address) {
    const auto path = FilePath(address);
    if (!path) return;
    std::lock_guard lock(Mutex);
    OpenedPaths.push_back(*path);
    if (OpenedPaths.size() > mostOpenedPaths) OpenedPaths.erase(OpenedPaths.begin());
}

// Looks among the tab's own frames and those kept in ForeignFrames.
bool TabCore::HasFrame(const std::string& frame) const {
    const auto own = Parts->Progress.Frames();
    std::lock_guard lock(Mutex);
    return std::ranges::find(own, frame, &Frame::ID) != own.end() || ForeignFrames.contains(frame);
}

// The panel's size is kept even while a device is chosen, ready for the return to "fit".
void TabCore::SetPanel(const Viewport& panel) {
    {
        std::lock_guard lock(Mutex);
        Panel = panel;
    }
    ApplyViewport();
}

void TabCore::ApplyViewport() {
    {
        // Sent under the lock, so that the last one stays.
        std::lock_guard lock(Mutex);
        const auto* device = deviceNamed(Info.Device);
        const auto& size = Info.Viewport = device ? *device : Panel;
        // Ends here if the browser already has this size, as when the panel is resized while
        // "mobile" is chosen.
        if (std::exchange(Applied, size) == size) return;
        // A screen is never reported smaller than the viewport: width 390 with screen width 0
        // gives a screen of 390.
        Parts->Session.Tell("Emulation.setDeviceMetricsOverride",
                            {{"width", size.Width},
                             {"height", size.Height},
                             {"deviceScaleFactor", size.Scale},
                             {"mobile", size.Mobile},
                             {"screenWidth", std::max(size.ScreenWidth, size.Width)},
                             {"screenHeight", std::max(size.ScreenHeight, size.Height)}});
    }
    Hooks.Changed();
}

void TabCore::SetScheme(const std::string& scheme) {
    json::Array features;
    features.push_back(json::Object{{"name", "prefers-color-scheme"}, {"value", scheme}});
    json::Object media;
    media["features"] = std::move(features);
    Parts->Session.Tell("Emulation.setEmulatedMedia", std::move(media));
}

Tab::Tab(std::shared_ptr<TabCore> core) : core(std::move(core)) {}

const std::string& Tab::ID() const { return core->Origin.ID; }
std::string Tab::Owner() const { return core->Owner(); }
Page& Tab::Page() { return core->Page; }
Control& Tab::Control() { return core->Control; }
bool Tab::Sealed() const { return core->Origin.Sealed; }
bool Tab::HeldByPerson() const { return core->Control.Held(); }

TabInfo Tab::Info() const {
    // The copy inside core->Info is not kept current, so Control is asked and its answer put into
    // the result.
    const auto control = core->Control.Info();
    std::lock_guard lock(core->Mutex);
    auto info = core->Info;
    info.Control = control;
    return info;
}

std::string Tab::Selection() const {
    std::lock_guard lock(core->Mutex);
    return core->Selection;
}

base::Result<> Tab::Navigate(base::Context& ctx, const std::string& address) {
    TRY(core->AwaitReady(ctx));
    {
        // Known at once: the tab may be saved, or looked at, before the page has come.
        std::lock_guard lock(core->Mutex);
        // The address of a page that is already there stays until the browser reports a new one.
        if (core->Info.URL.empty() || core->Info.URL == "about:blank") core->Info.URL = address;
    }
    core->Parts->Session.Tell("Page.navigate", {{"url", address}});
    return {};
}

base::Result<> Tab::OpenAndSettle(base::Context& ctx, const std::string& address, Duration budget) {
    TRY(core->AwaitReady(ctx));
    // Begun before the navigation, so that the watch covers all of it.
    auto watch = core->Page.Begin(ctx);
    TRY(core->Page.Navigate(ctx, address));
    watch.Settle(ctx, budget);
    return {};
}

Change Tab::Settle(base::Context& ctx, Duration budget) {
    if (!core->AwaitReady(ctx)) return {};
    auto watch = core->Page.Begin(ctx);
    // A new tab may not have started loading yet and would seem settled. This gives it up to 1.5
    // seconds, looking every 50 milliseconds, and stops as soon as a navigation runs or has
    // committed.
    for (const auto deadline = Clock::now() + 1500ms; Clock::now() < deadline;) {
        const auto now = core->Parts->Progress.Now();
        if (now.Navigating || now.Commits > 0 || !core->Parts->Pause(ctx, 50ms)) break;
    }
    return watch.Settle(ctx, budget);
}

void Tab::StartNavigate(const std::string& typed) {
    // Destinations never returns an empty list, so front is valid; the best guess is taken.
    const auto address = Destinations(typed).front().URL;
    core->AllowOpened(address);
    core->Parts->Session.Tell("Page.navigate", {{"url", address}});
}

base::Result<> Tab::Reload(base::Context& ctx) {
    core->Control.Log("reloaded the page");
    return sent(core->Parts->Session.CallAnyway(ctx, "Page.reload"));
}

// Moves step entries from the current one. With three entries and index 2, -1 goes to entry 1,
// while 1 leads past the end and does nothing, which counts as success.
base::Result<> Tab::History(base::Context& ctx, int step) {
    auto& session = core->Parts->Session;
    const auto history = TRY(session.CallAnyway(ctx, "Page.getNavigationHistory"));
    const auto& entries = ListAt(history, "entries");
    const int wanted = IntAt(history, "currentIndex") + step;
    if (wanted < 0 || wanted >= std::ssize(entries)) return {};
    return sent(
        session.CallAnyway(ctx, "Page.navigateToHistoryEntry", {{"entryId", IntAt(entries[wanted], "id")}}));
}

base::Result<> Tab::SetDevice(base::Context&, const std::string& device) {
    {
        std::lock_guard lock(core->Mutex);
        core->Info.Device = deviceNamed(device) ? device : "fit";
    }
    core->ApplyViewport();
    // ApplyViewport stays silent if the size is the same, as from "fit" at 1280 by 800 to
    // "laptop", yet the device's name has changed.
    core->Hooks.Changed();
    return {};
}

}  // namespace browser
