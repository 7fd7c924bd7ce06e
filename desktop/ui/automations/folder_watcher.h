// Starts the automations that watch a folder, once files have come or changed there and it is quiet again.
#pragma once
#include <deque>

#include "assistant/run/run_work.h"
#include "desktop/ui/automations/folder_memory.h"
#include "desktop/ui/automations/scheduler.h"

namespace ui {

struct FolderStatus {
    bool Watching = false;
    std::int64_t Files = 0;
    std::int64_t Pending = 0;  // changed files for which a run is to start
    std::string Note;
};
constexpr auto JsonFields(const FolderStatus&) {
    return json::Fields{
        json::Field("watching", &FolderStatus::Watching),
        json::Field("files", &FolderStatus::Files),
        json::Field("pending", &FolderStatus::Pending, json::WhenSet),
        json::Field("note", &FolderStatus::Note, json::WhenSet),
    };
}

// Compares each folder with what the automation's runs were told of it, which is saved: what comes while a run
// works, or while the application is closed, is told to the next one. Safe to use from several threads, of
// which one polls.
class FolderWatcher {
public:
    // `path`: where to save. Of a folder with more than `limit` entries only the top level is watched.
    FolderWatcher(Scheduler& scheduler, std::string path, std::size_t limit = 5000);
    ~FolderWatcher() { life.Cancel(); }

    void Start();  // it polls now, every 30 s, and when woken
    void Wake() { wake.TryPush(true); }
    void Poll(base::Time now);

    // By hand. It is told of what waits, which another run would else do again.
    base::Result<ScheduleState> RunNow(const std::string& id);

    FolderStatus Status(const std::string& id) const;

private:
    struct folderWatch {
        bool Missing = false;
        std::optional<std::set<std::string>> Names;  // at the last look without a run
        base::Time LastFired;
        base::Time LastRun;  // of its automation, at the last look

        std::string OfferedTo;  // a run, which may have to wait for its turn
        FolderNews Offered;
        int Echo = 1;  // of the files that appear while the present run works

        int Rounds = 0;         // of its last run, as roundsBefore counts them
        bool IsBraked = false;  // there were too many
    };

    struct writtenBy {
        std::shared_ptr<const assistant::RunWork> Work;
        int Rounds = 0;  // of that run
    };

    std::optional<FolderScan> scanFolder(const std::string& path) const;
    void keepNewest(FolderScan& found) const;
    bool walk(const std::string& root, const std::string& folder, FolderScan& found,
              std::size_t& entries) const;

    FolderNews observe(const ScheduleState& task, const std::optional<FolderScan>& found,
                       const std::vector<assistant::LeftFile>& putBack, base::Time now);
    void noteWork(const std::vector<ScheduleState>& all);
    int roundsBefore(const std::string& folder, const FolderNews& due) const;
    void takeOfferedLocked(const ScheduleState& task);

    Scheduler& scheduler;
    const std::string path;
    const std::size_t limit;
    base::Context life;
    base::Queue<bool> wake{1};

    std::deque<writtenBy> works;  // the newest first; only for who polls

    // Held by who looks and starts a run: two at once would both be told of the same files.
    std::mutex looking;

    // Guarded by mu, which is never held while the scheduler is called.
    mutable std::mutex mu;
    std::map<std::string, folderWatch> state;
    std::map<std::string, FolderMemory> memories;
    bool unsaved = false;

    std::jthread loop;
};

}  // namespace ui
