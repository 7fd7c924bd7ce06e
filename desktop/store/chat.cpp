/*
 * Keeps chats, with their messages, tool calls and attachments, in SQL tables and builds them
 * again from rows. A chat is read messages first, in the order of their ids; tool calls and
 * attachments are then hung on the message they belong to. Replacing a chat and appending to one
 * share insertMessage. The public methods run their statements in callbacks handed to read, write
 * or changeHistory. Row readers take columns one after another, so they must keep to the order of
 * the SELECT.
 */
#include <fmt/format.h>

#include <algorithm>

#include "base/files/files.h"
#include "base/log.h"
#include "desktop/store/transactions.h"

namespace store {
namespace {

// Empty text, broken JSON, or a value with something after it all become an empty Raw, so what is
// passed on is either nothing or one whole value.
json::Raw storedJson(std::string text) {
    json::Reader reader(text);
    if (text.empty() || !reader.Skip() || !reader.AtEnd()) return {};
    return {std::move(text)};
}

Chat chatOf(Row& row) {
    auto id = row.Text();
    return {.ID = std::move(id), .Title = row.Text(), .CreatedAt = row.Time()};
}

base::Result<std::vector<Message>> getMessages(Connection& db, const std::string& chatID,
                                               Attachments attachments) {
    const auto messageOf = [](Row& row) {
        // The id is the first column but a late member of Message. Designated initializers run in
        // the order of the members, so the id has to be taken off the row before them.
        const auto id = row.Integer();
        return Message{.Role = row.Text(),
                       .Content = row.Text(),
                       .Thinking = row.Text(),
                       .Stream = row.Flag(),
                       .Model = row.Text(),
                       .ToolName = row.Text(),
                       .ToolResult = storedJson(row.Text()),
                       .CreatedAt = row.Time(),
                       .UpdatedAt = row.Time(),
                       .ThinkingTimeStart = row.OptionalTime(),
                       .ThinkingTimeEnd = row.OptionalTime(),
                       .ID = id,
                       .ToolCallID = row.Text(),
                       .Sent = row.Text()};
    };
    auto messages = TRY(db.All(R"(
        SELECT id, role, content, thinking, stream, model_name, tool_name, tool_result, created_at, updated_at,
               thinking_time_start, thinking_time_end, tool_call_id, sent
        FROM messages WHERE chat_id = ? ORDER BY id)",
                               {chatID}, messageOf),
                        "query messages");
    // Takes the message id off the row, leaving the other columns to the caller. The binary search
    // relies on the ORDER BY id above, and its result is used without a check for the end: the
    // queries below must find only messages that the first one returned.
    const auto ownerOf = [&](Row& row) -> Message& {
        return *std::ranges::lower_bound(messages, row.Integer(), {}, &Message::ID);
    };

    const auto addCall = [&](Row& row) {
        auto& calls = ownerOf(row).ToolCalls;
        // Braced initializers run from left to right, so the columns land in Type, Name,
        // Arguments, Result and ID just as the SELECT lists them.
        calls.push_back({row.Text(), {row.Text(), row.Text(), storedJson(row.Text())}, row.Text()});
    };
    TRY(db.Each(R"(
        SELECT m.id, t.type, t.function_name, t.function_arguments, t.function_result, t.call_id
        FROM messages m JOIN tool_calls t ON t.message_id = m.id WHERE m.chat_id = ? ORDER BY m.id, t.id)",
                {chatID}, addCall),
        "get tool calls: query tool calls");

    const auto addFile = [&](Row& row) {
        auto& files = ownerOf(row).Attachments;
        files.push_back({row.Text(), {row.Text()}});
    };
    // Without WithData the file names still come, each with empty data, and the stored bytes are
    // not handed over.
    TRY(db.Each(R"(
        SELECT m.id, a.filename, CASE WHEN ? THEN a.data ELSE '' END
        FROM messages m JOIN attachments a ON a.message_id = m.id WHERE m.chat_id = ? ORDER BY m.id, a.id)",
                {attachments == Attachments::WithData, chatID}, addFile),
        "get attachments: query attachments");
    return messages;
}

