// What the runs of an automation were told of its folder, and what has come since. No files, clocks or locks:
// FolderWatcher looks, and keeps this beside the automations.
#pragma once
#include <functional>
#include <map>
#include <set>
#include <string>

#include "base/json/json.h"
#include "base/time.h"

namespace ui {

struct FileVersion {
    std::uint64_t Size = 0;
    base::Time Modified;
    bool operator==(const FileVersion&) const = default;
};
constexpr auto JsonFields(const FileVersion&) {
    return json::Fields{
        json::Field("size", &FileVersion::Size),
        json::Field("modified", &FileVersion::Modified),
    };
}

struct FolderScan {
    std::map<std::string, FileVersion> Files;  // by relative path, as UTF-8
    bool Capped = false;                       // only the top level, of a folder that has too many entries
    base::Time Since;  // of a top level that has too many files itself: only younger changes are in Files

    // Whether such a file would be among Files.
    bool Covers(const std::string& name, base::Time modified) const {
        return !Capped || (!name.contains('/') && modified > Since);
    }
};
constexpr auto JsonFields(const FolderScan&) {
    return json::Fields{
        json::Field("files", &FolderScan::Files),
        json::Field("capped", &FolderScan::Capped, json::WhenSet),
        json::Field("since", &FolderScan::Since, json::WhenSet),
    };
}

// A file that no run has been told of.
struct FileNews {
    FileVersion Version;
    base::Time Since;  // when it was first seen like this; later, after failures
    // 0: somebody changed it. 1: it appeared while a run worked, which may have made it. 2: while a run worked
    // that was told only of such files, or all the runs failed that were told of it. Those wait for company, or
    // an automation that writes, or always fails, would never rest.
    int Echo = 0;
    int Failures = 0;     // of runs that were told of it
    bool Braked = false;  // automations were only starting each other when it came

    bool StartsRun() const { return Echo < 2; }
};
constexpr auto JsonFields(const FileNews&) {
    return json::Fields{
        json::Field("version", &FileNews::Version),
        json::Field("since", &FileNews::Since),
        json::Field("echo", &FileNews::Echo, json::WhenSet),
        json::Field("failures", &FileNews::Failures, json::WhenSet),
        json::Field("braked", &FileNews::Braked, json::WhenSet),
    };
}
using FolderNews = std::map<std::string, FileNews>;

struct FolderMemory {
    std::string Path;
    FolderScan Told;  // the folder as the last run left it
    FolderNews News;
    std::string Run;     // that was told of files, until it is known how it ended
    FolderNews Telling;  // what it was told

    // An undo has put the file back, which is no reason to work on it again.
    void NotePutBack(const std::string& name, const FileVersion& version);
    // While no run works.
    void Compare(const FolderScan& found, base::Time now);
    // What a new run is to be told: the files that have been quiet for a while. Empty: there is no reason for
    // one.
    FolderNews Due(base::Time now) const;
    // `run` has begun, which is told of them.
    void Tell(const std::string& run, const FolderNews& news);
    // A run has ended. `isOwn` tells which of the new and changed files are its own work. `echo`: of all
    // others.
    void Settle(const FolderScan& found,
                const std::function<bool(const std::string& name, base::Time modified)>& isOwn, int echo,
                base::Time now);
    // The run that was told last failed, or was cut short: what it was told is due again, later each time.
    void TakeBack(const FolderScan& found, base::Time now);
    bool HasFailed() const;
};
constexpr auto JsonFields(const FolderMemory&) {
    return json::Fields{
        json::Field("path", &FolderMemory::Path),
        json::Field("told", &FolderMemory::Told),
        json::Field("news", &FolderMemory::News, json::WhenSet),
        json::Field("run", &FolderMemory::Run, json::WhenSet),
        json::Field("telling", &FolderMemory::Telling, json::WhenSet),
    };
}

// Of the files that appear while a run works that was told of `news`.
int EchoOf(const FolderNews& news);

}  // namespace ui
