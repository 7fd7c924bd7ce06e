/*
 * Lists the sidebar's chats a page at a time and counts what each section holds. ListChats
 * collects SQL conditions and their values in one filter: the section first, then the other
 * options, then the place where the last page ended. The "?" marks are bound by position, so the
 * order of these calls must match the order of the values. A cursor holds the sort key of the last
 * chat shown, or an offset for pins, and not the options, so the caller repeats those for the next
 * page. ChatOverviewWith makes the totals and a stamp by which a caller can notice changes.
 */
#include <fmt/format.h>

#include <deque>

#include "base/random.h"
#include "base/text.h"
#include "desktop/store/transactions.h"

namespace store {
namespace {

constexpr std::int64_t usualPage = 30, largestPage = 100;
// Words past the eighth are dropped without an error, so a search for nine words matches on the
// first eight.
constexpr std::size_t maxWords = 8;

// The LEFT JOINs keep chats that have no chat_meta row or no group. Their cm and g columns are
// NULL, which is why isPinned needs its COALESCE.
constexpr std::string_view chatsWithMeta =
    "chats c LEFT JOIN chat_meta cm ON cm.chat_id = c.id LEFT JOIN chat_groups g ON g.id = cm.group_id";
constexpr std::string_view isPinned = "COALESCE(cm.pinned, 0)";
// Shown in the list and also used by the filters, so a word that stands after the 600th character
// is not found.
constexpr std::string_view firstMessage =
    "(SELECT substr(content, 1, 600) FROM messages WHERE chat_id = c.id AND role = 'user' ORDER BY id LIMIT 1)";
// Takes one "?" for any number of ids, bound as a JSON array. An empty array matches no chat.
constexpr std::string_view isListed = "c.id IN (SELECT value FROM json_each(?))";

// Where a page ended: behind this chat or, among the pins, behind so many.
struct chatCursor {
    std::string Updated, ID;
    std::int64_t Offset = 0, Pinned = 0;
};
constexpr auto JsonFields(const chatCursor&) {
    return json::Fields{
        json::Field("u", &chatCursor::Updated, json::WhenSet),
        json::Field("i", &chatCursor::ID, json::WhenSet),
        json::Field("o", &chatCursor::Offset, json::WhenSet),
        json::Field("p", &chatCursor::Pinned, json::WhenSet),
    };
}

base::Error invalid(std::string_view why) {
    return base::Error(ErrInvalidChatListRequest, fmt::format("{}: {}", ErrInvalidChatListRequest.Text, why));
}

// No cursor means the first page. Outside "pinned" a time is required, so a cursor from the pinned
// section, which carries just an offset, is refused there.
base::Result<chatCursor> decodeChatCursor(const ChatListOptions& options) {
    if (options.Cursor.empty()) return chatCursor();
    const auto cursor =
        json::Read<chatCursor>(base::FromBase64(options.Cursor, base::Base64::Url).value_or(""));
    if (!cursor || options.Cursor.contains('=') || cursor->Offset < 0 ||
        (options.Section != "pinned" && cursor->Updated.empty()))
        return invalid("bad cursor");
    return cursor;
}

// The page must not be empty, since the last chat on it gives the position.
std::string nextCursor(const ChatListOptions& options, const chatCursor& from,
                       const std::vector<ChatListItem>& page) {
    const auto& last = page.back();
    // Pins count on: an offset of 30 and a page of 30 give 60. Elsewhere the time is cut to 19
    // characters and the one at index 10 becomes a space, as in "2023-11-14 22:13:20", for the
    // comparison with c.updated_at in addPosition.
    const auto cursor =
        options.Section == "pinned"
            ? chatCursor{.Offset = from.Offset + std::ssize(page)}
            : chatCursor{.Updated = last.UpdatedAt.Utc().Text().substr(0, 19).replace(10, 1, " "),
                         .ID = last.ID,
                         .Pinned = options.Section == "group" && last.Meta.Pinned};
    return base::ToBase64(json::Write(cursor), base::Base64::Url);
}

// A WHERE clause that grows, with the texts that its "?" stand for.
struct filter {
    void Add(std::string_view condition, std::initializer_list<std::string> texts = {}) {
        // The parentheses keep an OR inside one condition from swallowing the conditions around
        // it.
        Clause += fmt::format(" AND ({})", condition);
        // The value is made from the element in the deque, which does not move its elements when
        // it grows at the end. A value that merely refers to its text thus stays valid.
        for (const auto& text : texts) Values.emplace_back(Texts.emplace_back(text));
    }

