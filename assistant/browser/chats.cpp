// A chat's context in the browser: making it, restoring it, saving it, letting it go.
#include "assistant/browser/devtools/values.h"
#include "assistant/browser/host_core.h"
#include "base/log.h"

namespace browser {
namespace {

using namespace devtools;
using namespace std::chrono_literals;

// Counted from a chat's Needed time; ReleaseIdleChats lets go of a chat only when more than this
// has passed.
constexpr auto idleChat = 5min;
// The eleventh notice pushes out the oldest, and of a longer list only the first thirty tabs are
// opened again.
constexpr std::size_t mostNotices = 10, mostReopened = 30;

bool isDraft(std::string_view chat) { return chat.starts_with("draft-"); }

}  // namespace

// The caller holds Mutex. A name that is not in the map gets a fresh Chat, so the result is never
// null, and merely asking adds an entry.
std::shared_ptr<Chat> HostCore::ChatLocked(const std::string& name) {
    auto& chat = Chats[name];
    if (!chat) chat = std::make_shared<Chat>();
    return chat;
}

void HostCore::Tell(const std::string& name, Notice notice) {
    std::lock_guard lock(Mutex);
    auto& notices = ChatLocked(name)->Notices;
    notices.push_back(std::move(notice));
    if (notices.size() > mostNotices) notices.erase(notices.begin());
}

// A restored chat comes back at once. Otherwise the call waits for the chat's turn with Mutex free
// and then looks again, since whoever had the turn before may have done the work. On failure
// Restored stays false, so the next call tries again.
base::Result<std::shared_ptr<Chat>> HostCore::OpenChat(base::Context& ctx, const std::string& name) {
    std::unique_lock lock(Mutex);
    const auto chat = ChatLocked(name);
    chat->Used = chat->Needed = Clock::now();
    if (chat->Restored) return chat;
    lock.unlock();

    const auto turn = TRY(chat->Opening.Take(ctx));
    lock.lock();
    if (chat->Restored) return chat;
    const auto lost = chat->Lost;
    // A try that failed at one of its tabs leaves its context behind, and the next one goes on in
    // it instead of making a second.
    const bool hasContext = !chat->Context.empty();
    lock.unlock();

    // To the end, whoever gives up: half of the tabs would be saved as all of them.
    base::Context whole(Life, 30s);
    const auto saved = LoadChat(Options.Folder, name);
    if (!hasContext) TRY(makeContext(whole, name, *chat, saved.Cookies));
    // An empty Lost still counts as a value, so then no tab is opened; the saved tabs serve only
    // where Lost is unset.
    auto tabs = lost.value_or(saved.Tabs);
    tabs.resize(std::min(tabs.size(), mostReopened));
    for (const auto& tab : tabs) TRY(reopen(whole, *chat, tab));
    lock.lock();
    if (chat->Context.empty()) return ErrGone;
    chat->Restored = true;
    chat->Lost.reset();
    return chat;
}

base::Result<std::string> HostCore::newContext(base::Context& ctx, json::Object parameters) {
    // Asked before the parameters are moved away below.
    const bool isSealed = parameters.contains("proxyServer");  // nor may its pages save files unasked
    const auto made = TRY(Call(ctx, "Target.createBrowserContext", std::move(parameters)));
    auto context = TextAt(made, "browserContextId");
    TRY(Call(ctx, "Browser.setDownloadBehavior",
             {{"behavior", isSealed ? "deny" : "allowAndName"},
              {"browserContextId", context},
              {"downloadPath", Downloads.Staging},
              {"eventsEnabled", true}}));
    return context;
}

base::Result<> HostCore::makeContext(base::Context& ctx, const std::string& name, Chat& chat,
                                     const json::Value& cookies) {
    const auto link = TRY(Link());
    Session browser(link, "");
    const auto context = TRY(newContext(ctx, {}));
    TRY(RestoreCookies(ctx, browser, context, cookies));
    // The context is published only once its cookies are in, so no tab is opened in it without
    // them. A link that died meanwhile must not leave a dead context in the chat.
    std::lock_guard lock(Mutex);
    if (!link->Alive()) return ErrGone;
    chat.Context = context;
    ContextOwners[context] = name;
    return {};
}

// Everything that its pages send goes to a proxy that isn't there, also what is for this machine.
base::Result<std::string> HostCore::sealedContext(base::Context& ctx, Chat& chat) {
    std::unique_lock lock(Mutex);
    if (!chat.Sealed.empty()) return chat.Sealed;
    const auto own = chat.Context;
    lock.unlock();
    auto context =
        TRY(newContext(ctx, {{"proxyServer", "http://127.0.0.1:9"}, {"proxyBypassList", "<-loopback>"}}));
    lock.lock();
    // Mutex was free during the call, so the owner is looked up afresh: Adopt may have renamed it,
    // or the chat's own context may be gone, and then the new one is not recorded.
    const auto owner = ContextOwners.find(own);
    if (owner == ContextOwners.end()) return ErrGone;
    ContextOwners[context] = owner->second;
    return chat.Sealed = std::move(context);
}

base::Result<> HostCore::reopen(base::Context& ctx, Chat& chat, const SavedTab& saved) {
    std::unique_lock lock(Mutex);
    if (FindLocked(saved.ID)) return {};  // by an attempt that failed later
    lock.unlock();
    const auto tab = TRY(OpenTab(ctx, chat, saved.Sealed));
    lock.lock();
    // Keeps an old ID one step from the present tab: with A to B noted, reopening B as C turns
    // that into A to C, and the next line adds B to C.
    for (auto& [old, now] : NewIDs)
        if (now == saved.ID) now = tab->ID();
    NewIDs[saved.ID] = tab->ID();
    if (saved.Current) chat.Current = tab->ID();
    {
        // Mutex first, then the tab's own lock, the same order as in TabsToSaveLocked and Adopt;
        // the reverse order elsewhere could deadlock.
        std::lock_guard tabLock(tab->Core().Mutex);
        tab->Core().OpenedByPerson = saved.ByPerson;
        tab->Core().OpenedPaths = saved.OpenedPaths;
    }
    lock.unlock();
    if (saved.URL.empty() || saved.URL == "about:blank") return {};
    TRY(tab->Navigate(ctx, saved.URL));
    // So that whoever gets the tab next knows that a page is on its way.
    auto& page = *tab->Core().Parts;
    // Waits at most 20 times 25 ms, half a second; a page that has not started by then is no
    // failure.
    for (int tries = 0; tries < 20 && page.Progress.Now().Starts == 0 && page.Pause(ctx, 25ms); tries++)
        continue;
    return {};
}

base::Result<TabPtr> HostCore::OpenTab(base::Context& ctx, Chat& chat, bool sealed) {
    const auto own = sealed ? TRY(sealedContext(ctx, chat)) : "";
    std::unique_lock lock(Mutex);
    const auto context = sealed ? own : chat.Context;
    if (context.empty()) return ErrGone;
    chat.Creating++;
    lock.unlock();
    const auto made = Call(ctx, "Target.createTarget", {{"url", "about:blank"}, {"browserContextId", context}});
    lock.lock();
    // Taken back before the error is looked at, so a failed call leaves the count as it was.
    chat.Creating--;
    if (!made) return made.error();
    const auto tab = FindLocked(TextAt(*made, "targetId"));  // the browser has attached it before it answers
    lock.unlock();
    if (!tab) return base::Error(ErrGone, "the new tab closed before it opened");
    TRY(tab->Core().AwaitReady(ctx));
    return tab;
}

std::vector<SavedTab> HostCore::TabsToSaveLocked(const std::string& name) {
    std::vector<SavedTab> tabs;
    for (const auto& tab : TabsOfLocked(name)) {
        const auto& core = tab->Core();
        std::lock_guard lock(core.Mutex);
        tabs.push_back({tab->ID(), core.Info.URL, tab->ID() == ChatLocked(name)->Current, core.OpenedByPerson,
                        core.Origin.Sealed, core.OpenedPaths});
    }
    return tabs;
}

// With the chat's turn.
base::Result<> HostCore::save(base::Context& ctx, const std::string& name, Chat& chat) {
    std::unique_lock lock(Mutex);
    // A chat that is not restored may have only some of its tabs or none, and saving it would
    // replace the full list on disk.
    if (!chat.Restored || isDraft(name)) return {};
    const auto context = chat.Context;
    SavedChat saved{TabsToSaveLocked(name)};
    lock.unlock();
    saved.Cookies = At(TRY(Call(ctx, "Storage.getCookies", {{"browserContextId", context}})), "cookies");
    return SaveChat(Options.Folder, name, saved);
}

void HostCore::SaveChats(base::Context& ctx, Clock::time_point usedSince) {
    std::unique_lock lock(Mutex);
    // A copy of the map, whose shared pointers keep the chats alive while Mutex is free and others
    // change Chats.
    auto due = Chats;
    std::erase_if(due,
                  [&](const auto& each) { return !each.second->Restored || each.second->Used < usedSince; });
    lock.unlock();
    for (const auto& [name, chat] : due) {
        const auto turn = chat->Opening.Take(ctx);
        const auto saved = turn ? save(ctx, name, *chat) : turn.error();
        if (!saved && !IsGone(saved.error()))
            base::log::Warn("a chat's cookies and tabs were not saved", {{"error", saved.error()}});
    }
}

void HostCore::ReleaseIdleChats() {
    std::unique_lock lock(Mutex);
    auto open = Chats;
    std::erase_if(open, [](const auto& each) { return !each.second->Restored; });
    lock.unlock();
    for (const auto& [name, chat] : open) {
        const bool needed = IsRunning(name) || IsFollowed(name);
        const auto isIdle = [&] {
            std::lock_guard held(Mutex);
            // For a chat that runs or is followed the count starts again, so its five minutes run
            // from the last look that found it in use.
            if (needed) chat->Needed = Clock::now();
            return Clock::now() - chat->Needed > idleChat;
        };
        if (!isIdle()) continue;
        base::Context ctx(Life, 10s);
        const auto turn = chat->Opening.Take(ctx);
        if (!turn || !save(ctx, name, *chat)) continue;  // what is not on disk stays

        lock.lock();
        std::vector<std::string> contexts;
        // Asked again because OpenChat may have wanted the chat while it was being saved; then the
        // list stays empty and nothing is disposed.
        if (Clock::now() - chat->Needed > idleChat) contexts = takeContextsLocked(name, *chat);
        lock.unlock();
        dispose(ctx, contexts);
    }
}

std::vector<std::string> HostCore::takeContextsLocked(const std::string& name, Chat& chat) {
    chat.Restored = false;
    chat.Context.clear();
    chat.Sealed.clear();
    std::vector<std::string> contexts;
    for (const auto& [context, owner] : ContextOwners)
        if (owner == name) contexts.push_back(context);
    // A second pass, since erasing inside the walk above would invalidate the iterator in use.
    for (const auto& context : contexts) ContextOwners.erase(context);
    return contexts;
}

void HostCore::dispose(base::Context& ctx, const std::vector<std::string>& contexts) {
    for (const auto& context : contexts)
        (void)Call(ctx, "Target.disposeBrowserContext", {{"browserContextId", context}});  // or at the stop
}

void HostCore::Forget(const std::string& name) {
    std::unique_lock lock(Mutex);
    const auto chat = ChatLocked(name);
    lock.unlock();
    base::Context ctx(Life, 10s);
    const auto turn = chat->Opening.Take(ctx);  // or it would be saved once more
    lock.lock();
    const auto contexts = takeContextsLocked(name, *chat);
    Chats.erase(name);
    lock.unlock();
    dispose(ctx, contexts);
    ForgetChat(Options.Folder, name);
}

void Host::Forget(const std::string& chat) { core->Forget(chat); }

void Host::Adopt(const std::string& draft, const std::string& name) {
    if (!isDraft(draft) || name.empty() || isDraft(name)) return;
    {
        std::lock_guard lock(core->Mutex);
        const auto from = core->ChatLocked(draft);
        const auto to = core->ChatLocked(name);
        core->Chats.erase(draft);
        // The draft's Chat takes over the name only if it has a context and the named one has
        // none; it then keeps the named chat's WorkingFolder. Otherwise the named Chat stays, and
        // the draft's contexts and tabs still pass to it below.
        if (to->Context.empty() && !from->Context.empty()) {
            from->WorkingFolder = to->WorkingFolder;
            core->Chats[name] = from;
        }
        core->Chats[name]->Used = core->Chats[name]->Needed = Clock::now();
        for (auto& [context, owner] : core->ContextOwners)
            if (owner == draft) owner = name;
        for (const auto& tab : core->TabsOfLocked(draft)) {
            std::lock_guard tabLock(tab->Core().Mutex);
            tab->Core().Info.Owner = name;
        }
    }
    // Taken after Mutex is released, so the two are not held together here.
    std::lock_guard lock(core->ViewersMutex);
    for (auto* viewer : core->Viewers) viewer->Rename(draft, name);
    core->Changed();
}

}  // namespace browser
