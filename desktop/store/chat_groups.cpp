// Groups and pins, and the order of each.
#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "desktop/store/transactions.h"

namespace store {
namespace {

constexpr std::size_t maxName = 60;

// The limit counts characters, not bytes: 60 letters of two bytes each are accepted. The result is
// a view, so the text behind `name` has to outlive it.
base::Result<std::string_view> normalizeChatGroupName(std::string_view name) {
    name = text::Trim(name);
    if (name.empty() || text::CountRunes(name) > maxName) return ErrInvalidChatGroupName;
    return name;
}

base::Result<ChatGroup> getChatGroup(Connection& db, const std::string& id) {
    return db.One("SELECT id, name, created_at, position FROM chat_groups WHERE id = ?", {id}, GroupOf,
                  "query chat group", NotFound(ErrChatGroupNotFound, id));
}

base::Result<ChatMeta> readChatMeta(Connection& db, const std::string& id) {
    // Starts from chats, so a chat without a row in chat_meta still gives a result, with NULL in
    // all three columns. Only a missing chat is ErrChatNotFound.
    return db.One(
        "SELECT pinned, pinned_at, group_id FROM chats LEFT JOIN chat_meta ON chat_id = id WHERE id = ?", {id},
        MetaOf, "query chat meta", NotFound(ErrChatNotFound, id));
}

base::Result<> pruneChatMeta(Connection& db) {
    // A row with neither pin nor group tells no more than a missing row, which readChatMeta can
    // deal with.
    TRY(db.Run("DELETE FROM chat_meta WHERE NOT pinned AND group_id IS NULL"), "prune chat meta");
    return {};
}

// A new pin comes first; one that exists keeps its time and its place.
base::Result<std::int64_t> setPinned(Connection& db, const std::string& id, bool pinned) {
    if (!pinned)
        return db.Run(
            "UPDATE chat_meta SET pinned = 0, pinned_at = NULL, pin_position = NULL WHERE chat_id = ?", {id});
    // The right-hand sides see the row as it was, so `pinned` there still means pinned before this
    // update. With pins at 0 and 1 a new one gets -1, and the next -2; with no pins MIN is NULL
    // and the position is -1.
    return db.Run(R"(
        UPDATE chat_meta SET
            pinned = 1,
            pinned_at = COALESCE(IIF(pinned, pinned_at, NULL), ?),
            pin_position = COALESCE(IIF(pinned, pin_position, NULL),
                                    (SELECT MIN(pin_position) - 1 FROM chat_meta WHERE pinned), -1)
        WHERE chat_id = ?)",
                  {base::Time::Now(), id});
}

// What moveBefore needs to know of a list: the query for its ids in their present order, the
// statement that places one of them (position first, then id), and the error for an id that is not
// in it.
struct order {
    std::string_view Name, List, Renumber;
    base::Error (*Missing)(const std::string& id);
};

base::Error notPinned(const std::string& id) {
    return base::Error(ErrChatNotPinned, fmt::format("{}: {}", ErrChatNotPinned.Text, id));
}

// Pins without a position come after the placed ones, newest first; the chat id settles what is
// still equal, so the order does not waver between reads.
constexpr order pins{
    "pins",
    "SELECT chat_id FROM chat_meta WHERE pinned ORDER BY pin_position NULLS LAST, pinned_at DESC, chat_id",
    "UPDATE chat_meta SET pin_position = ? WHERE chat_id = ?", notPinned};
constexpr order groups{"groups", "SELECT id FROM chat_groups ORDER BY position, created_at, id",
                       "UPDATE chat_groups SET position = ? WHERE id = ?",
                       [](const std::string& id) { return NotFound(ErrChatGroupNotFound, id); }};

// Puts `id` in front of `before`, or at the end if that is empty. Both are looked up before
// anything is written. From a, b, c, moving c before a gives c, a, b, stored as 0, 1, 2.
base::Result<> moveBefore(Connection& db, const order& order, const std::string& id,
                          const std::string& before) {
    auto ids = TRY(db.All(order.List, {}, &Row::Text), fmt::format("read {}", order.Name));
    if (std::ranges::count(ids, id) == 0) return order.Missing(id);
    if (!before.empty() && std::ranges::count(ids, before) == 0) return order.Missing(before);
    // Moving an item before itself must keep its place: once erased, it could not be found as the
    // target and would land at the end.
    if (id != before) {
        std::erase(ids, id);
        ids.insert(before.empty() ? ids.end() : std::ranges::find(ids, before), id);
    }
    // Renumbers the whole list from 0, since the old positions may be negative, equal or NULL.
    for (std::size_t position = 0; position < ids.size(); position++)
        TRY(db.Run(order.Renumber, {position, ids[position]}), fmt::format("order {}", order.Name));
    return {};
}

}  // namespace

// Expects the columns id, name, created_at and position, in this order.
ChatGroup GroupOf(Row& row) { return {row.Text(), row.Text(), row.Time(), row.Integer()}; }

ChatMeta MetaOf(Row& row) {
    ChatMeta meta{row.Flag(), row.OptionalTime(), row.Text()};
    // Callers find PinnedAt set only together with Pinned, even if the row holds a time without a
    // pin.
    if (!meta.Pinned) meta.PinnedAt.reset();
    return meta;
}

