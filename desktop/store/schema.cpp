/*
 * Opens the database and brings its tables to the current version. NewDatabase runs init in one
 * write: the schema script first, then the migrations one version at a time, then the columns and
 * the script that have no version, and last the removal of rows whose owner is gone. Columns are
 * added only where they are missing, because the schema script or an earlier opening may have made
 * them already. A file that can only be read skips all of this.
 */
#include "desktop/store/schema.h"

#include <fmt/format.h>

#include "desktop/store/texts.h"

namespace store {
namespace {

// Raising this needs entries in migrations with the same number, unless the schema script alone
// brings what is new. The number is also filled into that script.
constexpr std::int64_t currentVersion = 25;

// SQLite refuses to add a NOT NULL column without a default, as the rows already there would have
// no value for it.
constexpr auto textColumn = "TEXT NOT NULL DEFAULT ''", flagColumn = "BOOLEAN NOT NULL DEFAULT 0",
               numberColumn = "INTEGER NOT NULL DEFAULT 0";

// One change on the way to a version: a column that is added when it is missing, or a statement. Versions that
// only brought tables and indexes have none, since the schema has made those already.
struct change {
    // The version that the file has once all changes with this number are made.
    std::int64_t To;
    std::string_view Table, Column, Type;
    // An empty Statement marks the change as a column. Step only serves the error text.
    std::string_view Step, Statement;
};
constexpr change add(std::int64_t to, std::string_view table, std::string_view column, std::string_view type) {
    return {.To = to, .Table = table, .Column = column, .Type = type};
}
constexpr change run(std::int64_t to, std::string_view step, std::string_view statement) {
    return {.To = to, .Step = step, .Statement = statement};
}

// Changes of one version run in the order they stand here, so a statement must follow the columns
// it uses, as in 17 and 22. "order pins" gives each pin the number of pins that go before it: of
// pins made at 9, 10 and 11 o'clock, the latest gets 0 and the earliest 2. Equal times go by chat
// id, and positions already set are kept.
constexpr change migrations[] = {
    add(2, "settings", "context_length", "INTEGER NOT NULL DEFAULT 4096"),
    add(2, "settings", "survey", "BOOLEAN NOT NULL DEFAULT TRUE"),
    add(4, "messages", "tool_result", "TEXT"),
    add(5, "settings", "airplane_mode", flagColumn),
    add(6, "settings", "turbo_enabled", flagColumn),
    add(6, "settings", "websearch_enabled", flagColumn),
    add(6, "settings", "selected_model", textColumn),
    add(6, "settings", "sidebar_open", flagColumn),
    add(8, "settings", "think_enabled", flagColumn),
    add(8, "settings", "think_level", textColumn),
    add(9, "chats", "browser_state", "TEXT"),
    add(11, "settings", "remote", textColumn),  // so that there is one to drop
    run(11, "drop remote column", "ALTER TABLE settings DROP COLUMN remote"),
    add(12, "settings", "remote", textColumn),
    add(13, "settings", "cloud_setting_migrated", flagColumn),
    run(14, "update context_length default",
        "UPDATE settings SET context_length = 0 WHERE context_length = 4096"),
    add(15, "settings", "auto_update_enabled", "BOOLEAN NOT NULL DEFAULT 1"),
    add(16, "settings", "last_home_view", "TEXT NOT NULL DEFAULT 'chat'"),
    add(17, "settings", "onboarding_version", numberColumn),
    run(17, "complete onboarding for existing users",
        "UPDATE settings SET onboarding_version = 1, last_home_view = 'chat'"),
    add(18, "settings", "claude_desktop_used", flagColumn),
    add(19, "settings", "kv_cache_type", textColumn),
    add(19, "settings", "keep_alive", textColumn),
    add(19, "settings", "max_loaded_models", numberColumn),
    add(19, "settings", "flash_attention", flagColumn),
    add(20, "settings", "cloud_workspace_id", textColumn),
    add(20, "settings", "cloud_workspace_name", textColumn),
    add(22, "chats", "updated_at", "TIMESTAMP NULL"),
    add(22, "chat_meta", "pin_position", "INTEGER NULL"),
    run(22, "order pins", R"(
        UPDATE chat_meta SET pin_position = (
            SELECT COUNT(*) FROM chat_meta other WHERE other.pinned AND (other.pinned_at > chat_meta.pinned_at
                OR (other.pinned_at = chat_meta.pinned_at AND other.chat_id < chat_meta.chat_id)))
        WHERE pinned AND pin_position IS NULL)"),
    add(23, "chats", "workspace", "TEXT NULL"),
    add(23, "chats", "plan", "TEXT NULL"),
    add(24, "chats", "usage", "TEXT NULL"),
    add(25, "settings", "update_channel", textColumn),
};

// These have no version of their own: who doesn't know them can use the file all the same.
constexpr change laterColumns[] = {
    add(currentVersion, "messages", "tool_name", "TEXT"),
    add(currentVersion, "messages", "tool_call_id", "TEXT"),
    add(currentVersion, "messages", "sent", "TEXT"),
    add(currentVersion, "tool_calls", "call_id", "TEXT"),
};

// The first text names the step in errors. A chat_meta row whose group is gone only loses the
// group, since it may still hold a pin.
constexpr std::pair<std::string_view, std::string_view> orphans[] = {
    {"tool_calls", "DELETE FROM tool_calls WHERE message_id NOT IN (SELECT id FROM messages)"},
    {"attachments", "DELETE FROM attachments WHERE message_id NOT IN (SELECT id FROM messages)"},
    {"messages",
     "DELETE FROM messages WHERE chat_id IN (SELECT chat_id FROM messages EXCEPT SELECT id FROM chats)"},
    {"chat_meta", "DELETE FROM chat_meta WHERE chat_id NOT IN (SELECT id FROM chats)"},
    {"chat_meta groups",
     "UPDATE chat_meta SET group_id = NULL WHERE group_id NOT IN (SELECT id FROM chat_groups)"},
};

base::Result<> apply(sql::Connection& db, const change& change) {
    // Statements run without a check, so it is the stored version that keeps them from running
    // twice.
    if (!change.Statement.empty()) {
        TRY(db.Script(std::string(change.Statement)), change.Step);
        return {};
    }
    // ADD COLUMN has no IF NOT EXISTS in SQLite and fails on a column that is there, hence the
    // look at the table first.
    const auto exists =
        TRY(db.Count("SELECT COUNT(*) FROM pragma_table_info(?) WHERE name = ?", {change.Table, change.Column}),
            fmt::format("read {} columns", change.Table));
    if (exists > 0) return {};
    TRY(db.Script(fmt::format("ALTER TABLE {} ADD COLUMN {} {}", change.Table, change.Column, change.Type)),
        fmt::format("add {} column", change.Column));
    return {};
}

base::Result<> migrateTo(sql::Connection& db, std::int64_t version) {
    for (const auto& change : migrations)
        if (change.To == version) TRY(apply(db, change));
    // The number moves only after the changes have succeeded. It also moves for versions that have
    // no entry in migrations.
    TRY(db.Run("UPDATE settings SET schema_version = ?", {version}), "update schema version");
    return {};
}

base::Result<> migrate(sql::Connection& db) {
    auto version = TRY(db.Count("SELECT schema_version FROM settings"), "get schema version");
    // A file at 22 takes the steps to 23, 24 and 25. One with a higher number than ours skips the
    // loop and keeps its number.
    for (; version >= 1 && version < currentVersion; version++)
        TRY(migrateTo(db, version + 1), fmt::format("migrate v{} to v{}", version, version + 1));
    // Nothing records that these columns and the script below were applied, so they run at every
    // opening for writing and must bear repetition.
    for (const auto& column : laterColumns) TRY(apply(db, column));
    TRY(db.Script(std::string(texts::activity)), "chat activity");
    return {};
}

base::Result<> init(sql::Connection& db) {
    // The script is a format string: a literal brace in its SQL has to be doubled. It must run
    // before migrate, which reads the version from the settings table.
    TRY(db.Script(fmt::format(texts::schema, currentVersion)));
    TRY(migrate(db), "migrate schema");
    for (const auto& [what, statement] : orphans)
        TRY(db.Script(std::string(statement)), fmt::format("cleanup orphaned data: cleanup orphaned {}", what));
    return {};
}

}  // namespace

base::Result<std::unique_ptr<sql::Database>> NewDatabase(const std::string& path) {
    auto connection = TRY(sql::Connection::Open(path));
    // Asked now, because the next line gives the connection away.
    const bool fixed = connection->IsReadOnly();
    auto database = std::make_unique<sql::Database>(path, std::move(connection));
    // No migration has run here, so the tables are as the last writer left them and newer columns
    // may be missing.
    if (fixed) return database;  // the chats can be read all the same
    // In one transaction, or two copies of the application that start together would migrate it both.
    TRY(database->Write(init), "initialize database");
    return database;
}

}  // namespace store
