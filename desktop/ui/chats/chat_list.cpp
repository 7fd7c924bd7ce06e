#include "desktop/ui/chats/chat_list.h"

#include "base/text.h"
#include "desktop/ui/runs/title.h"

namespace ui {
namespace {

constexpr std::int64_t largestPage = 100;
constexpr BodyOptions smallAndStrict{.Limit = 4096, .OnlyKnownKeys = true};

constexpr auto listHelp =
    "Ask for section all, pinned, recents or group (with group=<id>), filter all, working, pinned, "
    "scheduled or grouped, at most 100 ids, a limit from 1 to 100, and only a cursor this list gave.";
constexpr auto groupHelp =
    R"(Send the group as JSON: {"name": "…"} to rename it, or {"before": "<group id>"} ("" for last) to move it.)";
constexpr auto metaHelp = R"(Send the change as JSON, for example {"pinned": true}, {"groupId": "…"} or )"
                          R"({"pinBefore": "<pinned task id>"}.)";

constexpr struct {
    const base::ErrorKind& Kind;
    int Status;
    const char* Text;
} storeRefusals[] = {
    {store::ErrInvalidChatListRequest, 400, listHelp},
    {store::ErrInvalidChatGroupName, 400, "A group name must be 1 to 60 characters."},
    {store::ErrChatGroupNotFound, 404, "That group no longer exists."},
    {store::ErrChatNotFound, 404, "That task no longer exists."},
    {store::ErrChatNotPinned, 409, "Only pinned tasks can be reordered, and only among the pins."},
    {ErrChatRunning, 409, "This task is still running. Stop it before deleting it."},
};

// The same result, with its error in the person's words where it has some.
template <typename T>
base::Result<T> told(base::Result<T> result) {
    for (const auto& refusal : storeRefusals)
        if (!result && result.error().Is(refusal.Kind)) return Refusal(refusal.Status, refusal.Text);
    return result;
}

ChatGroupItem groupItem(const store::ChatGroup& group) {
    return {group.ID, group.Name, group.CreatedAt, group.Position};
}

// All but the filter.
base::Result<store::ChatListOptions> pageAskedFor(const Call& call) {
    store::ChatListOptions options{.Section = call.Query("section"),
                                   .GroupID = call.Query("group"),
                                   .Query = call.Query("q"),
                                   .Cursor = call.Query("cursor")};
    if (const auto ids = call.Query("ids"); !ids.empty()) {
        const auto pieces = text::Split(ids, ",");
        if (std::ssize(pieces) > largestPage) return Refusal(400, listHelp);
        options.IDs.emplace(pieces.begin(), pieces.end());
        options.Limit = std::ssize(pieces);
    }
    if (const auto limit = call.Query("limit"); !limit.empty()) {
        options.Limit = text::Parse<std::int64_t>(limit).value_or(0);
        if (options.Limit < 1 || options.Limit > largestPage) return Refusal(400, listHelp);
    }
    return options;
}

}  // namespace

base::Result<store::ChatListOptions> ChatList::listOptions(const Call& call) {
    auto options = TRY(pageAskedFor(call));
    if (options.Section == "recents") options.RecentsAlso = automations.NewestRunChats();

    const auto filter = call.Query("filter");
    if (filter == "pinned") {
        options.PinnedOnly = true;
    } else if (filter == "grouped") {
        options.GroupedOnly = true;
    } else if (filter == "working") {
        if (!options.IDs) options.IDs = runs.IDs();
        std::erase_if(*options.IDs, [&](const std::string& id) { return !runs.Running(id); });
    } else if (filter == "scheduled") {
        options.Scheduled = true;
        options.ScheduledIDs = automations.RunChats();
    } else if (!filter.empty() && filter != "all") {
        return Refusal(400, listHelp);
    }
    return options;
}

ChatListItem ChatList::itemFrom(const store::ChatListItem& row, const ChatAutomations::Times& nextRuns) {
    const auto next = nextRuns.find(row.ID);
    const bool scheduled = next != nextRuns.end();
    return {.ID = row.ID,
            .Title = ChatTitle(row.Title, row.FirstMessage),
            .CreatedAt = row.CreatedAt,
            .UpdatedAt = row.UpdatedAt,
            .Running = runs.Running(row.ID),
            .Scheduled = scheduled,
            .NextRun = scheduled ? std::optional(next->second) : std::nullopt,
            .Pinned = row.Meta.Pinned,
            .PinnedAt = row.Meta.PinnedAt,
            .GroupID = row.Meta.GroupID};
}

base::Result<ChatListItem> ChatList::ChatItem(const std::string& id) {
    const auto page = TRY(store.ListChats({.IDs = std::vector{id}, .Limit = 1}));
    if (page.Chats.empty()) return base::Error(store::ErrChatNotFound, "chat not found: " + id);
    return itemFrom(page.Chats[0], automations.NextRunByChat());
}

base::Result<> ChatList::ListChats(Call& call) {
    const auto options = TRY(listOptions(call));
    const auto nextRuns = automations.NextRunByChat();
    const auto page = TRY(told(store.ListChats(options)));
    ChatListResponse list{.Next = page.Next};
    for (const auto& row : page.Chats) list.Chats.push_back(itemFrom(row, nextRuns));
    for (const auto& group : TRY(store.ChatGroups())) list.Groups.push_back(groupItem(group));
    return call.Answer(list);
}

base::Result<> ChatList::ChatOverview(Call& call) {
    const auto counted = TRY(store.ChatOverviewWith(automations.NewestRunChats()));
    ChatOverviewResponse overview{.Total = counted.Total,
                                  .Pinned = counted.Pinned,
                                  .Recents = counted.Recents,
                                  .Running = runs.IDs(),
                                  .Waiting = automations.WaitingChats(),
                                  .Scheduled = automations.NextRunByChat(),
                                  .Stamp = counted.Stamp};
    for (const auto& group : counted.Groups) {
        auto& item = overview.Groups.emplace_back(groupItem(group));
        item.Count = group.Count;
        item.Unpinned = group.Unpinned;
    }
    return call.Answer(overview);
}

base::Result<> ChatList::UpdateChatMeta(Call& call) {
    const auto& id = call.PathValue;
    const auto asked = call.Body<ChatMetaRequest>(smallAndStrict);
    if (!asked) return Refusal(400, metaHelp);
    if (asked->Pinned || asked->GroupID) TRY(told(store.UpdateChatMeta(id, {asked->Pinned, asked->GroupID})));
    if (asked->PinBefore) TRY(told(store.MoveChatPin(id, *asked->PinBefore)));
    return call.Answer(TRY(told(ChatItem(id))));
}

base::Result<> ChatList::DeleteChat(Call& call) {
    const auto& id = call.PathValue;
    const auto deleted = runs.WhileIdle(id, [&]() -> base::Result<> {
        TRY(store.ChatSummary(id));
        return store.DeleteChat(id);
    });
    if (!deleted && deleted.error().Is(store::ErrNotFound)) return call.AnswerEmpty(404);
    TRY(told(deleted));
    automations.EndWithChat(id);
    return call.AnswerEmpty();
}

base::Result<> ChatList::CreateChatGroup(Call& call) {
    const auto asked = call.Body<ChatGroupRequest>(smallAndStrict);
    if (!asked || !asked->Name || asked->Before) return Refusal(400, groupHelp);
    return call.Answer(groupItem(TRY(told(store.CreateChatGroup(*asked->Name)))), 201);
}

base::Result<> ChatList::RenameChatGroup(Call& call) {
    const auto asked = call.Body<ChatGroupRequest>(smallAndStrict);
    if (!asked || (!asked->Name && !asked->Before)) return Refusal(400, groupHelp);
    store::ChatGroup group;
    if (asked->Name) group = TRY(told(store.RenameChatGroup(call.PathValue, *asked->Name)));
    if (asked->Before) group = TRY(told(store.MoveChatGroup(call.PathValue, *asked->Before)));
    return call.Answer(groupItem(group));
}

base::Result<> ChatList::DeleteChatGroup(Call& call) {
    TRY(told(store.DeleteChatGroup(call.PathValue)));
    return call.AnswerEmpty();
}

}  // namespace ui
