// Finding tabs, and what the person and the application ask of the host.
#include "assistant/browser/host.h"

#include "assistant/browser/host_core.h"
#include "assistant/browser/install/builds.h"
#include "base/files/files.h"
#include "base/text.h"

namespace browser {
namespace {

using namespace std::chrono_literals;

// Indexed by the number of a Status, so the words must stay in the order of that enum:
// Status::Ready is 2 and gives "ready".
constexpr std::string_view statusWords[] = {"stopped", "starting", "ready", "restarting", "failed"};
// The icon limit is tested before an insert, so the map can reach 501 entries; the next insert
// empties it and starts again at 1. 256u << 10 is 262,144 bytes.
constexpr std::size_t mostIcons = 500, largestIcon = 256u << 10;

// Copies the locator and the chat's tabs under the lock and then lets go, since locating may take
// long. If it fails, no tab's position has been touched.
base::Result<> givePosition(base::Context& ctx, HostCore& host, const std::string& chat) {
    std::unique_lock lock(host.Mutex);
    const auto locate = host.Locator;
    const auto tabs = host.TabsOfLocked(chat);
    lock.unlock();
    if (!locate) return base::Error("this computer's location can't be found");
    const auto position = TRY(locate(ctx));
    for (const auto& tab : tabs) tab->Core().SetPosition(position);
    return {};
}

}  // namespace

// The caller holds Mutex. `id` is taken by value because it may be replaced. One rename is
// followed, not a chain: if NewIDs held A to B and B to C, asking for A would look for B.
TabPtr HostCore::FindLocked(std::string id) const {
    if (const auto renamed = NewIDs.find(id); renamed != NewIDs.end()) id = renamed->second;
    const auto found = std::ranges::find(Tabs, id, &Tab::ID);
    return found == Tabs.end() ? nullptr : *found;
}

std::vector<TabPtr> HostCore::TabsOfLocked(const std::string& chat) const {
    auto tabs = Tabs;
    std::erase_if(tabs, [&](const TabPtr& tab) { return tab->Owner() != chat; });
    return tabs;
}

TabPtr HostCore::TabWithFrame(const std::string& frame) const {
    std::lock_guard lock(Mutex);
    const auto found =
        std::ranges::find_if(Tabs, [&](const TabPtr& tab) { return tab->Core().HasFrame(frame); });
    return found == Tabs.end() ? nullptr : *found;
}

bool HostCore::IsRunning(const std::string& chat) const {
    std::unique_lock lock(Mutex);
    const auto running = TaskRunning;
    lock.unlock();
    // Until the application has set a function, every chat counts as running.
    return !running || running(chat);
}

// The hooks hold a bare `this`, so they must not be called once the HostCore is gone.
TabHooks HostCore::HooksForTabs() {
    TabHooks hooks;
    hooks.Changed = [this] { Changed(); };
    hooks.Used = [this](const std::string& chat) {
        std::lock_guard lock(Mutex);
        ChatLocked(chat)->Used = Clock::now();
    };
    hooks.Publish = [this](const std::string& chat, json::Object message) { Publish(chat, message); };
    hooks.TaskRunning = [this](const std::string& chat) { return IsRunning(chat); };
    hooks.Passed = [this](const ControlChange& change) {
        std::unique_lock lock(Mutex);
        // Called from a copy after unlocking, because the function may call back into the host,
        // and Mutex can't be locked twice by one thread.
        const auto told = OnControl;
        lock.unlock();
        if (told) told(change);
    };
    hooks.GivePosition = [this](base::Context& ctx, const std::string& chat) {
        return givePosition(ctx, *this, chat);
    };
    return hooks;
}

State HostCore::Snapshot() const {
    State state{.Downloads = Downloads.Newest()};
    if (Options.Builds) state.Engine = Options.Builds->State();
    std::unique_lock lock(Mutex);
    state.Status = statusWords[static_cast<int>(Status)];
    // Failure must be set whenever Status is Failed, as it is read here without a test.
    if (Status == Status::Failed) state.Error = Failure->Text();
    for (const auto& [name, chat] : Chats)
        if (!chat->Current.empty()) state.AgentTabs[name] = chat->Current;
    // The tabs are asked for their details after the lock is dropped, so these can be slightly
    // newer than the rest of the state.
    const auto tabs = Tabs;
    lock.unlock();
    for (const auto& tab : tabs) state.Tabs.push_back(tab->Info());
    return state;
}

Host::Host(HostOptions options) : core(std::make_unique<HostCore>(std::move(options))) {}
// Defined here because host.h only declares HostCore, and unique_ptr needs the whole type to
// delete it.
Host::~Host() = default;

void Host::Prepare() {
    if (core->Options.Builds) core->Options.Builds->Prepare();
}

base::Result<> Host::Ensure(base::Context& ctx) { return core->Ensure(ctx); }
void Host::Stop() { core->Stop(); }
State Host::Snapshot() const { return core->Snapshot(); }
std::vector<Download> Host::Downloads() const { return core->Downloads.Newest(); }
void Host::TasksChanged() { core->Changed(); }

int Host::Generation() const {
    std::lock_guard lock(core->Mutex);
    return core->Generation;
}

TabPtr Host::Tab(const std::string& id) const {
    std::lock_guard lock(core->Mutex);
    return core->FindLocked(id);
}

// Tries a full id, then the start of one, then the short form of a renamed one. When several tabs
// share the start, the first in Tabs wins: " ab" finds the first id beginning with "AB". No match
// gives an empty string.
std::string Host::ResolveTabID(const std::string& given) const {
    const auto id = text::Upper(text::Trim(given));
    if (id.empty()) return "";
    std::lock_guard lock(core->Mutex);
    if (const auto tab = core->FindLocked(id)) return tab->ID();
    for (const auto& tab : core->Tabs)
        if (text::Upper(tab->ID()).starts_with(id)) return tab->ID();
    // The model knows only the short form of an id from before a restart.
    for (const auto& [old, now] : core->NewIDs)
        if (ShortID(old) == id && core->FindLocked(now)) return now;
    return "";
}

base::Result<TabPtr> Host::NewTabFor(base::Context& ctx, const std::string& address,
                                     const std::string& session) {
    TRY(Ensure(ctx));
    const auto chat = TRY(core->OpenChat(ctx, session));
    const auto tab = TRY(core->OpenTab(ctx, *chat));
    {
        // Held for this block only, so that the calls below run without the tab's lock.
        std::lock_guard lock(tab->Core().Mutex);
        tab->Core().OpenedByPerson = true;
    }
    tab->Core().AllowOpened(address);
    // An empty address or about:blank leaves the new tab as it is. If navigating fails, the error
    // is returned but the tab stays open.
    if (!address.empty() && address != "about:blank") TRY(tab->Navigate(ctx, address));
    return tab;
}

// An id that matches no tab counts as success, so closing twice does no harm. With no browser
// running, Link fails first.
base::Result<> Host::CloseTab(base::Context& ctx, const std::string& id) {
    TRY(core->Link());
    const auto tab = Tab(id);
    if (!tab) return {};
    // The tab's own id is sent, since `id` may be one from before a restart that the browser
    // doesn't know.
    TRY(core->Call(ctx, "Target.closeTarget", {{"targetId", tab->ID()}}));
    // It answers before the tab has gone, and the caller may list the rest at once.
    for (const auto deadline = Clock::now() + 5s; Tab(id) && Clock::now() < deadline;) TRY(ctx.Sleep(10ms));
    return {};
}

void Host::SetColorScheme(const std::string& scheme) {
    if (scheme != "light" && scheme != "dark") return;
    std::lock_guard lock(core->Mutex);
    // The exchange stores the new scheme and yields the old one, so an unchanged scheme stops here
    // and the tabs aren't told again.
    if (std::exchange(core->Scheme, scheme) == scheme) return;
    for (const auto& tab : core->Tabs) tab->Core().SetScheme(scheme);
}

base::Result<Icon> Host::Favicon(base::Context& ctx, const std::string& id) {
    const auto tab = Tab(id);
    if (!tab) return base::Error("no such tab");
    const base::Error none("the page has no icon");
    const auto address = tab->Info().Favicon;
    if (address.empty()) return none;
    std::unique_lock lock(core->Mutex);
    // Kept by address, so tabs that name the same icon share one entry for an hour.
    if (const auto kept = core->Icons.find(address);
        kept != core->Icons.end() && Clock::now() - kept->second.second < 1h)
        return kept->second.first;
    lock.unlock();

    // Through the page: an address that it names must reach no more than the page can.
    base::Context brief(ctx, 10s);
    Icon icon{tab->Page().FetchBinary(brief, address, largestIcon).value_or("")};
    icon.ContentType = files::ContentType(icon.Bytes);
    // SVG is text, so it is recognised by its tag. HTML is left out because a page can contain an
    // <svg> too.
    if (icon.ContentType.starts_with("text/") && !icon.ContentType.starts_with("text/html") &&
        icon.Bytes.find("<svg") != std::string::npos)
        icon.ContentType = "image/svg+xml";
    if (!icon.ContentType.starts_with("image/")) return none;
    // The lock was free during the fetch, so another call may have stored the same address
    // meanwhile; the later one replaces it.
    lock.lock();
    if (core->Icons.size() > mostIcons) core->Icons.clear();
    core->Icons[address] = {icon, Clock::now()};
    return icon;
}

void Host::SetTaskRunning(std::function<bool(const std::string& chat)> running) {
    std::lock_guard lock(core->Mutex);
    core->TaskRunning = std::move(running);
}

void Host::SetLocator(Locator locator) {
    std::lock_guard lock(core->Mutex);
    core->Locator = std::move(locator);
}

void Host::OnControl(std::function<void(const ControlChange&)> told) {
    std::lock_guard lock(core->Mutex);
    core->OnControl = std::move(told);
}

// Works on a copy of the list, so Mutex is free while the tabs are released. A tab that the chat
// gains after the copy is not released.
void Host::HandBackSession(const std::string& chat, const std::string& note) {
    std::unique_lock lock(core->Mutex);
    const auto tabs = core->TabsOfLocked(chat);
    lock.unlock();
    for (const auto& tab : tabs) tab->Control().Release(note);
}

}  // namespace browser
