#include "assistant/browser/viewers.h"

#include <algorithm>
#include <deque>

#include "assistant/browser/host_core.h"
#include "base/log.h"

namespace browser {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t mostMessages = 256, mostRemembered = 32;
constexpr auto betweenStates = 30ms;  // a page that loads changes many things at once

// What waits for a panel. Takes no other lock, so that a cast may fill it.
class mailbox {
public:
    void Put(std::string message) {
        std::lock_guard lock(mutex);
        if (messages.size() < mostMessages) messages.push_back(std::move(message));
        bell.TryPush(true);
    }
    void PutState(std::string newest) {
        std::lock_guard lock(mutex);
        state = std::move(newest);
        bell.TryPush(true);
    }
    void PutFrame(std::optional<ViewFrame> newest) {
        std::lock_guard lock(mutex);
        frame = std::move(newest);
        bell.TryPush(true);
    }
    void Close() { bell.Close(); }

    base::Result<Subscriber::Delivery> Next(base::Context& ctx) {
        for (;;) {
            if (auto next = take()) return std::move(*next);
            TRY(bell.Pop(ctx));
        }
    }

private:
    std::optional<Subscriber::Delivery> take() {
        std::lock_guard lock(mutex);
        if (state) return *std::exchange(state, std::nullopt);
        if (messages.empty()) return std::exchange(frame, std::nullopt);
        auto first = std::move(messages.front());
        messages.pop_front();
        return first;
    }

    base::Queue<bool> bell{1};

    // Guarded by mutex.
    std::mutex mutex;
    std::deque<std::string> messages;
    std::optional<std::string> state;  // an older one is of no use to a panel that is behind
    std::optional<ViewFrame> frame;
};

class panel : public Subscriber, public Viewer {
public:
    explicit panel(HostCore& host) : host(host) {
        std::lock_guard lock(host.ViewersMutex);
        host.Viewers.push_back(this);
    }
    ~panel() override { Close(); }

    void Close() override {
        {
            std::lock_guard lock(host.ViewersMutex);
            std::erase(host.Viewers, this);
        }
        std::lock_guard lock(mutex);
        closed = true;
        watchLocked(nullptr);
        box.Close();
    }

    base::Result<Delivery> Next(base::Context& ctx) override { return box.Next(ctx); }
    void Deliver(std::string message) override { box.Put(std::move(message)); }
    State Snapshot() const override { return narrow(host.Snapshot()); }

    std::string Session() const override {
        std::lock_guard lock(mutex);
        return chat;
    }

    TabPtr Watching() const override {
        std::lock_guard lock(mutex);
        return watched;
    }

    void Watch(const std::string& id) override {
        std::lock_guard lock(mutex);
        watchLocked(find(id));
        host.Changed();
    }

