// The chats as the sidebar shows them: pinned, in groups or under Recents, a page at a time.
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "base/time.h"

namespace store {

struct ChatGroup {
    std::string ID;
    std::string Name;  // 1 to 60 characters
    base::Time CreatedAt;
    std::int64_t Position = 0;
};

struct ChatMeta {
    bool Pinned = false;
    std::optional<base::Time> PinnedAt;
    std::string GroupID;  // empty: in none
};

// What it does not name stays as it is.
struct ChatMetaUpdate {
    std::optional<bool> Pinned;
    std::optional<std::string> GroupID;
};

struct ChatListOptions {
    std::string Section;  // "all" (or empty), "pinned", "recents", "group"
    std::string GroupID;  // needed by "group", a filter for "all"
    std::string Query;    // words, each in the title, the first message or the group's name
    bool PinnedOnly = false;
    bool GroupedOnly = false;
    std::vector<std::string> RecentsAlso;   // in "recents" although they are in a group
    bool Scheduled = false;                 // only the chats of unattended runs
    std::vector<std::string> ScheduledIDs;  // which count as such, whatever their first message says
    std::optional<std::vector<std::string>> IDs;
    std::int64_t Limit = 0;  // 100 at most; below 1: 30
    std::string Cursor;      // the Next of the page before
};

struct ChatListItem {
    std::string ID;
    std::string Title;
    std::string FirstMessage;  // its first 600 characters
    base::Time CreatedAt;
    base::Time UpdatedAt;
    ChatMeta Meta;
};

struct ChatListPage {
    std::vector<ChatListItem> Chats;
    std::string Next;  // empty: this is the last page
};

struct ChatGroupCount : ChatGroup {
    std::int64_t Count = 0;
    std::int64_t Unpinned = 0;
};

struct ChatOverview {
    std::int64_t Total = 0;
    std::int64_t Pinned = 0;
    std::int64_t Recents = 0;
    std::vector<ChatGroupCount> Groups;
    std::string Stamp;  // changes whenever the list may have
};

}  // namespace store
