// What pages download. The browser writes under a name of its own choice; a finished file is moved to a free
// one.
#pragma once
#include <mutex>
#include <optional>

#include "assistant/browser/tab/state.h"

namespace browser {

// Safe to use from several threads.
class DownloadList {
public:
    DownloadList(std::string staging, std::string folder)
        : Staging(std::move(staging)), folder(std::move(folder)) {}

    void Begin(const json::Value& event, const std::string& tab, const std::string& context);
    bool Progress(const json::Value& event);               // true: all of it has come, and Save is due
    base::Result<Download> Save(const std::string& guid);  // moves the file, which may take long
    void End(const std::string& guid, std::string_view state);
    void CancelUnfinished();
    std::vector<Download> Newest() const;

    const std::string Staging;

private:
    Download* findLocked(const std::string& guid);

    const std::string folder;

    // Guarded by mutex.
    mutable std::mutex mutex;
    std::vector<Download> downloads;
};

}  // namespace browser
