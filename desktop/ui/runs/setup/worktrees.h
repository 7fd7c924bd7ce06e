// A chat whose agent has entered a worktree stays there for its next runs, and so does its shell where a
// command has left it. Each run has a new session, and the page goes on naming the folder that the person
// chose: the model would change the main checkout, or remove the files of another folder, without knowing.
#pragma once
#include <string>

#include "desktop/store/store.h"

namespace ui {

struct ChatPlace {
    std::string Folder;
    std::string Shell{};  // empty: the Folder. It may be gone: the shell tool tells that to the model
    bool operator==(const ChatPlace&) const = default;
};

// Where the chat's last run in `workspace` ended up, while that is still there; else `workspace`.
ChatPlace SavedPlace(store::Store& store, const std::string& chatID, const std::string& workspace);
void SavePlace(store::Store& store, const std::string& chatID, const std::string& workspace,
               const ChatPlace& place);

}  // namespace ui
