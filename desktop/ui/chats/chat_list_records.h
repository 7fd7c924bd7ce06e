// What the sidebar sends and receives.
#pragma once
#include "base/json/json.h"

namespace ui {

// One row of the sidebar, sent in lists and also as the answer to a change of a chat's pin or
// group.
struct ChatListItem {
    std::string ID;
    std::string Title;
    base::Time CreatedAt;
    base::Time UpdatedAt;
    bool Running = false;
    bool Scheduled = false;  // it has a NextRun
    std::optional<base::Time> NextRun;
    bool Pinned = false;
    std::optional<base::Time> PinnedAt;
    std::string GroupID;
};
// The flags are written even when false, while a next run, a pin time and a group are left out
// when the chat has none. The tests compare the written text, where nextRun follows scheduled, so
// the order of these fields matters.
constexpr auto JsonFields(const ChatListItem&) {
    return json::Fields{
        json::Field("id", &ChatListItem::ID),
        json::Field("title", &ChatListItem::Title),
        json::Field("createdAt", &ChatListItem::CreatedAt),
        json::Field("updatedAt", &ChatListItem::UpdatedAt),
        json::Field("running", &ChatListItem::Running),
        json::Field("scheduled", &ChatListItem::Scheduled),
        json::Field("nextRun", &ChatListItem::NextRun, json::WhenSet),
        json::Field("pinned", &ChatListItem::Pinned),
        json::Field("pinnedAt", &ChatListItem::PinnedAt, json::WhenSet),
        json::Field("groupId", &ChatListItem::GroupID, json::WhenSet),
    };
}

struct ChatGroupItem {
    std::string ID;
    std::string Name;
    base::Time CreatedAt;
    std::int64_t Position = 0;
    // Optional, so that a group counted as empty, with zero, differs from one that was not
    // counted.
    std::optional<std::int64_t> Count;  // only in the overview, as is Unpinned
    std::optional<std::int64_t> Unpinned;
};
constexpr auto JsonFields(const ChatGroupItem&) {
    return json::Fields{
        json::Field("id", &ChatGroupItem::ID),
        json::Field("name", &ChatGroupItem::Name),
        json::Field("createdAt", &ChatGroupItem::CreatedAt),
        json::Field("position", &ChatGroupItem::Position),
        json::Field("count", &ChatGroupItem::Count, json::WhenSet),
        json::Field("unpinned", &ChatGroupItem::Unpinned, json::WhenSet),
    };
}

struct ChatListResponse {
    std::vector<ChatListItem> Chats;
    // Empty when no page follows, and then written as null instead of being left out, so a reader
    // finds the key either way.
    std::string Next;  // the cursor of the following page
    std::vector<ChatGroupItem> Groups;
};
constexpr auto JsonFields(const ChatListResponse&) {
    return json::Fields{
        json::Field("chats", &ChatListResponse::Chats),
        json::Field("next", &ChatListResponse::Next, json::NullWhenEmpty),
        json::Field("groups", &ChatListResponse::Groups),
    };
}

// Counts and ids for the whole sidebar, without the rows themselves. With three chats, one pinned,
// one in a group and one in neither, Total is 3, and Pinned, Recents and the group's Count are 1
// each.
struct ChatOverviewResponse {
    std::int64_t Total = 0;
    std::int64_t Pinned = 0;
    std::int64_t Recents = 0;
    std::vector<ChatGroupItem> Groups;
    std::vector<std::string> Running;
    std::vector<std::string> Waiting;             // for the person: those of them that ask something
    std::map<std::string, base::Time> Scheduled;  // the next run, by chat
    std::string Stamp;                            // changes whenever the list may have
};
constexpr auto JsonFields(const ChatOverviewResponse&) {
    return json::Fields{
        json::Field("total", &ChatOverviewResponse::Total),
        json::Field("pinned", &ChatOverviewResponse::Pinned),
        json::Field("recents", &ChatOverviewResponse::Recents),
        json::Field("groups", &ChatOverviewResponse::Groups),
        json::Field("running", &ChatOverviewResponse::Running),
        json::Field("waiting", &ChatOverviewResponse::Waiting),
        json::Field("scheduled", &ChatOverviewResponse::Scheduled),
        json::Field("stamp", &ChatOverviewResponse::Stamp),
    };
}

// Serves both for making a group and for changing one. A new group is refused when Before is sent,
// even empty, so whoever makes one must leave it unset; WhenSet then keeps it out of the JSON.
struct ChatGroupRequest {
    std::optional<std::string> Name;
    std::optional<std::string> Before;  // a group; empty: to the end
};
constexpr auto JsonFields(const ChatGroupRequest&) {
    return json::Fields{
        json::Field("name", &ChatGroupRequest::Name, json::WhenSet),
        json::Field("before", &ChatGroupRequest::Before, json::WhenSet),
    };
}

// The fields are optional so that one that was not sent can be told from false or an empty string.
// PinBefore needs a chat that is itself pinned, and is refused with 409 otherwise.
struct ChatMetaRequest {
    std::optional<bool> Pinned;
    std::optional<std::string> GroupID;    // empty: out of its group
    std::optional<std::string> PinBefore;  // a pinned chat; empty: to the end
};
constexpr auto JsonFields(const ChatMetaRequest&) {
    return json::Fields{
        json::Field("pinned", &ChatMetaRequest::Pinned, json::WhenSet),
        json::Field("groupId", &ChatMetaRequest::GroupID, json::WhenSet),
        json::Field("pinBefore", &ChatMetaRequest::PinBefore, json::WhenSet),
    };
}

}  // namespace ui
