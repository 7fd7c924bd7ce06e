/*
 * Keeps a chat's folder, plan and usage in columns of its row in chats. Plan and usage are stored
 * as JSON, and text that cannot be read counts as no plan or no usage instead of failing the call.
 * The methods run small helpers inside a read or write, and a chat that does not exist gives
 * ErrChatNotFound.
 */
#include <fmt/format.h>

#include "base/text.h"
#include "desktop/store/transactions.h"

namespace store {
namespace {

// In bytes of the JSON text, 262144, and not in plan items.
constexpr std::size_t maxPlan = 256 << 10;

// The column's name becomes part of the statement, since a "?" can stand only for a value. Callers
// pass it as a literal.
base::Result<> updateChatColumn(Connection& db, const std::string& id, const char* column,
                                std::string_view value) {
    const auto changed =
        TRY(db.Run(fmt::format("UPDATE chats SET {} = ? WHERE id = ?", column), {sql::NullIfEmpty(value), id}),
            fmt::format("save chat {}", column));
    // SQLite also counts a row whose value stays the same, so zero means that no chat has this id.
    if (changed == 0) return NotFound(ErrChatNotFound, id);
    return {};
}

base::Result<std::optional<ChatUsage>> getUsage(Connection& db, const std::string& id) {
    const auto text = TRY(db.One("SELECT usage FROM chats WHERE id = ?", {id}, &Row::Text, "read chat usage",
                                 NotFound(ErrChatNotFound, id)));
    return json::Read<std::optional<ChatUsage>>(text).value_or(std::nullopt);
}

}  // namespace

base::Result<bool> Store::EnsureChat(const std::string& id) {
    const auto made = TRY(write<std::int64_t>([&](Connection& db) -> base::Result<std::int64_t> {
        return TRY(db.Run("INSERT INTO chats (id, created_at) VALUES (?, ?) ON CONFLICT (id) DO NOTHING",
                          {id, base::Time::Now().Local()}),
                   "create chat");
    }));
    // An existing chat leaves the count of changed rows at zero, so the overview's stamp moves
    // only when a chat was really made.
    if (made > 0) historyChanges++;
    return made > 0;
}

base::Result<ChatTaskState> Store::ChatTaskState(const std::string& id) {
    const auto stateOf = [](Row& row) {
        using plan = std::vector<ChatPlanItem>;
        return store::ChatTaskState{row.Text(), json::Read<plan>(row.Text()).value_or(plan())};
    };
    return read<store::ChatTaskState>([&](Connection& db) {
        return db.One("SELECT workspace, plan FROM chats WHERE id = ?", {id}, stateOf, "read chat state",
                      NotFound(ErrChatNotFound, id));
    });
}

base::Result<> Store::SetChatWorkspace(const std::string& id, std::string_view folder) {
    return write<void>(
        [&](Connection& db) { return updateChatColumn(db, id, "workspace", text::Trim(folder)); });
}

base::Result<> Store::SetChatPlan(const std::string& id, const std::vector<ChatPlanItem>& plan) {
    // An empty plan clears the column instead of storing "[]".
    const auto text = plan.empty() ? "" : json::Write(plan);
    if (text.size() > maxPlan) return ErrPlanTooLarge;
    return write<void>([&](Connection& db) { return updateChatColumn(db, id, "plan", text); });
}

base::Result<std::optional<ChatUsage>> Store::ChatUsage(const std::string& id) {
    return read<std::optional<store::ChatUsage>>([&](Connection& db) { return getUsage(db, id); });
}

base::Result<ChatUsage> Store::UpdateChatUsage(const std::string& id,
                                               const std::function<void(store::ChatUsage&)>& change) {
    return write<store::ChatUsage>([&](Connection& db) -> base::Result<store::ChatUsage> {
        // Reading and saving share one write, so the change applies to the figures just read. A
        // chat without usage starts from zeros.
        auto usage = TRY(getUsage(db, id)).value_or(store::ChatUsage());
        change(usage);
        TRY(updateChatColumn(db, id, "usage", json::Write(usage)));
        return usage;
    });
}

}  // namespace store