    // Always true, so that each condition can start with AND and a list without conditions is
    // still valid SQL.
    std::string Clause = "1";
    std::deque<std::string> Texts;
    sql::Values Values;
};

base::Result<> addSection(filter& where, const ChatListOptions& options) {
    const auto& section = options.Section;
    if (section == "group" && options.GroupID.empty()) return invalid("a group list needs a group");
    if (section.empty() || section == "all" || section == "group") {
        if (!options.GroupID.empty()) where.Add("g.id = ?", {options.GroupID});
    } else if (section == "pinned") {
        where.Add("cm.pinned = 1");
    } else if (section == "recents") {
        where.Add(fmt::format("NOT {} AND (g.id IS NULL OR {})", isPinned, isListed),
                  {json::Write(options.RecentsAlso)});
    } else {
        return invalid("unknown section " + text::Quote(section));
    }
    return {};
}

void addFilters(filter& where, const ChatListOptions& options) {
    if (options.PinnedOnly) where.Add("cm.pinned = 1");
    if (options.GroupedOnly) where.Add("g.id IS NOT NULL");
    // The text up to the space before "run" must be one of the four prefixes. "[Manual run 1]"
    // gives "[Manual " and counts; "[Manual note] run it" gives "[Manual note] " and does not.
    // Without " run " the piece is empty and just the ids decide.
    if (options.Scheduled)
        where.Add(fmt::format("substr({0}, 1, instr({0}, ' run ')) IN ('[Scheduled ', '[Manual ', '[Webhook ', "
                              "'[Folder ') OR {1}",
                              firstMessage, isListed),
                  {json::Write(options.ScheduledIDs)});
    if (options.IDs) where.Add(isListed, {json::Write(*options.IDs)});
    auto words = text::Words(options.Query);
    if (words.size() > maxWords) words.resize(maxWords);
    if (!words.empty())
        where.Add(fmt::format("holds_words(?, c.title, {}, g.name)", firstMessage), {sql::SearchWords(words)});
}

// Gives the order of the section.
std::string addPosition(filter& where, const ChatListOptions& options, const chatCursor& from) {
    // Pins can lack a position, and a comparison with NULL would drop them, so this section goes
    // on by OFFSET and adds no condition.
    if (options.Section == "pinned") return "cm.pin_position NULLS LAST, cm.pinned_at DESC, c.id";
    const bool pinsFirst = options.Section == "group";
    // The number goes in before Add appends the two texts, because it belongs to the first of the
    // three "?".
    if (!options.Cursor.empty() && pinsFirst) {
        where.Values.emplace_back(from.Pinned);
        where.Add(fmt::format("({}, c.updated_at, c.id) < (?, ?, ?)", isPinned), {from.Updated, from.ID});
    } else if (!options.Cursor.empty()) {
        where.Add("(c.updated_at, c.id) < (?, ?)", {from.Updated, from.ID});
    }
    // The id breaks ties between chats of the same second; without it a page could repeat or skip
    // some of them.
    return fmt::format("{}c.updated_at DESC, c.id DESC", pinsFirst ? fmt::format("{} DESC, ", isPinned) : "");
}

// Braces evaluate from left to right, so these reads must follow the column order of the SELECT in
// ListChats.
ChatListItem itemOf(Row& row) {
    return {row.Text(), row.Text(), row.Text(), row.Time(), row.Time(), MetaOf(row)};
}

std::uint64_t fnv1a(std::string_view bytes) {
    std::uint64_t hash = 14695981039346656037u;
    // The cast matters where char is signed: a byte above 127 would otherwise spread its sign over
    // the upper bits and change the hash.
    for (const char byte : bytes) hash = (hash ^ static_cast<unsigned char>(byte)) * 1099511628211u;
    return hash;
}

// Its Stamp is only the time of the latest activity.
base::Result<ChatOverview> chatOverview(Connection& db, const std::vector<std::string>& recentsAlso) {
    ChatOverview overview;
    const auto takeTotal = [&](Row& row) {
        overview.Total = row.Integer();
        overview.Stamp = row.Text();
    };
    TRY(db.Each("SELECT (SELECT COUNT(*) FROM chats), (SELECT MAX(updated_at) FROM chats)", {}, takeTotal),
        "count chats");
    overview.Pinned =
        TRY(db.Count("SELECT COUNT(*) FROM chat_meta JOIN chats ON id = chat_id WHERE pinned = 1"),
            "count pinned chats");
    const auto countOf = [](Row& row) { return ChatGroupCount{GroupOf(row), row.Integer(), row.Integer()}; };
    // A group without chats stays in the result with zeros. COUNT skips NULL, so the IIF leaves
    // pinned chats out of the second count.
    overview.Groups = TRY(db.All(R"(
        SELECT g.id, g.name, g.created_at, g.position, COUNT(c.id), COUNT(IIF(cm.pinned, NULL, c.id))
        FROM chat_groups g LEFT JOIN chat_meta cm ON cm.group_id = g.id LEFT JOIN chats c ON c.id = cm.chat_id
        GROUP BY g.id ORDER BY g.position, g.created_at, g.id)",
                                 {}, countOf),
                          "count group chats");
    const auto filedButRecent = fmt::format(
        "SELECT COUNT(*) FROM {} WHERE {} AND NOT cm.pinned AND g.id IS NOT NULL", chatsWithMeta, isListed);
    // Takes the unpinned chats, adds those that are listed although grouped, then subtracts the
    // unpinned ones of each group. With 6 chats, 2 pins, 1 such extra and 1 unpinned chat in a
    // group: 6 - 2 + 1 - 1 = 4.
    overview.Recents = overview.Total - overview.Pinned +
                       TRY(db.Count(filedButRecent, {json::Write(recentsAlso)}), "count recent runs");
    for (const auto& group : overview.Groups) overview.Recents -= group.Unpinned;
    return overview;
}

}  // namespace

