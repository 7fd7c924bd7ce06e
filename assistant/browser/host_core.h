// What a Host is made of. For this folder only. Locks are taken in the order viewers, host, tab, page,
// connection, and none but Lifecycle is held across a call to the browser.
#pragma once
#include "assistant/browser/devtools/launch.h"
#include "assistant/browser/downloads.h"
#include "assistant/browser/host.h"
#include "assistant/browser/saved.h"
#include "assistant/browser/tab/tab_core.h"
#include "base/threads.h"

namespace browser {

enum class Status { Stopped, Starting, Ready, Restarting, Failed };

// Something that happened beside the agent's actions, for its next tool call to tell.
struct Notice {
    enum class Kind { ClosedTab, NewTab, Download } About;
    std::string Text;
};

struct Chat {
    base::Turn Opening;  // of its context: making, saving and disposing of it
    const std::shared_ptr<browser::Marks> Marks = std::make_shared<browser::Marks>();

    // Guarded by the host's Mutex.
    std::string Context;  // empty: it has none now
    std::string Sealed;   // the context of tabs that reach no network; made when it is first needed
    bool Restored = false;
    std::optional<std::vector<SavedTab>> Lost;  // its tabs when the browser went away
    int Creating = 0;                           // tabs that we are opening ourselves
    std::string Current, WorkingFolder;
    std::function<bool(const std::string& path)> IsPrivate;  // in the WorkingFolder; may be empty
    std::vector<Notice> Notices;
    Clock::time_point Used = Clock::now(), Needed = Clock::now();
};

// A panel, as the host sees it.
class Viewer {
public:
    virtual ~Viewer() = default;
    virtual std::string Session() const = 0;
    virtual void Deliver(std::string message) = 0;
    virtual void Refresh(State all) = 0;
    virtual void Rename(const std::string& draft, const std::string& chat) = 0;
};

struct HostCore {
    explicit HostCore(HostOptions options);
    ~HostCore();

    // lifecycle.cpp
    base::Result<> Ensure(base::Context& ctx);
    void Stop();
    base::Result<std::shared_ptr<devtools::Connection>> Link() const;  // fails when it is not running
    devtools::Answer Call(base::Context& ctx, std::string_view method, json::Object parameters = {}) const;
    void InBackground(std::function<void()> work);

    // chats.cpp
    std::shared_ptr<Chat> ChatLocked(const std::string& name);
    // With its context, its cookies and its saved tabs.
    base::Result<std::shared_ptr<Chat>> OpenChat(base::Context& ctx, const std::string& name);
    base::Result<TabPtr> OpenTab(base::Context& ctx, Chat& chat, bool sealed = false);  // blank, and ready
    std::vector<SavedTab> TabsToSaveLocked(const std::string& name);
    void SaveChats(base::Context& ctx, Clock::time_point usedSince);
    void ReleaseIdleChats();
    void Forget(const std::string& name);
    void Tell(const std::string& chat, Notice notice);

    // targets.cpp, on the connection's thread
    void Take(const devtools::Event& event);
    void CloseAllTabs();

    // local_files.cpp
    void JudgeFileRequest(const json::Value& request);

    // host.cpp
    TabPtr FindLocked(std::string id) const;
    std::vector<TabPtr> TabsOfLocked(const std::string& chat) const;
    TabPtr TabWithFrame(const std::string& frame) const;
    bool IsRunning(const std::string& chat) const;
    TabHooks HooksForTabs();
    State Snapshot() const;

    // viewers.cpp
    void Changed();
    void Publish(const std::string& chat, const json::Object& message);  // to those who follow it
    bool IsFollowed(const std::string& chat);

    const HostOptions Options;
    DownloadList Downloads;
    base::Context Life;
    base::Hold BuildsWatched;

    // Guarded by Lifecycle, which is held while the browser starts or stops.
    std::mutex Lifecycle;
    std::unique_ptr<devtools::Process> Process;

    // Guarded by Mutex.
    mutable std::mutex Mutex;
    std::condition_variable StatusChanged;
    browser::Status Status = Status::Stopped;
    std::optional<base::Error> Failure;
    int Generation = 0;
    std::shared_ptr<devtools::Connection> Connection;
    base::Context* Starting = nullptr;
    std::map<std::string, std::shared_ptr<Chat>> Chats;
    std::map<std::string, std::string> ContextOwners;
    std::vector<TabPtr> Tabs;
    std::map<std::string, TabPtr> Sessions;  // of tabs and of their frames
    std::map<std::string, std::string> NewIDs;
    std::string Scheme = "light";
    std::function<bool(const std::string&)> TaskRunning;
    browser::Locator Locator;
    std::function<void(const ControlChange&)> OnControl;
    std::map<std::string, std::pair<Icon, Clock::time_point>> Icons;  // by address

    // Guarded by ViewersMutex.
    std::mutex ViewersMutex;
    std::vector<Viewer*> Viewers;

    base::Queue<bool> KeeperWanted{1}, AnnouncerWanted{1};
    base::Threads Work{256};

private:
    void keep();
    void start(int attempts);
    base::Result<> launch(base::Context& ctx);
    void lose();
    void announce();
    void attach(const devtools::Event& event);
    void addTab(const std::string& session, const json::Value& info);
    void followOpened(const TabPtr& tab);
    void detach(const std::string& session);
    void takeDownload(const devtools::Event& event);
    base::Result<std::string> newContext(base::Context& ctx, json::Object parameters);
    base::Result<> makeContext(base::Context& ctx, const std::string& name, Chat& chat,
                               const json::Value& cookies);
    base::Result<std::string> sealedContext(base::Context& ctx, Chat& chat);
    base::Result<> reopen(base::Context& ctx, Chat& chat, const SavedTab& saved);
    base::Result<> save(base::Context& ctx, const std::string& name, Chat& chat);
    std::vector<std::string> takeContextsLocked(const std::string& name, Chat& chat);
    void dispose(base::Context& ctx, const std::vector<std::string>& contexts);

    // The keeper's own.
    Clock::time_point lastStart{};
    int shortLives = 0;

    std::jthread keeper, announcer;
};

}  // namespace browser