// Gives its number.
base::Result<std::int64_t> insertMessage(Connection& db, const std::string& chatID, const Message& message) {
    // The ID in `message` is not written, as the database gives a new one. A tool name is kept
    // only for the role "user": with the role "tool" and the name "search", NULL is stored.
    TRY(db.Run(R"(
        INSERT INTO messages (chat_id, role, content, thinking, stream, model_name, tool_name, tool_result,
                              created_at, updated_at, thinking_time_start, thinking_time_end, tool_call_id, sent)
        VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?))",
               {chatID, message.Role, message.Content, message.Thinking, message.Stream,
                sql::NullIfEmpty(message.Model),
                message.Role == "user" ? sql::NullIfEmpty(message.ToolName) : std::nullopt,
                sql::NullIfEmpty(message.ToolResult.Text), message.CreatedAt, message.UpdatedAt,
                message.ThinkingTimeStart, message.ThinkingTimeEnd, sql::NullIfEmpty(message.ToolCallID),
                sql::NullIfEmpty(message.Sent)}),
        "insert message");
    // Read before the inserts below, which add rows of their own.
    const auto id = db.InsertedRow();
    for (const auto& file : message.Attachments)
        TRY(db.Run("INSERT INTO attachments (message_id, filename, data) VALUES (?, ?, ?)",
                   {id, file.Filename, sql::Blob{file.Data.Bytes}}),
            "insert message: insert attachment");
    for (const auto& [type, function, callID] : message.ToolCalls)
        TRY(db.Run("INSERT INTO tool_calls (message_id, type, function_name, function_arguments, "
                   "function_result, call_id) VALUES (?, ?, ?, ?, ?, ?)",
                   {id, type, function.Name, function.Arguments, sql::NullIfEmpty(function.Result.Text),
                    sql::NullIfEmpty(callID)}),
            "insert tool call");
    return id;
}

// The condition becomes part of the SQL text, so values belong in bound parameters, as in "WHERE
// c.id = ?". datetime() brings times to UTC in one format, so that MAX and the sorting can compare
// them: 10:00+02:00 counts as 08:00. A chat without messages is placed by its creation time.
std::string summaries(std::string_view condition) {
    return fmt::format(R"(
        SELECT c.id, c.title, c.created_at,
               (SELECT content FROM messages WHERE chat_id = c.id AND role = 'user' ORDER BY id LIMIT 1),
               COALESCE((SELECT MAX(datetime(updated_at)) FROM messages WHERE chat_id = c.id),
                        datetime(c.created_at)) AS activity
        FROM chats c {} ORDER BY activity DESC)",
                       condition);
}

// Gives the chat at most one message, the first of the role "user". Its UpdatedAt is not that
// message's own time but the last activity of the whole chat. If there is no such message, or it
// is empty, Messages stays empty and the activity is not read.
Chat summaryOf(Row& row) {
    auto chat = chatOf(row);
    if (auto first = row.Text(); !first.empty())
        chat.Messages.push_back({.Role = "user", .Content = std::move(first), .UpdatedAt = row.Time()});
    return chat;
}

}  // namespace

Message NewMessage(std::string role, std::string content, Message options) {
    options.Role = std::move(role);
    options.Content = std::move(content);
    // One reading of the clock serves both fields, so a new message has equal times.
    options.CreatedAt = options.UpdatedAt = base::Time::Now().Local();
    return options;
}

base::Result<Chat> Store::ChatWithOptions(const std::string& id, Attachments attachments) {
    return read<store::Chat>([&](Connection& db) -> base::Result<store::Chat> {
        // A chat that is not there ends the call here; one without messages is found and comes
        // back with an empty list.
        auto chat = TRY(db.One("SELECT id, title, created_at FROM chats WHERE id = ?", {id}, chatOf,
                               "query chat", NotFound(ErrChatNotFound, id).WithText("not found: chat " + id)));
        chat.Messages = TRY(getMessages(db, id, attachments), "get messages");
        return chat;
    });
}

base::Result<std::vector<Chat>> Store::Chats() {
    return read<std::vector<store::Chat>>([](Connection& db) -> base::Result<std::vector<store::Chat>> {
        return TRY(db.All(summaries(""), {}, summaryOf), "query chats");
    });
}

base::Result<Chat> Store::ChatSummary(const std::string& id) {
    return read<store::Chat>([&](Connection& db) {
        return db.One(summaries("WHERE c.id = ?"), {id}, summaryOf, "query chats",
                      NotFound(ErrChatNotFound, id));
    });
}

