// The sidebar: the store's chats, groups and pins, with what only the running application knows about them.
#pragma once
#include "desktop/store/store.h"
#include "desktop/ui/chats/chat_list_records.h"
#include "desktop/ui/http/call.h"
#include "desktop/ui/runs/registry.h"

namespace ui {

// What the list asks of others, for the most part the automations' scheduler.
struct ChatAutomations {
    using IDs = std::vector<std::string>;
    using Times = std::map<std::string, base::Time>;

    std::function<IDs()> NewestRunChats = [] { return IDs(); };  // among the recents even when in a group
    std::function<IDs()> RunChats = [] { return IDs(); };
    std::function<Times()> NextRunByChat = [] { return Times(); };
    std::function<IDs()> WaitingChats = [] { return IDs(); };  // for the person
    // A chat has been deleted: all that it kept ends.
    std::function<void(const std::string& chatID)> EndWithChat = [](auto&) {};
};

// Safe to use from several threads.
class ChatList {
public:
    ChatList(store::Store& store, RunRegistry& runs, ChatAutomations automations = {})
        : store(store), runs(runs), automations(std::move(automations)) {}

    base::Result<ChatListItem> ChatItem(const std::string& id);  // store::ErrChatNotFound

    base::Result<> ListChats(Call& call);
    base::Result<> ChatOverview(Call& call);
    base::Result<> UpdateChatMeta(Call& call);
    base::Result<> DeleteChat(Call& call);

    base::Result<> CreateChatGroup(Call& call);
    base::Result<> RenameChatGroup(Call& call);  // or moves it, or both
    base::Result<> DeleteChatGroup(Call& call);

private:
    base::Result<store::ChatListOptions> listOptions(const Call& call);
    ChatListItem itemFrom(const store::ChatListItem& row, const ChatAutomations::Times& nextRuns);

    store::Store& store;
    RunRegistry& runs;
    const ChatAutomations automations;
};

}  // namespace ui
