// The browser's own events: tabs and frames that come and go, downloads.
#include <fmt/format.h>

#include "assistant/browser/devtools/values.h"
#include "assistant/browser/host_core.h"

namespace browser {

using namespace devtools;

namespace {

// A page can begin a download unasked, and one that never ends would fill the disk.
constexpr int mostGigabytes = 8;

bool isTooLarge(const json::Value& progress) {
    return std::max(NumberAt(progress, "receivedBytes"), NumberAt(progress, "totalBytes")) >
           mostGigabytes * 1e9;
}

}  // namespace

void HostCore::Take(const Event& event) {
    if (event.Method == "Target.attachedToTarget") return attach(event);
    if (event.Method == "Target.detachedFromTarget") return detach(TextAt(event.Params, "sessionId"));
    if (event.Method == "Fetch.requestPaused") return JudgeFileRequest(event.Params);
    if (event.Method.starts_with("Browser.download")) return takeDownload(event);

    const auto& info = At(event.Params, "targetInfo");
    std::unique_lock lock(Mutex);
    const auto found = Sessions.find(event.Session);
    const bool aboutTarget = event.Method == "Target.targetInfoChanged";
    const auto tab = aboutTarget               ? FindLocked(TextAt(info, "targetId"))
                     : found != Sessions.end() ? found->second
                                               : nullptr;
    lock.unlock();
    if (!tab) return;
    if (aboutTarget)
        tab->Core().TakeTarget(info);
    else
        tab->Core().Take(event);
}

void HostCore::attach(const Event& event) {
    const auto session = TextAt(event.Params, "sessionId");
    const auto& info = At(event.Params, "targetInfo");
    const auto type = TextAt(info, "type");
    std::unique_lock lock(Mutex);
    const auto link = Connection;
    const auto parent = Sessions.find(event.Session);
    const auto tab = parent != Sessions.end() && type == "iframe" ? parent->second : nullptr;
    if (tab) Sessions[session] = tab;
    const bool isTab = type == "page" && event.Session.empty() && TextAt(info, "subtype").empty() &&
                       ContextOwners.contains(TextAt(info, "browserContextId"));
    lock.unlock();

    if (isTab) return addTab(session, info);
    if (tab) {
        {
            std::lock_guard tabLock(tab->Core().Mutex);
            tab->Core().ForeignFrames.insert(TextAt(info, "targetId"));
        }
        return tab->Core().SetUpFrame(session);
    }
    // Workers and the browser's own pages: one that is held may freeze whoever started it.
    if (link) link->Send(session, "Runtime.runIfWaitingForDebugger", {});
}

void HostCore::addTab(const std::string& session, const json::Value& info) {
    const auto context = TextAt(info, "browserContextId");
    std::unique_lock lock(Mutex);
    const auto owner = ContextOwners[context];
    const auto chat = ChatLocked(owner);
    const TabOrigin origin{Connection,
                           session,
                           TextAt(info, "targetId"),
                           context,
                           TextAt(info, "openerId"),
                           context == chat->Sealed};
    const auto tab =
        std::make_shared<Tab>(std::make_shared<TabCore>(origin, owner, chat->Marks, HooksForTabs()));
    Tabs.push_back(tab);
    Sessions[session] = tab;
    chat->Used = Clock::now();
    const bool isOurs = origin.Opener.empty() && chat->Creating > 0;
    const auto scheme = Scheme;
    lock.unlock();

    tab->Core().TakeTarget(info);
    tab->Core().SetUp(scheme);
    if (!isOurs) followOpened(tab);
}

// Of a tab that a page has opened. One without an opener is of a link that the person opened in the background.
void HostCore::followOpened(const TabPtr& tab) {
    const auto owner = tab->Owner();
    const auto& opener = tab->Core().Origin.Opener;
    std::unique_lock lock(Mutex);
    const auto from = FindLocked(opener);
    const bool byPerson = !from || from->Core().PersonActedLately();
    const auto chat = ChatLocked(owner);
    const bool follows = !byPerson && chat->Current == opener;
    if (follows) chat->Current = tab->ID();
    lock.unlock();
    {
        std::lock_guard tabLock(tab->Core().Mutex);
        tab->Core().OpenedByPerson = byPerson;
    }
    if (follows) tab->Control().AgentActed();
    if (byPerson && from) from->Control().Log("opened a new tab");
    if (!byPerson)
        Tell(owner, {Notice::Kind::NewTab,
                     fmt::format("A new tab opened ({}); {}.", ShortID(tab->ID()),
                                 follows ? "your browser tools now act on it" : "browser_tabs lists it")});
    Publish(owner, {{"type", "opened"}, {"tab", tab->ID()}, {"opener", opener}, {"background", !from}});
}

void HostCore::detach(const std::string& session) {
    std::unique_lock lock(Mutex);
    const auto link = Connection;
    const auto found = Sessions.extract(session);
    const auto tab = found && found.mapped()->Core().Origin.Session == session ? found.mapped() : nullptr;
    if (tab) {
        std::erase(Tabs, tab);
        std::erase_if(Sessions, [&](const auto& each) { return each.second == tab; });
        const auto chat = ChatLocked(tab->Owner());
        chat->Used = Clock::now();
        // A sign-in window that closes itself leads back to the page that opened it.
        const auto opener = FindLocked(tab->Core().Origin.Opener);
        if (chat->Current == tab->ID()) {
            chat->Current = opener ? opener->ID() : "";
            if (opener)
                chat->Notices.push_back({Notice::Kind::ClosedTab,
                                         fmt::format("The tab {} closed; your browser tools act on {} again.",
                                                     ShortID(tab->ID()), ShortID(opener->ID()))});
        }
    }
    lock.unlock();
    const base::Error closed(ErrGone, "the tab was closed");
    if (tab) tab->Core().Close(closed);
    if (link) link->Fail(session, closed);
    if (tab) Changed();
}

void HostCore::CloseAllTabs() {
    std::unique_lock lock(Mutex);
    for (const auto& [name, chat] : Chats) {
        // At a stop the tabs close one by one, and what counts was saved before that.
        if (chat->Restored && Status != Status::Stopped) chat->Lost = TabsToSaveLocked(name);
        chat->Restored = false;
        chat->Context.clear();
        chat->Sealed.clear();
        chat->Current.clear();
    }
    const auto tabs = std::exchange(Tabs, {});
    Sessions.clear();
    ContextOwners.clear();
    lock.unlock();
    for (const auto& tab : tabs) tab->Core().Close(ErrGone);
    Downloads.CancelUnfinished();
    Changed();
}

void HostCore::takeDownload(const Event& event) {
    if (event.Method == "Browser.downloadWillBegin") {
        const auto tab = TabWithFrame(TextAt(event.Params, "frameId"));
        Downloads.Begin(event.Params, tab ? tab->ID() : "", tab ? tab->Core().Origin.Context : "");
        return Changed();
    }
    const auto guid = TextAt(event.Params, "guid"), state = TextAt(event.Params, "state");
    const auto tellOwner = [this, guid](std::string notice) {
        const auto all = Downloads.Newest();
        const auto begun = std::ranges::find(all, guid, &Download::GUID);
        std::unique_lock lock(Mutex);
        const auto owner = begun == all.end() ? ContextOwners.end() : ContextOwners.find(begun->Context);
        const auto chat = owner == ContextOwners.end() ? "" : owner->second;
        lock.unlock();
        if (!chat.empty()) Tell(chat, {Notice::Kind::Download, std::move(notice)});
    };
    if (Downloads.Progress(event.Params)) {
        InBackground([this, guid, tellOwner] {
            const auto done = Downloads.Save(guid);
            tellOwner(done ? fmt::format("A download finished: {}.", done->Path)
                           : "A download failed: " + done.error().Text());
            Downloads.End(guid, done ? "completed" : "canceled");  // last: AwaitDownloads waits for it
            Changed();
        });
    } else if (isTooLarge(event.Params) && state == "canceled") {
        tellOwner(fmt::format("A download was stopped: it is larger than {} GB.", mostGigabytes));
    } else if (isTooLarge(event.Params)) {
        std::unique_lock lock(Mutex);
        const auto link = Connection;
        const auto contexts = ContextOwners;
        lock.unlock();
        // The event does not say whose it is, and its tab may be closed.
        for (const auto& [context, owner] : contexts)
            if (link) link->Send("", "Browser.cancelDownload", {{"guid", guid}, {"browserContextId", context}});
    }
    Changed();
}

}  // namespace browser