base::Result<> Store::SetChat(const store::Chat& chat) {
    return changeHistory<void>([&](Connection& db) -> base::Result<> {
        // For a chat that exists only the title changes: the creation time stays as first stored,
        // whatever `chat` says.
        TRY(db.Run("INSERT INTO chats (id, title, created_at) VALUES (?, ?, ?) "
                   "ON CONFLICT (id) DO UPDATE SET title = excluded.title",
                   {chat.ID, chat.Title, chat.CreatedAt}),
            "save chat");
        // The messages are written anew in the order of the vector and get new numbers, so those
        // that a caller holds from before no longer fit.
        TRY(db.Run("DELETE FROM messages WHERE chat_id = ?", {chat.ID}), "delete messages");
        for (const auto& message : chat.Messages) TRY(insertMessage(db, chat.ID, message));
        return {};
    });
}

// The number it gives is the one that SetSent and CutChat take.
base::Result<std::int64_t> Store::AppendMessage(const std::string& chatID, const Message& message) {
    return write<std::int64_t>([&](Connection& db) { return insertMessage(db, chatID, message); });
}

base::Result<> Store::SetSent(std::int64_t message, const std::string& sent) {
    return write<void>([&](Connection& db) -> base::Result<> {
        // An empty text is stored as NULL. A number that no message has changes nothing and is not
        // an error.
        TRY(db.Run("UPDATE messages SET sent = ? WHERE id = ?", {sql::NullIfEmpty(sent), message}),
            "update message");
        return {};
    });
}

base::Result<> Store::SetArguments(const std::string& chatID, const std::string& callID,
                                   const std::string& arguments) {
    return write<void>([&](Connection& db) -> base::Result<> {
        // A call ID may occur more than once in a chat, and the latest row wins: if rows 4 and 9
        // share it, only 9 is changed. Without a match the subquery gives NULL, which equals no
        // id, so nothing changes and the call succeeds.
        TRY(db.Run(
                "UPDATE tool_calls SET function_arguments = ? WHERE id = (SELECT MAX(t.id) FROM tool_calls t "
                "JOIN messages m ON m.id = t.message_id WHERE m.chat_id = ? AND t.call_id = ?)",
                {arguments, chatID, callID}),
            "update tool call");
        return {};
    });
}

base::Result<> Store::CutChat(const std::string& chatID, std::int64_t first) {
    return changeHistory<void>([&](Connection& db) -> base::Result<> {
        // `first` goes too: of the messages 3, 5 and 8, cutting at 5 leaves only 3.
        TRY(db.Run("DELETE FROM messages WHERE chat_id = ? AND id >= ?", {chatID, first}), "delete messages");
        return {};
    });
}

base::Result<> Store::DeleteChat(const std::string& id) {
    // The count of deleted rows is dropped, so an unknown id is no error and its picture folder is
    // still looked for.
    TRY(changeHistory<std::int64_t>(
            [&](Connection& db) { return db.Run("DELETE FROM chats WHERE id = ?", {id}); }),
        "delete chat");
    TRY(ensureDB())->EmptyLog();
    // Only a plain name is a folder of its own: ".." would take the other chats' pictures along.
    if (id.empty() || id == "." || id == ".." || id.contains('/') || id.contains('\0')) return {};
    // The chat is already gone from the database by now, so a folder that cannot be removed is
    // logged and the call still succeeds.
    if (const auto removed = files::RemoveAll(files::Join(ImgDir(), id)); !removed)
        base::log::Warn("failed to delete chat images", {{"chat_id", id}, {"error", removed.error()}});
    return {};
}

base::Result<std::set<std::string>> Store::AttachmentNamesWithPrefix(std::string_view prefix) {
    std::set<std::string> names;
    TRY(read<void>([&](Connection& db) {
            // Compares with substr instead of LIKE, so '%' and '_' in the prefix stand for
            // themselves and case counts: "a_" finds "a_1.png" but not "ab1.png".
            return db.Each(
                "SELECT DISTINCT filename FROM attachments WHERE substr(filename, 1, length(?1)) = ?1",
                {prefix}, [&](Row& row) { names.insert(row.Text()); });
        }),
        "query attachment names");
    return names;
}

}  // namespace store
