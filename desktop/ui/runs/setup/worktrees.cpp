#include "desktop/ui/runs/setup/worktrees.h"

#include "base/files/folders.h"
#include "base/files/state_file.h"
#include "base/log.h"
#include "base/text.h"
#include "desktop/ui/runs/chat_state.h"

namespace ui {
namespace {

constexpr auto fileName = "chat-worktrees.json";

struct movedChat {
    std::string From, To, Shell;
};
constexpr auto JsonFields(const movedChat&) {
    return json::Fields{json::Field("from", &movedChat::From), json::Field("to", &movedChat::To),
                        json::Field("shell", &movedChat::Shell)};
}
using movedChats = std::map<std::string, movedChat>;  // by id

}  // namespace

ChatPlace SavedPlace(store::Store& store, const std::string& chatID, const std::string& workspace) {
    const auto moved = files::ReadState<movedChats>(store.DataFile(fileName)).value_or(movedChats())[chatID];
    if (moved.From != workspace) return {workspace};
    return {files::IsFolder(moved.To) ? moved.To : workspace, moved.Shell};
}

void SavePlace(store::Store& store, const std::string& chatID, const std::string& workspace,
               const ChatPlace& place) {
    if (text::Trim(chatID).empty()) return;
    const auto saved =
        files::ChangeState<movedChats>(store.DataFile(fileName), {.Mode = 0600}, [&](auto& chats) {
            chats[chatID] = {workspace, place.Folder, place.Shell};
            std::erase_if(chats, [](const auto& each) {
                const auto& [from, to, shell] = each.second;
                return !files::IsFolder(to) || (shell.empty() && files::IsSame(from, to));
            });
        });
    if (!saved)
        base::log::Warn("could not save where the task's agent is",
                        {{"chat", chatID}, {"error", saved.error()}});
}

}  // namespace ui
