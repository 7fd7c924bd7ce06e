/*
 * Runs the store's SQLite statements inside transactions. A read borrows an idle connection, or
 * opens one, and gives it back afterwards; writes queue for the single writer. On a connection, a
 * statement's text finds its prepared form, the values are bound to it, and each row goes to the
 * caller's function as a Row that reads its columns from left to right. An early return or an
 * exception rolls the transaction back. After Close both kinds of work fail with errClosed.
 */
#include "desktop/store/sql.h"

#include <fmt/format.h>
#include <sqlite3.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <span>

#include "base/text.h"
#include "net/file_url.h"

namespace store::sql {
namespace {

// How long SQLite waits for a lock of another connection or process before it reports that the
// database is busy.
constexpr int busyMilliseconds = 5000;
// Limits only the connections kept for later. More reads may run at once, and the surplus
// connections close when they end.
constexpr std::size_t idleReaders = 4;
constexpr base::ErrorKind errClosed{"database is closed"};

// "2025-03-01 14:05:09.25+01:00"
std::string storedTime(base::Time time) {
    // "2025-03-01T14:05:09Z" becomes "2025-03-01 14:05:09+00:00".
    auto text = text::ReplaceAll(time.Text(), "Z", "+00:00");
    std::ranges::replace(text, 'T', ' ');
    return text;
}

// That form, SQLite's own, and all that lack an end of it. Without a zone it is UTC.
base::Time readTime(std::string text) {
    // Supplies the missing end: 10 characters gain "T00:00:00", and 16, as in "2025-01-02T10:30",
    // gain ":00".
    constexpr std::string_view blank = "0000-00-00T00:00:00";
    constexpr std::size_t date = 10, minute = 16;
    if (text.ends_with('Z')) text.pop_back();
    if (text.size() == date || text.size() == minute) text += blank.substr(text.size());
    if (text.size() < blank.size()) return {};
    if (text[date] == ' ') text[date] = 'T';
    // The search starts behind the seconds, or the hyphens of the date would pass for the sign of
    // a zone.
    if (text.find_first_of("+-", blank.size()) == text.npos) text += 'Z';
    return base::Time::Parse(text).value_or(base::Time());
}

// ASCII is folded in place. A byte from 0x80 up means other letters, so that part is then replaced
// by the full folding of the original text. The closing newline keeps a word from matching across
// the end of one text and the start of the next.
void appendFolded(std::string& to, std::string_view text) {
    const auto from = to.size();
    to += text;
    unsigned char bits = 0;
    for (auto& c : std::span(to).subspan(from)) {
        bits |= static_cast<unsigned char>(c);
        c = static_cast<char>(c >= 'A' && c <= 'Z' ? c + ('a' - 'A') : c);
    }
    if (bits >= 0x80) to.replace(from, to.npos, text::Fold(text));
    to += '\n';
}

// It is noexcept because no exception may pass through SQLite's C code. With no words it is true,
// as an empty piece is found in every text.
void holdsWords(sqlite3_context* call, int count, sqlite3_value** arguments) noexcept {
    const auto argument = [&](int i) {
        // The text is asked for before its size, since this call may convert the value and so
        // change the number of bytes.
        const auto* text = reinterpret_cast<const char*>(sqlite3_value_text(arguments[i]));
        return std::string_view(text, static_cast<std::size_t>(sqlite3_value_bytes(arguments[i])));
    };
    std::string texts;
    for (int i = 1; i < count; i++) appendFolded(texts, argument(i));
    const auto isThere = [&](std::string_view word) { return texts.contains(word); };
    sqlite3_result_int(call, std::ranges::all_of(text::Split(argument(0), "\n"), isThere));
}

struct binder {
    // A null pointer would bind NULL.
    static const char* Data(std::string_view text) { return text.empty() ? "" : text.data(); }

    int operator()(std::monostate) const { return sqlite3_bind_null(Statement, Number); }
    int operator()(std::int64_t number) const { return sqlite3_bind_int64(Statement, Number, number); }
    int operator()(std::string_view text) const {
        // SQLITE_STATIC makes no copy, so the text must live until the statement has been stepped
        // through. Each holds its values that long.
        return sqlite3_bind_text64(Statement, Number, Data(text), text.size(), SQLITE_STATIC, SQLITE_UTF8);
    }
    int operator()(Blob blob) const {
        return sqlite3_bind_blob64(Statement, Number, Data(blob.Bytes), blob.Bytes.size(), SQLITE_STATIC);
    }
    int operator()(base::Time time) const {
        // The formatted text is a temporary that dies with this line, so SQLite has to copy it.
        return sqlite3_bind_text(Statement, Number, storedTime(time).c_str(), -1, SQLITE_TRANSIENT);
    }

