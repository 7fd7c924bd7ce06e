// What files hold at a moment, and how the undo keeps copies of that. Only for the CheckpointStore.
#pragma once
#include <map>
#include <string>
#include <string_view>

#include "assistant/run/checkpoints.h"

namespace assistant::checkpoint {

inline constexpr std::uint64_t MaxCopy = 8 << 20;
inline constexpr std::chrono::milliseconds ClockStep{10};  // of the dates that a file system gives

std::string HashBytes(std::string_view bytes);
// Path and author are left open. Files larger than `most` aren't read, but known by size and date.
CheckpointFile StateOf(const std::string& path, std::uint64_t most = MaxCopy);
bool Holds(const std::string& path, const CheckpointFile& state);  // a folder: whatever is in it
// When its content, name or mode last changed; the first instant when there is none.
base::Time LastChange(const std::string& path);

bool IsFolder(const CheckpointFile& state);
inline constexpr auto EmptyFolder = "/";  // in place of a copy's name
// Whether it can be put back: by its copy, or because there is little to it.
bool CanGiveBack(const CheckpointFile& state);

// The places of `steps` that tell of the file that was at `path` before the step `end`, newest first. `path`
// becomes the first of its places.
std::vector<std::size_t> HistoryOf(const std::vector<CheckpointFile>& steps, std::string& path,
                                   std::size_t end);

// Copies and record are written so that formatters, `grep -r` and `sed -i` over the whole project find nothing
// in them: no byte belongs to a letter, in any language. What they add all the same is passed over.
inline constexpr std::string_view VeiledSuffix = ".kept";
base::Result<> WriteVeiled(const std::string& folder, const std::string& name, std::string_view bytes);
// Also those of earlier versions, which have no such suffix and are plain.
base::Result<std::string> ReadFrom(const std::string& folder, const std::string& name);
base::Result<Checkpoint> ReadRecord(const std::string& workspace, const std::string& folder);
inline constexpr auto RecordName = "record.kept";

}  // namespace assistant::checkpoint
