// Where the undo's copies lie, and which files it keeps. Only for the CheckpointStore.
#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "base/error.h"

namespace assistant::checkpoint {

// Of the workspace. Never a link, wherever it leads: pruning would delete the folders there.
base::Result<std::string> StoreOf(const std::string& workspace);

enum class FinalLink { Follow, Keep };  // who moves a link doesn't mean its target
// Where the path really leads, counted from the workspace. None for what is never recorded or restored.
std::optional<std::string> KeyOf(const std::string& workspace, const std::string& path,
                                 FinalLink link = FinalLink::Follow);
// The absolute path behind a record's. A record may have come with the folder: nothing in it is believed.
// A link there is meant itself.
std::optional<std::string> TargetOf(const std::string& workspace, const std::string& recorded);
bool IsIn(std::string_view folder, std::string_view path);  // or is it

}  // namespace assistant::checkpoint
