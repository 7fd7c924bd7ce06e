// The agent's tabs.
#include <fmt/format.h>

#include <algorithm>

#include "assistant/browser/host_core.h"
#include "base/text.h"

namespace browser {
namespace {

using namespace std::chrono_literals;

void makeCurrent(HostCore& host, const std::string& session, Tab& tab) {
    {
        std::lock_guard lock(host.Mutex);
        host.ChatLocked(session)->Current = tab.ID();
    }
    tab.Control().AgentActed();
    host.Changed();
}

// Null when the session has none. `sealed`: only one of that kind, and to open an address in. Then it is never
// the person's, who may have been writing there.
TabPtr currentOrNewest(HostCore& host, const std::string& session, std::optional<bool> sealed) {
    std::lock_guard lock(host.Mutex);
    const auto isPersons = [](const TabPtr& tab) {
        std::lock_guard tabLock(tab->Core().Mutex);
        return tab->Core().OpenedByPerson;
    };
    const auto fits = [&](const TabPtr& tab) {
        return !sealed || (tab->Sealed() == *sealed && !isPersons(tab));
    };
    const auto current = host.FindLocked(host.ChatLocked(session)->Current);
    if (current && current->Owner() == session && fits(current)) return current;
    auto tabs = host.TabsOfLocked(session);
    std::erase_if(tabs, [&](const auto& tab) { return !fits(tab); });
    // When its tab was closed, the agent goes on in another one of its own.
    std::ranges::stable_partition(tabs, isPersons);
    return tabs.empty() ? nullptr : tabs.back();
}

base::Result<TabPtr> takeTab(base::Context& ctx, HostCore& host, const std::string& session,
                             std::optional<bool> sealed = {}) {
    const auto chat = TRY(host.OpenChat(ctx, session));
    // Two calls side by side must not open a tab each.
    const auto turn = TRY(chat->Opening.Take(ctx));
    auto tab = currentOrNewest(host, session, sealed);
    if (!tab) tab = TRY(host.OpenTab(ctx, *chat, sealed.value_or(false)));
    makeCurrent(host, session, *tab);
    return tab;
}

base::Result<> revive(base::Context& ctx, Tab& tab) {
    TRY(tab.Reload(ctx));
    auto& page = *tab.Core().Parts;
    for (const auto deadline = Clock::now() + 10s; Clock::now() < deadline && tab.Info().Crashed;)
        TRY(page.Progress.AwaitNews(ctx, page.Progress.Now().Version, 50ms));
    tab.Settle(ctx, 3s);
    return {};
}

std::vector<std::string> promptNotices(const TabInfo& info) {
    std::vector<std::string> notices;
    if (info.LocationAsk)
        notices.push_back(fmt::format(
            "The page ({}) is asking for the person's location. Only they can allow it, in the Browser "
            "panel; ask them (browser_ask_user) if the task needs it, or go on without it.",
            info.LocationAsk->Origin));
    if (info.Dialog)
        notices.push_back(
            fmt::format("The page is showing a {} dialog: {}. Answer it with browser_dialog before anything "
                        "else on this page works.",
                        info.Dialog->Type, text::Quote(info.Dialog->Message)));
    return notices;
}

base::Result<TabPtr> ownTab(const Host& host, const std::string& session, const std::string& id,
                            std::string_view advice) {
    const auto tab = host.Tab(host.ResolveTabID(id));
    if (tab && tab->Owner() == session) return tab;
    return base::Error(fmt::format("this task has no open tab {}{}", text::Quote(id), advice));
}

constexpr auto timeToDownload = 2s;
constexpr std::string_view seeTheList = "; browser_tabs lists them";

}  // namespace

base::Result<> Host::EnsureTabs(base::Context& ctx, const std::string& session) {
    TRY(Ensure(ctx));
    TRY(core->OpenChat(ctx, session));
    return {};
}

base::Result<AgentView> Host::AgentTab(base::Context& ctx, const std::string& session) {
    std::vector<std::string> notices;
    TabPtr tab;
    // While the person held it they may have closed it, or the agent's tab may have become another.
    for (bool waited = true; waited;) {
        TRY(Ensure(ctx));
        tab = TRY(takeTab(ctx, *core, session));
        TRY(tab->Core().AwaitReady(ctx));
        auto summary = TRY(tab->Control().AwaitHandBack(ctx));
        waited = !summary.empty();
        if (waited) notices.push_back(std::move(summary));
    }
    const bool crashed = tab->Info().Crashed;
    if (crashed) TRY(revive(ctx, *tab));
    {
        std::lock_guard lock(core->Mutex);
        for (auto& notice : std::exchange(core->ChatLocked(session)->Notices, {}))
            notices.push_back(std::move(notice.Text));
    }
    if (crashed) notices.push_back("The page had crashed and was reloaded.");
    for (auto& notice : promptNotices(tab->Info())) notices.push_back(std::move(notice));
    return AgentView{tab, text::Join(notices, " ")};
}

base::Result<AgentView> Host::AgentPeek(base::Context& ctx, const std::string& session, const std::string& id) {
    TRY(EnsureTabs(ctx, session));
    const auto tab = TRY(ownTab(*this, session, id, seeTheList));
    TRY(tab->Core().AwaitReady(ctx));
    auto summary = TRY(tab->Control().AwaitHandBack(ctx));
    return AgentView{tab, std::move(summary)};
}

base::Result<std::string> Host::AgentAskUser(base::Context& ctx, const std::string& session,
                                             const std::string& title, const std::string& reason) {
    const auto tab = TRY(AgentTab(ctx, session)).Tab;
    const std::string heading(text::Trim(title)), why(text::Trim(reason));
    return tab->Control().Ask(ctx, heading, why, [&] {
        core->Publish(session,
                      {{"type", "attention"}, {"tab", tab->ID()}, {"title", heading}, {"reason", why}});
    });
}

base::Result<TabPtr> Host::AgentUseTab(const std::string& session, const std::string& id) {
    const auto tab = TRY(ownTab(*this, session, id, seeTheList));
    makeCurrent(*core, session, *tab);
    return tab;
}

base::Result<TabPtr> Host::AgentNewTab(base::Context& ctx, const std::string& session,
                                       const std::string& address) {
    TRY(Ensure(ctx));
    const auto chat = TRY(core->OpenChat(ctx, session));
    const auto tab = TRY(core->OpenTab(ctx, *chat));
    makeCurrent(*core, session, *tab);
    if (!address.empty()) TRY(tab->Navigate(ctx, address));
    return tab;
}

base::Result<> Host::AgentTabFor(base::Context& ctx, const std::string& session, bool sealed) {
    TRY(Ensure(ctx));
    TRY(takeTab(ctx, *core, session, sealed));
    return {};
}

base::Result<> Host::AgentCloseTab(base::Context& ctx, const std::string& session, const std::string& id) {
    const auto tab = TRY(ownTab(*this, session, id, ""));
    {
        std::lock_guard lock(tab->Core().Mutex);
        if (tab->Core().OpenedByPerson) return base::Error("the person opened that tab; leave it open");
    }
    if (tab->HeldByPerson()) return ErrHeld;
    TRY(CloseTab(ctx, tab->ID()));
    if (!CurrentAgentTab(session).empty()) return {};
    if (const auto next = currentOrNewest(*core, session, false)) makeCurrent(*core, session, *next);
    return {};
}

std::string Host::CurrentAgentTab(const std::string& session) const {
    std::lock_guard lock(core->Mutex);
    const auto chat = core->Chats.find(session);
    return chat == core->Chats.end() ? "" : chat->second->Current;
}

SessionTabs Host::TabsFor(const std::string& session) const {
    SessionTabs all{.Current = CurrentAgentTab(session)};
    std::unique_lock lock(core->Mutex);
    const auto tabs = core->TabsOfLocked(session);
    lock.unlock();
    for (const auto& tab : tabs) all.Tabs.push_back(tab->Info());
    return all;
}

void Host::DropNewTabNotices(const std::string& session) {
    std::lock_guard lock(core->Mutex);
    std::erase_if(core->ChatLocked(session)->Notices,
                  [](const Notice& each) { return each.About == Notice::Kind::NewTab; });
}

std::vector<std::string> Host::AwaitDownloads(base::Context& ctx, const std::string& session) {
    base::Context brief(ctx, timeToDownload);
    std::vector<std::string> begun;
    do {
        begun.clear();
        const auto oldest = base::Time::Now() + -2 * timeToDownload;
        std::lock_guard lock(core->Mutex);
        for (const auto& each : core->Downloads.Newest()) {
            const auto owner = core->ContextOwners.find(each.Context);
            if (each.State == "inProgress" && each.Started > oldest && owner != core->ContextOwners.end() &&
                owner->second == session)
                begun.push_back("A download has begun: " + each.Name + ".");
        }
    } while (!begun.empty() && brief.Sleep(50ms));
    std::lock_guard lock(core->Mutex);
    std::erase_if(core->ChatLocked(session)->Notices, [&](const Notice& notice) {
        if (notice.About == Notice::Kind::Download) begun.push_back(notice.Text);
        return notice.About == Notice::Kind::Download;
    });
    return begun;
}

void Host::SetWorkingFolder(const std::string& session, const std::string& folder,
                            std::function<bool(const std::string& path)> isPrivate) {
    std::lock_guard lock(core->Mutex);
    const auto chat = core->ChatLocked(session);
    chat->WorkingFolder = text::Trim(folder).empty() ? "" : folder;
    chat->IsPrivate = std::move(isPrivate);
}

}  // namespace browser
