/*
 * Keeps request events in a folder, one JSON line each, until the caller has dealt with them.
 * Append writes to the active file and seals it by renaming when the next line would make it too
 * big; sealed segments are then listed, loaded and removed one by one. Sealing also drops the
 * oldest segments over the budget. The mutex orders the threads using this spool, and the folder
 * lock, taken after it, holds off other engines while the active file is written or renamed.
 */
#include "telemetry/event_spool.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <unistd.h>

#include <chrono>

#include "base/descriptor.h"
#include "base/files/file_lock.h"
#include "base/files/files.h"
#include "base/log.h"
#include "base/text.h"
#include "config/home.h"

namespace telemetry {
namespace {

constexpr std::string_view activeName = "request-events.jsonl", segmentStart = "request-events.",
                           segmentEnd = ".jsonl";
constexpr std::size_t longestLine = 1u << 20;

// Whether the last writer was stopped in the middle of a line.
bool endsInMidLine(int file) {
    // Gives 0 for an empty file and -1 on failure; both count as no broken line. Moving the offset
    // does not matter, since O_APPEND writes at the end anyway.
    auto size = ::lseek(file, 0, SEEK_END);
    char last = '\n';
    return size > 0 && ::pread(file, &last, 1, size - 1) == 1 && last != '\n';
}

std::uint64_t sizeOf(const std::string& path) {
    auto info = files::Stat(path);
    return info ? info->Size : 0;
}

}  // namespace

// `dir` is declared before `path` and so is ready when `path` is built. `this->dir` is needed
// because the parameter of that name has been moved from.
RequestEventSpool::RequestEventSpool(std::string dir, Limits most)
    : dir(std::move(dir)), path(this->dir.empty() ? "" : files::Join(this->dir, activeName)), most(most) {}

void RequestEventSpool::Append(const sdk::WenloRequestEvent& event) {
    if (path.empty()) return;
    auto line = json::Write(event) + "\n";
    std::lock_guard lock(mutex);
    // Else another engine could seal, send and remove the file between our opening and writing it.
    const auto held = base::FolderLock::TakeFor(path, config::HomeFolderMode);
    if (!held) return;
    // With a limit of 100 bytes, 80 in the file and a line of 30, 110 is too much and the file is
    // sealed first. A line over the limit by itself is still written, into a file of its own.
    if (sizeOf(path) + line.size() > most.SegmentBytes) sealActiveLocked();
    // Opened after sealing, because a descriptor follows its file through a rename and would write
    // into the segment. Reading is needed for the check of the last byte.
    base::Descriptor file(::open(path.c_str(), O_RDWR | O_APPEND | O_CREAT | O_CLOEXEC, 0600));
    if (!file.IsOpen()) return;
    // Else this event would be lost together with the broken one.
    if (endsInMidLine(file.Number())) line = "\n" + line;
    auto written = ::write(file.Number(), line.data(), line.size());
    // A short write sets no errno, so it is logged as a full disk.
    if (written != static_cast<ssize_t>(line.size()))
        base::log::Debug("request event not spooled",
                         {{"error", base::Error::System("write " + path, written < 0 ? errno : ENOSPC)}});
}

void RequestEventSpool::SealActive() {
    if (path.empty()) return;
    std::lock_guard lock(mutex);
    if (const auto held = base::FolderLock::TakeFor(path, config::HomeFolderMode)) sealActiveLocked();
}

void RequestEventSpool::sealActiveLocked() {
    // A missing file has size 0 too, so neither case makes an empty segment.
    if (sizeOf(path) == 0) return;
    auto now = std::chrono::system_clock::now().time_since_epoch();
    auto nanos = std::chrono::duration_cast<std::chrono::nanoseconds>(now).count();
    // Twenty digits with leading zeros make the names sort by time. `nanos` is captured by
    // reference, so the loop below can count up to a free name instead of renaming onto an
    // existing segment.
    auto segment = [&] { return fmt::format("{}/{}{:020}{}", dir, segmentStart, nanos, segmentEnd); };
    while (files::Exists(segment())) nanos++;
    if (auto moved = files::Rename(path, segment()); !moved) {
        base::log::Debug("request event segment not sealed", {{"error", moved.error()}});
        return;
    }
    enforceBudgetLocked();
}

std::vector<std::string> RequestEventSpool::Sealed() const {
    std::lock_guard lock(mutex);
    return sealedLocked();
}

std::vector<std::string> RequestEventSpool::sealedLocked() const {
    std::vector<std::string> segments;
    if (dir.empty()) return segments;
    auto entries = files::List(dir);
    if (!entries) return segments;
    // The length test keeps out request-events.jsonl itself: it has both the start and the end,
    // but they overlap at the dot, giving 20 characters instead of more than 21. The order is the
    // one files::List returns.
    for (const auto& entry : *entries)
        if (entry.Name.size() > segmentStart.size() + segmentEnd.size() &&
            entry.Name.starts_with(segmentStart) && entry.Name.ends_with(segmentEnd))
            segments.push_back(files::Join(dir, entry.Name));
    return segments;
}

void RequestEventSpool::enforceBudgetLocked() {
    auto segments = sealedLocked();
    std::uint64_t total = 0;
    for (const auto& segment : segments) total += sizeOf(segment);
    for (const auto& segment : segments) {
        if (total <= most.MaxBytes) return;
        // Taken before removal, as a missing file would count as 0.
        auto size = sizeOf(segment);
        if (auto removed = files::Remove(segment); !removed) {
            base::log::Debug("request event segment not dropped", {{"error", removed.error()}});
            // Its bytes stay in the total, so the next oldest segment goes instead.
            continue;
        }
        total -= size;
        droppedSegments++;
    }
}

base::Result<std::vector<sdk::WenloRequestEvent>> RequestEventSpool::LoadSegment(
    const std::string& segment) const {
    std::lock_guard lock(mutex);
    auto data = TRY(files::Read(segment));
    std::vector<sdk::WenloRequestEvent> events;
    for (auto line : text::Split(data, "\n")) {
        if (line.size() > longestLine) continue;
        if (auto event = json::Read<sdk::WenloRequestEvent>(line)) events.push_back(*std::move(event));
    }
    return events;
}

void RequestEventSpool::RemoveSegment(const std::string& segment) {
    std::lock_guard lock(mutex);
    auto removed = files::Remove(segment);
    // A segment that is already gone is no error; the budget may have dropped it since it was
    // listed.
    if (!removed && !removed.error().Is(base::ErrNotExist))
        base::log::Debug("request event segment not removed", {{"error", removed.error()}});
}

void RequestEventSpool::Clear() {
    std::lock_guard lock(mutex);
    if (path.empty()) return;
    if (droppedSegments > 0)
        base::log::Debug("request event segments dropped while the spool was full",
                         {{"segments", std::exchange(droppedSegments, 0)}});
    auto remove = [](const std::string& file, std::string_view message) {
        auto removed = files::Remove(file);
        if (!removed && !removed.error().Is(base::ErrNotExist))
            base::log::Debug(message, {{"error", removed.error()}});
    };
    for (const auto& segment : sealedLocked()) remove(segment, "request event segment not cleared");
    remove(path, "request event spool not cleared");
}

}  // namespace telemetry