    sqlite3_stmt* Statement;
    int Number;
};

base::Result<> inTransaction(Connection& connection, std::string_view begin, const Database::Work& work) {
    TRY(connection.Run(begin), "begin transaction");
    // Also when `work` throws. It fails where SQLite has rolled back by itself, as on a full disk.
    const auto rollBack = [](Connection* open) { (void)open->Run("ROLLBACK"); };
    // This pointer owns nothing: its deleter is the rollback, disarmed only after COMMIT succeeds.
    // A failed COMMIT can leave the transaction open, and the next BEGIN on this connection would
    // then fail.
    std::unique_ptr<Connection, decltype(rollBack)> open(&connection);
    TRY(work(connection));
    TRY(connection.Run("COMMIT"), "commit");
    (void)open.release();
    return {};
}

}  // namespace

std::string SearchWords(const std::vector<std::string_view>& words) {
    std::string folded;
    for (const auto word : words) appendFolded(folded, word);
    return folded;
}

std::string Row::Text() {
    const auto* bytes = static_cast<const char*>(sqlite3_column_blob(statement, column));
    // Only this second call moves to the next column, so both calls see the same one.
    const auto size = static_cast<std::size_t>(sqlite3_column_bytes(statement, column++));
    return bytes ? std::string(bytes, size) : std::string();
}

std::int64_t Row::Integer() { return sqlite3_column_int64(statement, column++); }

std::optional<base::Time> Row::OptionalTime() {
    // Asked before Text(), which moves on and may convert the value. The column is used up even
    // when it is NULL.
    const bool null = sqlite3_column_type(statement, column) == SQLITE_NULL;
    auto text = Text();
    return null ? std::nullopt : std::optional(readTime(std::move(text)));
}

base::Result<std::unique_ptr<Connection>> Connection::Open(const std::string& path) {
    // On a disk that takes no writes SQLite can't make its files beside the database, and would read nothing.
    const bool fixed = ::access(path.c_str(), W_OK) != 0 && errno == EROFS;
    const auto name = fixed ? net::FileUrl(path) + "?immutable=1" : path;
    const int access =
        fixed ? SQLITE_OPEN_READONLY | SQLITE_OPEN_URI : SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE;
    sqlite3* handle = nullptr;
    const int opened = sqlite3_open_v2(name.c_str(), &handle, access | SQLITE_OPEN_NOMUTEX, nullptr);
    // SQLite usually gives a handle even when opening fails. Owning it first lets failure() read
    // its message and the destructor close it.
    std::unique_ptr<Connection> connection(new Connection(handle));
    if (opened != SQLITE_OK) return connection->failure();
    sqlite3_busy_timeout(handle, busyMilliseconds);
    sqlite3_create_function(handle, "holds_words", -1, SQLITE_UTF8 | SQLITE_DETERMINISTIC, nullptr, holdsWords,
                            nullptr, nullptr);
    if (!fixed) TRY(connection->Script("PRAGMA journal_mode = WAL"), "ping database");
    // SQLite keeps this setting for each connection, so readers and writer alike need it.
    TRY(connection->Script("PRAGMA foreign_keys = ON"), "enable foreign keys");
    // The system keeps the file in memory too. With SQLite's usual 2 MB each, our connections would hold most
    // of what the application ever needs.
    TRY(connection->Script("PRAGMA cache_size = -400"), "limit the cache");
    return connection;
}

Connection::~Connection() {
    // Statements go first, because sqlite3_close refuses to close a connection that still has
    // some.
    for (const auto& [text, statement] : statements) sqlite3_finalize(statement);
    sqlite3_close(handle);
}

base::Result<> Connection::Script(const std::string& script) {
    if (sqlite3_exec(handle, script.c_str(), nullptr, nullptr, nullptr) != SQLITE_OK) return failure();
    return {};
}

// The count is that of the latest INSERT, UPDATE or DELETE, so after a statement such as BEGIN it
// is an older one.
base::Result<std::int64_t> Connection::Run(std::string_view statement, const Values& values) {
    TRY(Each(statement, values, [](Row&) {}));
    return sqlite3_changes(handle);
}

base::Result<> Connection::Each(std::string_view query, const Values& values,
                                const std::function<void(Row&)>& take) {
    auto* statement = TRY(prepared(query));
    // Resets on every way out, also when `take` throws; otherwise the cached statement would stay
    // active and couldn't be bound again. `take` must not run the same query text on this
    // connection, since both would step one statement.
    const std::unique_ptr<sqlite3_stmt, int (*)(sqlite3_stmt*)> reset(statement, sqlite3_reset);
    for (int number = 0; const auto& value : values)
        if (std::visit(binder{statement, ++number}, value.Held) != SQLITE_OK) return failure();
    for (;;) {
        const int status = sqlite3_step(statement);
        if (status == SQLITE_DONE) return {};
        if (status != SQLITE_ROW) return failure();
        Row row(statement);
        take(row);
    }
}

base::Result<std::int64_t> Connection::Count(std::string_view query, const Values& values) {
    const auto rows = TRY(All(query, values, &Row::Integer));
    return rows.empty() ? 0 : rows[0];
}

std::int64_t Connection::InsertedRow() const { return sqlite3_last_insert_rowid(handle); }

// Nothing leaves this cache before the connection closes, so values belong in "?" and not in the
// text. Only the first statement of a text is compiled; several need Script.
base::Result<sqlite3_stmt*> Connection::prepared(std::string_view text) {
    if (const auto known = statements.find(text); known != statements.end()) return known->second;
    sqlite3_stmt* statement = nullptr;
    if (sqlite3_prepare_v3(handle, text.data(), static_cast<int>(text.size()), SQLITE_PREPARE_PERSISTENT,
                           &statement, nullptr) != SQLITE_OK)
        return failure();
    statements.emplace(text, statement);
    return statement;
}

bool Connection::IsReadOnly() const { return sqlite3_db_readonly(handle, "main") == 1; }

// Reads the connection's latest error, so it must run before any other call on that handle.
base::Error Connection::failure() const {
    const int code = sqlite3_errcode(handle);
    const std::string why = sqlite3_errmsg(handle);
    if (code != SQLITE_CORRUPT && code != SQLITE_NOTADB) return base::Error(why);
    return base::Error(
        fmt::format("{} is damaged ({}). Put a copy of it from a backup in its place, or move it away "
                    "to begin with an empty one",
                    sqlite3_db_filename(handle, "main"), why));
}

base::Result<> Database::Read(const Work& work) {
    auto reader = TRY(takeReader());
    // The reader is out of the pool and the mutex is free while `work` runs, so reads don't wait
    // for each other.
    auto result = inTransaction(*reader, "BEGIN", work);
    std::lock_guard lock(mutex);
    if (!closed && readers.size() < idleReaders) readers.push_back(std::move(reader));
    return result;
}

base::Result<> Database::Write(const Work& work) {
    std::lock_guard lock(writing);
    if (!writer) return errClosed;
    // IMMEDIATE takes the write lock at the start. A plain BEGIN could read first and then fail at
    // its first write because another process had written meanwhile.
    return inTransaction(*writer, "BEGIN IMMEDIATE", work);
}

void Database::EmptyLog() {
    std::lock_guard lock(writing);
    if (writer) (void)writer->Script("PRAGMA wal_checkpoint(TRUNCATE);");  // a later one does it then
}

void Database::Close() {
    // Comes before the locks below, since EmptyLog takes `writing` itself and a std::mutex can't
    // be locked twice by one thread.
    EmptyLog();
    std::scoped_lock lock(writing, mutex);
    closed = true;
    readers.clear();
    writer.reset();
}

base::Result<std::unique_ptr<Connection>> Database::takeReader() {
    std::unique_lock lock(mutex);
    if (closed) return errClosed;
    if (readers.empty()) {
        // Opening a file may take long, so others needn't wait for it. If Close comes in between,
        // this read still runs and its connection is dropped afterwards.
        lock.unlock();
        return Connection::Open(path);
    }
    auto reader = std::move(readers.back());
    readers.pop_back();
    return reader;
}

}  // namespace store::sql
