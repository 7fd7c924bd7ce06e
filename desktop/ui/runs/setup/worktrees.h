// A chat whose agent has entered a worktree stays there for its next runs. Each has a new session, and the page
// goes on naming the folder that the person chose: the model would change the main checkout without knowing.
#pragma once
#include <string>

#include "desktop/store/store.h"

namespace ui {

// Where the chat's last run in `workspace` ended up, while that is still there; else `workspace`.
std::string WorkingFolder(store::Store& store, const std::string& chatID, const std::string& workspace);
void SaveWorkingFolder(store::Store& store, const std::string& chatID, const std::string& workspace,
                       const std::string& folder);

}  // namespace ui