    void SetPanel(const Viewport& given) override {
        std::lock_guard lock(mutex);
        const auto side = [](int pixels) { return std::clamp(pixels, 50, 5000); };
        size = {side(given.Width),
                side(given.Height),
                given.Scale >= 1 ? std::min(given.Scale, 2.0) : 1,
                given.Mobile,
                std::clamp(given.ScreenWidth, 0, 20'000),
                std::clamp(given.ScreenHeight, 0, 20'000)};
        isSized = true;
        castLocked();
    }

    void Follow(const std::string& name) override;
    void Refresh(State all) override;

    void Rename(const std::string& draft, const std::string& name) override {
        std::lock_guard lock(mutex);
        if (chat == draft) chat = name;
    }

private:
    TabPtr find(const std::string& id) const {
        std::lock_guard lock(host.Mutex);
        return host.FindLocked(id);
    }
    State narrow(State all) const;
    TabPtr tabToShowLocked();
    void watchLocked(TabPtr tab);
    void castLocked();

    HostCore& host;
    mailbox box;

    // Guarded by mutex, which comes between the viewers' lock and the host's.
    mutable std::mutex mutex;
    bool closed = false;
    std::string chat, agentTab, lastState;
    Viewport size;
    bool isSized = false;  // until then the page keeps its own size: no page likes to be laid out twice
    TabPtr watched;
    std::vector<std::string> remembered;  // the newest last
    base::Hold cast;
};

void panel::Follow(const std::string& name) {
    {
        std::lock_guard lock(mutex);
        chat = name;
        agentTab.clear();
        watchLocked(tabToShowLocked());
    }
    host.Changed();
    host.InBackground([&host = host, name] {
        if (LoadChat(host.Options.Folder, name).Tabs.empty()) return;
        base::Context ctx(host.Life, 30s);
        const auto running = host.Ensure(ctx);
        const auto opened = running ? host.OpenChat(ctx, name) : running.error();
        if (!opened) base::log::Debug("a chat's tabs were not reopened", {{"error", opened.error()}});
    });
}

// The panel goes along when the agent changes its tab, unless the person is at work in the one it shows.
TabPtr panel::tabToShowLocked() {
    std::lock_guard lock(host.Mutex);
    const auto ownTab = [&](const std::string& id) {
        const auto tab = host.FindLocked(id);
        return tab && tab->Owner() == chat ? tab : nullptr;
    };
    const auto shown = watched ? ownTab(watched->ID()) : nullptr;
    const auto current = host.ChatLocked(chat)->Current;
    const bool agentMoved = std::exchange(agentTab, current) != current;
    if (agentMoved && ownTab(current) && !(shown && shown->HeldByPerson())) return ownTab(current);
    if (shown) return shown;
    for (auto id = remembered.rbegin(); id != remembered.rend(); ++id)
        if (const auto tab = ownTab(*id)) return tab;
    const auto tabs = host.TabsOfLocked(chat);
    return tabs.empty() ? nullptr : tabs.back();
}

void panel::watchLocked(TabPtr tab) {
    if (closed) tab = nullptr;
    if (tab == watched) return;
    cast.Release();
    box.PutFrame(std::nullopt);
    watched = std::move(tab);
    if (!watched) return;
    std::erase(remembered, watched->ID());
    remembered.push_back(watched->ID());
    if (remembered.size() > mostRemembered) remembered.erase(remembered.begin());
    castLocked();
}

void panel::castLocked() {
    if (!watched) return;
    if (isSized) watched->Core().SetPanel(size);
    auto joined = watched->Page().StartScreencast(
        host.Life, static_cast<int>(size.Width * size.Scale), static_cast<int>(size.Height * size.Scale),
        [this, id = watched->ID()](const CastFrame& frame) {
            box.PutFrame(ViewFrame{id, frame.JPEG, frame.Width, frame.Height, frame.ScrollX, frame.ScrollY});
        });
    cast = joined ? std::move(*joined) : base::Hold();  // else the tab has just closed
}

State panel::narrow(State all) const {
    std::lock_guard lock(mutex);
    std::erase_if(all.Tabs, [&](const TabInfo& tab) { return tab.Owner != chat; });
    all.Follow = chat;
    if (watched) all.Watching = watched->ID();
    return all;
}

void panel::Refresh(State all) {
    {
        std::lock_guard lock(mutex);
        watchLocked(tabToShowLocked());
    }
    auto text = json::Write(narrow(std::move(all)));
    std::lock_guard lock(mutex);
    if (std::exchange(lastState, text) != text) box.PutState(std::move(text));
}

}  // namespace

std::unique_ptr<Subscriber> Host::Subscribe() { return std::make_unique<panel>(*core); }

void HostCore::Changed() { AnnouncerWanted.TryPush(true); }

void HostCore::announce() {
    while (AnnouncerWanted.Pop(Life) && Life.Sleep(betweenStates)) {
        std::unique_lock lock(ViewersMutex);
        if (Viewers.empty()) continue;
        lock.unlock();
        const auto state = Snapshot();
        lock.lock();
        for (auto* viewer : Viewers) viewer->Refresh(state);
    }
}

void HostCore::Publish(const std::string& chat, const json::Object& message) {
    const auto text = json::Write(message);
    std::lock_guard lock(ViewersMutex);
    for (auto* viewer : Viewers)
        if (viewer->Session() == chat) viewer->Deliver(text);
}

bool HostCore::IsFollowed(const std::string& chat) {
    std::lock_guard lock(ViewersMutex);
    return std::ranges::any_of(Viewers, [&](Viewer* viewer) { return viewer->Session() == chat; });
}

}  // namespace browser
