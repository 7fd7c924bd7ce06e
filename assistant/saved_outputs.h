// Where the outputs of a chat's tools are kept that are too long for its conversation, for the model to search.
#pragma once
#include <string>
#include <string_view>

#include "base/files/open_file.h"

namespace assistant {

// The chat's folder, which may not exist yet. It lies in a temporary folder that only this person can enter.
std::string SavedOutputsFolder(std::string_view chat);
// A new, empty file in it, in place of the oldest where there are many. An error when somebody else could read
// or has made the folder.
base::Result<files::TemporaryFile> NewSavedOutput(const std::string& folder, std::string_view tool);

}  // namespace assistant
