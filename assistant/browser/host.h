// The private browser: one process, a context of cookies and tabs for each chat. Begin with Host::AgentTab.
#pragma once
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "assistant/browser/tab/location.h"
#include "assistant/browser/viewers.h"

namespace browser {

class Builds;
struct HostCore;

inline constexpr base::ErrorKind ErrOnlyPageClosed{"the browser is running; only the page closed"};

struct HostOptions {
    std::string Folder;  // the profile, and each chat's cookies and tabs
    std::string DownloadsFolder;
    std::shared_ptr<browser::Builds> Builds{};  // none: only a browser that is installed already
    std::vector<std::string> Flags{};           // more of them, for tests
};
// The person's own folders, and builds from the release server. Touches no file.
HostOptions DefaultOptions();

// A tab for the agent, with what the agent has to be told first.
struct AgentView {
    TabPtr Tab;
    std::string Notice;
};
struct SessionTabs {
    std::vector<TabInfo> Tabs;
    std::string Current;
};
struct Icon {
    std::string Bytes, ContentType;
};

// A program has one, and hands it to whoever needs it. Making it starts no browser. Safe to use from several
// threads. A "session" is a chat's id.
class Host {
public:
    explicit Host(HostOptions options);
    ~Host();  // stops

    void Prepare();  // installs or updates our own build, in the background
    base::Result<> Ensure(base::Context& ctx);
    void Stop();  // saves tabs and cookies first
    int Generation() const;
    // After an error that IsGone: waits for a start after `generation`. ErrOnlyPageClosed when none is due.
    base::Result<> Recovered(base::Context& ctx, int generation);

    // The agent's. These wait while the person holds the tab.
    base::Result<AgentView> AgentTab(base::Context& ctx, const std::string& session);
    base::Result<AgentView> AgentPeek(base::Context& ctx, const std::string& session, const std::string& id);
    base::Result<std::string> AgentAskUser(base::Context& ctx, const std::string& session,
                                           const std::string& title, const std::string& reason);
    // These don't.
    base::Result<> EnsureTabs(base::Context& ctx, const std::string& session);  // reopens its saved ones
    base::Result<TabPtr> AgentUseTab(const std::string& session, const std::string& id);
    base::Result<TabPtr> AgentNewTab(base::Context& ctx, const std::string& session,
                                     const std::string& address);
    // To open an address in. Makes one of the agent's own current that is `sealed`, or one that isn't: the
    // present one, the newest or a new one.
    base::Result<> AgentTabFor(base::Context& ctx, const std::string& session, bool sealed);
    base::Result<> AgentCloseTab(base::Context& ctx, const std::string& session, const std::string& id);
    std::string CurrentAgentTab(const std::string& session) const;
    SessionTabs TabsFor(const std::string& session) const;
    void DropNewTabNotices(const std::string& session);
    // What there is to tell of the session's downloads. Waits a moment for those that have just begun.
    std::vector<std::string> AwaitDownloads(base::Context& ctx, const std::string& session);
    // The only files that the session's pages may load, besides those the person opened. Empty: none. Of these,
    // not what `isPrivate`, which is asked on another thread; it may be empty.
    void SetWorkingFolder(const std::string& session, const std::string& folder,
                          std::function<bool(const std::string& path)> isPrivate = {});

    TabPtr Tab(const std::string& id) const;  // null when there is none; ids from before a restart work
    std::string ResolveTabID(const std::string& id) const;

    // The person's.
    std::unique_ptr<Subscriber> Subscribe();
    State Snapshot() const;  // with the tabs of all chats
    base::Result<TabPtr> NewTabFor(base::Context& ctx, const std::string& address, const std::string& session);
    base::Result<> CloseTab(base::Context& ctx, const std::string& id);
    void SetColorScheme(const std::string& scheme);
    base::Result<Icon> Favicon(base::Context& ctx, const std::string& id);
    std::vector<Download> Downloads() const;  // newest first

    // The application's. Its functions are called without a lock, from any thread, until they are replaced;
    // replacing one waits for no call that is under way.
    void Adopt(const std::string& draft, const std::string& chat);
    void Forget(const std::string& chat);  // for good: its tabs, its cookies and what is saved of them
    void TasksChanged();
    void SetTaskRunning(std::function<bool(const std::string& chat)> running);
    void SetLocator(Locator locator);
    void OnControl(std::function<void(const ControlChange&)> told);
    void HandBackSession(const std::string& chat, const std::string& note);

private:
    const std::unique_ptr<HostCore> core;
};

}  // namespace browser