base::Result<std::vector<ChatGroup>> Store::ChatGroups() {
    return read<std::vector<ChatGroup>>([](Connection& db) -> base::Result<std::vector<ChatGroup>> {
        return TRY(
            db.All("SELECT id, name, created_at, position FROM chat_groups ORDER BY position, created_at, id",
                   {}, GroupOf),
            "query chat groups");
    });
}

base::Result<ChatGroup> Store::CreateChatGroup(std::string_view name) {
    return changeHistory<ChatGroup>([&](Connection& db) -> base::Result<ChatGroup> {
        const auto normal = TRY(normalizeChatGroupName(name));
        const auto id = NewOrderedUuid();
        // MAX without GROUP BY gives one row even for an empty table, so the first group is
        // inserted too, at 0. After positions 0 and 4 the next is 5, which puts a new group last.
        TRY(db.Run("INSERT INTO chat_groups (id, name, created_at, position) "
                   "SELECT ?, ?, ?, COALESCE(MAX(position) + 1, 0) FROM chat_groups",
                   {id, normal, base::Time::Now()}),
            "create chat group");
        return getChatGroup(db, id);
    });
}

base::Result<ChatGroup> Store::RenameChatGroup(const std::string& id, std::string_view name) {
    return changeHistory<ChatGroup>([&](Connection& db) -> base::Result<ChatGroup> {
        const auto normal = TRY(normalizeChatGroupName(name));
        TRY(db.Run("UPDATE chat_groups SET name = ? WHERE id = ?", {normal, id}), "rename chat group");
        // An unknown id changes no row above and is reported only by this read.
        return getChatGroup(db, id);
    });
}

base::Result<> Store::DeleteChatGroup(const std::string& id) {
    return changeHistory<void>([&](Connection& db) -> base::Result<> {
        // Chats let go of the group before it is deleted, so that none is left pointing to it.
        // Those not pinned then have nothing left in their rows, hence the pruning at the end.
        TRY(db.Run("UPDATE chat_meta SET group_id = NULL WHERE group_id = ?", {id}),
            "release chats from group");
        if (TRY(db.Run("DELETE FROM chat_groups WHERE id = ?", {id}), "delete chat group") == 0)
            return NotFound(ErrChatGroupNotFound, id);
        return pruneChatMeta(db);
    });
}

base::Result<ChatGroup> Store::MoveChatGroup(const std::string& id, const std::string& before) {
    return changeHistory<ChatGroup>([&](Connection& db) -> base::Result<ChatGroup> {
        TRY(moveBefore(db, groups, id, before));
        return getChatGroup(db, id);
    });
}

base::Result<std::map<std::string, ChatMeta>> Store::ChatMetas() {
    std::map<std::string, ChatMeta> metas;
    TRY(read<void>([&](Connection& db) {
            return db.Each("SELECT chat_id, pinned, pinned_at, group_id FROM chat_meta", {}, [&](Row& row) {
                // The key has to be read in a statement of its own: in a single assignment the
                // right side runs first, and MetaOf would take the chat_id column.
                auto& meta = metas[row.Text()];
                meta = MetaOf(row);
            });
        }),
        "query chat meta");
    return metas;
}

base::Result<ChatMeta> Store::UpdateChatMeta(const std::string& chatID, const ChatMetaUpdate& update) {
    return changeHistory<ChatMeta>([&](Connection& db) -> base::Result<ChatMeta> {
        // The chat and the group are checked before the first write, so an unknown one gives its
        // own error.
        TRY(readChatMeta(db, chatID));
        if (update.GroupID && !update.GroupID->empty()) TRY(getChatGroup(db, *update.GroupID));
        // The updates below change only a row that exists, so one is made first. If it ends up
        // with neither pin nor group, pruneChatMeta removes it again.
        TRY(db.Run("INSERT OR IGNORE INTO chat_meta (chat_id) VALUES (?)", {chatID}), "add chat meta");
        if (update.Pinned) TRY(setPinned(db, chatID, *update.Pinned), "set chat pinned");
        // An unset GroupID leaves the group as it is, while an empty one takes the chat out of its
        // group.
        if (update.GroupID)
            TRY(db.Run("UPDATE chat_meta SET group_id = ? WHERE chat_id = ?",
                       {sql::NullIfEmpty(*update.GroupID), chatID}),
                "set chat group");
        TRY(pruneChatMeta(db));
        return readChatMeta(db, chatID);
    });
}

base::Result<> Store::SetChatPinned(const std::string& chatID, bool pinned) {
    // GroupID stays unset here, so pinning does not touch the group.
    TRY(UpdateChatMeta(chatID, {.Pinned = pinned}));
    return {};
}

base::Result<> Store::SetChatGroup(const std::string& chatID, const std::string& groupID) {
    TRY(UpdateChatMeta(chatID, {.GroupID = groupID}));
    return {};
}

base::Result<> Store::MoveChatPin(const std::string& chatID, const std::string& before) {
    return changeHistory<void>([&](Connection& db) -> base::Result<> {
        // Tells a chat that does not exist from one that is merely not pinned, which moveBefore
        // reports as ErrChatNotPinned.
        TRY(readChatMeta(db, chatID));
        return moveBefore(db, pins, chatID, before);
    });
}

}  // namespace store
