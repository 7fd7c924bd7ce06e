// What outlives a chat's messages in memory: its background work, what the person has allowed, its tool
// servers. Begin with KeptChats::Take. What outlives the program as well is in the database (runs/history.h).
#pragma once
#include <chrono>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>

#include "assistant/permissions/approvals.h"
#include "assistant/run/seen_files.h"
#include "assistant/run/tasks.h"
#include "assistant/tools/shell/background_shells.h"
#include "base/hold.h"
#include "desktop/ui/runs/setup/change_hub.h"
#include "desktop/ui/runs/setup/tool_servers.h"

namespace ui {

struct KeptChat {
    std::shared_ptr<tools::BackgroundShells> Shells = std::make_shared<tools::BackgroundShells>();
    std::shared_ptr<assistant::TaskManager> Tasks = std::make_shared<assistant::TaskManager>();
    std::shared_ptr<assistant::SeenFiles> Seen = std::make_shared<assistant::SeenFiles>();

    // Of the folder in which the chat works now.
    std::shared_ptr<assistant::ApprovalState> Approvals = std::make_shared<assistant::ApprovalState>();
    std::shared_ptr<ToolServers> Servers;
};

// Background work stays until the server ends, but of chats in which nothing runs any more only the latest are
// kept. Safe to use from several threads. It must outlive what it gives out.
class KeptChats {
public:
    // Tool servers are programs in memory: those of a chat without a run end after `idleServers`, or when the
    // person changes which there are.
    KeptChats(mcp::Tokens& signIns, mcp::ManifestSource& manifest, ChangeHub& serverChanges,
              std::chrono::milliseconds idleServers = std::chrono::minutes(10));
    ~KeptChats();

    struct Taken : KeptChat {
        base::Hold Held;
    };
    // For one run. The tasks report to the `events` of the chat's latest run that still holds them. Without a
    // chat id, all is the run's own and ends with it.
    Taken Take(const std::string& chatID, const std::string& folder,
               std::shared_ptr<assistant::EventSink> events);

    // The chat has been cut at a message of that time: no helper of the turns that went may report into it.
    void ForgetSince(const std::string& chatID, base::Time time);
    void End(const std::string& chatID);  // with all that it has left running

    // Null for a chat that has no run and has never had a shell or a task.
    std::shared_ptr<tools::BackgroundShells> PeekAgentShells(std::string_view chatID) const;
    std::shared_ptr<assistant::TaskManager> PeekAgentTasks(std::string_view chatID) const;

private:
    using clock = std::chrono::steady_clock;
    struct chat : KeptChat {
        std::string Folder;
        std::list<std::shared_ptr<assistant::EventSink>> Sinks;  // of its runs, the latest last
        clock::time_point Released;                              // when its last run ended

        bool IsOver() const { return Sinks.empty() && Tasks->Running() == 0 && Shells->Running() == 0; }
    };
    // Taken out under the lock, and ended after it.
    struct leftovers {
        std::vector<std::shared_ptr<chat>> Chats;
        std::vector<std::shared_ptr<ToolServers>> Servers;
    };

    void release(chat& kept, std::list<std::shared_ptr<assistant::EventSink>>::iterator place);
    void takeOldestLocked(leftovers& old);
    const chat* findLocked(std::string_view chatID) const;
    void endIdleServers();

    // Fixed once constructed.
    mcp::Tokens& signIns;
    mcp::ManifestSource& manifest;
    const ChangeHub::Signal serverChanges;
    const std::chrono::milliseconds idleServers;

    // Guarded by mutex.
    mutable std::mutex mutex;
    std::map<std::string, std::shared_ptr<chat>, std::less<>> chats;

    base::Context life;
    std::jthread tidying;  // last: it uses the rest
};

}  // namespace ui
