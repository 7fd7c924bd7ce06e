// Request events on their way to the account service, kept in files until they are accepted.
#pragma once
#include <cstdint>
#include <mutex>
#include <string>
#include <vector>

#include "base/error.h"
#include "sdk/usage.h"

namespace telemetry {

// Events are appended to request-events.jsonl, one a line. Full, or about to be uploaded, the file is sealed:
// it becomes a segment whose name tells its place in the row. Safe to use from several threads.
class RequestEventSpool {
public:
    struct Limits {
        std::uint64_t SegmentBytes = 4u << 20;
        std::uint64_t MaxBytes = 512u << 20;  // of all segments together; beyond it the oldest go
    };
    // Without a folder it keeps nothing.
    explicit RequestEventSpool(std::string dir) : RequestEventSpool(std::move(dir), Limits()) {}
    RequestEventSpool(std::string dir, Limits most);

    void Append(const sdk::WenloRequestEvent& event);
    void SealActive();
    std::vector<std::string> Sealed() const;  // the segments' paths, the oldest first
    // Fails unless the whole segment could be read; lines that hold no event are passed over.
    base::Result<std::vector<sdk::WenloRequestEvent>> LoadSegment(const std::string& segment) const;
    void RemoveSegment(const std::string& segment);
    void Clear();

private:
    void sealActiveLocked();
    std::vector<std::string> sealedLocked() const;
    void enforceBudgetLocked();

    const std::string dir;
    const std::string path;  // the active file; empty without a folder
    const Limits most;

    mutable std::mutex mutex;  // one file operation at a time
    int droppedSegments = 0;
};

}  // namespace telemetry
