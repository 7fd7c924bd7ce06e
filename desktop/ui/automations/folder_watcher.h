// Starts the automations that watch a folder, once files have come or changed there and it is quiet again.
#pragma once
#include <set>

#include "desktop/ui/automations/scheduler.h"

namespace ui {

struct FolderStatus {
    bool Watching = false;
    std::int64_t Files = 0;
    std::int64_t Pending = 0;  // changed files that no run has been told of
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

// Safe to use from several threads, of which one polls.
class FolderWatcher {
public:
    // Of a folder with more than `limit` entries only the top level is watched.
    explicit FolderWatcher(Scheduler& scheduler, std::size_t limit = 5000)
        : scheduler(scheduler), limit(limit) {}
    ~FolderWatcher() { life.Cancel(); }

    void Start();  // it polls now, every 30 s, and when woken
    void Wake() { wake.TryPush(true); }
    void Poll(base::Time now);

    FolderStatus Status(const std::string& id) const;

private:
    struct scan {
        std::map<std::string, std::pair<std::uint64_t, base::Time>> Files;  // size and time, by relative path
        bool Capped = false;
        base::Time Since;  // of a top level that has too many files itself: only younger changes are in Files

        // Whether such a file would be among Files.
        bool Covers(const std::string& name, base::Time modified) const {
            return !Capped || (!name.contains('/') && modified > Since);
        }
    };
    struct folderWatch {
        std::string Path;
        scan Seen;
        bool Missing = false;
        std::set<std::string> Changed;
        base::Time LastChange, LastFired;
        bool WasRunning = false;
        base::Time LastRun;  // of its automation, at the last poll
    };

    std::optional<scan> scanFolder(const std::string& path) const;
    void keepNewest(scan& found) const;
    bool walk(const std::string& root, const std::string& folder, scan& found, std::size_t& entries) const;
    std::optional<RunCause> observe(const ScheduleState& task, std::optional<scan> found, base::Time now);

    Scheduler& scheduler;
    const std::size_t limit;
    base::Context life;
    base::Queue<bool> wake{1};

    // Guarded by mu, which is never held while the scheduler is called.
    mutable std::mutex mu;
    std::map<std::string, folderWatch> state;

    std::jthread loop;
};

}  // namespace ui
