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
    std::string From, To;
};
constexpr auto JsonFields(const movedChat&) {
    return json::Fields{json::Field("from", &movedChat::From), json::Field("to", &movedChat::To)};
}
using movedChats = std::map<std::string, movedChat>;  // by id

}  // namespace

std::string WorkingFolder(store::Store& store, const std::string& chatID, const std::string& workspace) {
    const auto moved = files::ReadState<movedChats>(store.DataFile(fileName)).value_or(movedChats())[chatID];
    return moved.From == workspace && files::IsFolder(moved.To) ? moved.To : workspace;
}

void SaveWorkingFolder(store::Store& store, const std::string& chatID, const std::string& workspace,
                       const std::string& folder) {
    if (text::Trim(chatID).empty()) return;
    const auto saved =
        files::ChangeState<movedChats>(store.DataFile(fileName), {.Mode = 0600}, [&](auto& chats) {
            chats[chatID] = {workspace, folder};
            std::erase_if(chats, [](const auto& each) {
                return !files::IsFolder(each.second.To) || files::IsSame(each.second.From, each.second.To);
            });
        });
    if (!saved)
        base::log::Warn("could not save the task's worktree", {{"chat", chatID}, {"error", saved.error()}});
}

}  // namespace ui
