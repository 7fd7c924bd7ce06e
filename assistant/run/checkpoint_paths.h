// Where the files of a checkpoint lie, and whether they still hold what its run has left there. Only for the
// CheckpointStore.
#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "assistant/run/checkpoints.h"
#include "base/files/files.h"

namespace assistant::checkpoint {

inline constexpr std::uint64_t MaxCopy = 8 << 20;

// Of the workspace. Never a link, wherever it leads: pruning would delete the folders there.
base::Result<std::string> StoreOf(const std::string& workspace);

enum class FinalLink { Follow, Keep };  // who moves a link doesn't mean its target
// Where the path really leads, counted from the workspace. None for what is never recorded or restored.
std::optional<std::string> KeyOf(const std::string& workspace, const std::string& path,
                                 FinalLink link = FinalLink::Follow);
// The absolute path behind a record's. A record may have come with the folder: nothing in it is believed.
// A link there is meant itself.
std::optional<std::string> TargetOf(const std::string& workspace, const std::string& recorded);
bool IsIn(std::string_view folder, std::string_view path);  // or is it; never in an empty one
// The uppermost folder that has to be made for the file; empty: none.
std::string MissingFolder(const std::string& workspace, const std::string& key);

// Copies hold each byte inverted: a command that searches or replaces in the whole project doesn't find them.
constexpr std::string_view KeptSuffix = ".kept";
std::string Inverted(std::string bytes);

// A copy or the record in a checkpoint's folder.
base::Result<std::string> ReadFrom(const std::string& folder, std::string_view name, std::uint64_t limit);
void WarnIfFailed(const base::Result<>& done, std::string_view path);

std::string ReadLink(const std::string& path);  // empty when it is none
std::string HashBytes(std::string_view bytes);
// Empty when the file can't be read. One too large to be held is known by its size and time, a link by what it
// says.
std::string HashFile(const std::string& path);
// Tells a folder from another that has its name by now; empty for what is none.
std::string FolderMark(const std::string& path);
bool ChangedSince(const CheckpointFile& file, const std::string& target);

}  // namespace assistant::checkpoint
