// Snapshots of where a task runs, in words for the model. Each is empty when there is nothing to tell.
#pragma once
#include <string>

#include "base/context.h"

namespace assistant {

// Up to 60 files of the first three levels, those near the top first.
std::string FolderListing(const std::string& folder);

// Branch, changes and last commits; `limit` is for all of git's commands together. Nothing has been approved
// when this runs, so it starts no program that the folder names.
std::string GitContext(base::Context& ctx, const std::string& folder,
                       std::chrono::seconds limit = std::chrono::seconds(3));

std::string OsVersionString();  // "Darwin 23.4.0"
std::string LoginShellName();   // "zsh"

}  // namespace assistant
