// Request events on their way to the account service, kept in files until they are accepted.
#pragma once
#include <cstdint>
#include <mutex>
#include <string>
#include <vector>

#include "base/error.h"
#include "sdk/usage.h"

namespace orchestrator {

// Events are appended to request-events.jsonl, one a line. Full, or about to be uploaded, the file is sealed:
// it becomes a segment whose name tells its place in the row. Safe to use from several threads.
class requestEventSpool {
public:
    struct limits {
        std::uint64_t SegmentBytes = 4u << 20;
        std::uint64_t MaxBytes = 512u << 20;  // of all segments together; beyond it the oldest go
    };
    // Without a folder it keeps nothing.
    explicit requestEventSpool(std::string dir) : requestEventSpool(std::move(dir), limits()) {}
    requestEventSpool(std::string dir, limits most);

    void append(const sdk::WenloRequestEvent& event);
    void sealActive();
    std::vector<std::string> sealed() const;  // the segments' paths, the oldest first
    // Fails unless the whole segment could be read; lines that hold no event are passed over.
    base::Result<std::vector<sdk::WenloRequestEvent>> loadSegment(const std::string& segment) const;
    void removeSegment(const std::string& segment);
    void clear();

private:
    void sealActiveLocked();
    std::vector<std::string> sealedLocked() const;
    void enforceBudgetLocked();

    const std::string dir;
    const std::string path;  // the active file; empty without a folder
    const limits most;

    mutable std::mutex mu;  // one file operation at a time
    int droppedSegments = 0;
};

}  // namespace orchestrator