base::Result<ChatListPage> Store::ListChats(const ChatListOptions& options) {
    TRY(ensureDB());
    // An empty list of ids matches nothing, unlike a missing one, which does not filter. It
    // returns before the section and cursor are checked.
    if (options.IDs && options.IDs->empty()) return ChatListPage();
    filter where;
    TRY(addSection(where, options));
    addFilters(where, options);
    const auto from = TRY(decodeChatCursor(options));
    const auto order = addPosition(where, options, from);

    // One more than a page tells whether another follows.
    const auto size = options.Limit < 1 ? usualPage : std::min(options.Limit, largestPage);
    where.Values.insert(where.Values.end(), {size + 1, options.Section == "pinned" ? from.Offset : 0});
    const auto query = fmt::format(
        "SELECT c.id, c.title, {}, c.created_at, COALESCE(c.updated_at, c.created_at), "
        "cm.pinned, cm.pinned_at, g.id FROM {} WHERE {} ORDER BY {} LIMIT ? OFFSET ?",
        firstMessage, chatsWithMeta, where.Clause, order);
    ChatListPage page;
    page.Chats = TRY(
        read<std::vector<ChatListItem>>([&](Connection& db) { return db.All(query, where.Values, itemOf); }),
        "list chats");
    if (std::ssize(page.Chats) > size) {
        // The extra chat must go before the cursor is made, or the next page would start behind it
        // and leave it out.
        page.Chats.pop_back();
        page.Next = nextCursor(options, from, page.Chats);
    }
    return page;
}

base::Result<ChatOverview> Store::ChatOverviewWith(const std::vector<std::string>& recentsAlso) {
    // Before the counts: a stamp that is newer than they are would keep the window from asking again.
    const auto changes = historyChanges.load();
    auto overview =
        TRY(read<store::ChatOverview>([&](Connection& db) { return chatOverview(db, recentsAlso); }));
    // Another choice of ids changes Recents without any write to the database, so it has to show
    // in the stamp.
    if (!recentsAlso.empty()) overview.Stamp += fmt::format(".{:x}", fnv1a(text::Join(recentsAlso, ",")));
    // Deleting an older chat leaves the latest time as it was, but not the total.
    overview.Stamp += fmt::format(".{}.{}", overview.Total, changes);
    return overview;
}

}  // namespace store
