// SQLite, as the store uses it: statements are prepared once, values are bound, and all work is done in
// transactions. Begin with Database.
#pragma once
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/error.h"
#include "base/time.h"

struct sqlite3;
struct sqlite3_stmt;

namespace store::sql {

struct Blob {
    std::string_view Bytes;
};

// What a "?" stands for. It only borrows a text.
struct Value {
    Value(std::nullopt_t) {}  // NOLINT, as all that follow
    Value(std::integral auto number) : Held(std::int64_t(number)) {}
    Value(std::string_view text) : Held(text) {}
    Value(const std::string& text) : Held(std::string_view(text)) {}
    Value(Blob blob) : Held(blob) {}
    Value(base::Time time) : Held(time) {}
    template <typename T>
    Value(const std::optional<T>& value) : Value(value ? Value(*value) : Value(std::nullopt)) {}

    std::variant<std::monostate, std::int64_t, std::string_view, Blob, base::Time> Held;
};
using Values = std::vector<Value>;
inline Value NullIfEmpty(std::string_view text) { return text.empty() ? Value(std::nullopt) : Value(text); }

// Each call takes the next column. NULL reads as empty, 0 or none.
class Row {
public:
    explicit Row(sqlite3_stmt* statement) : statement(statement) {}

    std::string Text();  // also of a blob
    std::int64_t Integer();
    bool Flag() { return Integer() != 0; }
    std::optional<base::Time> OptionalTime();  // the zero time for what is no time
    base::Time Time() { return OptionalTime().value_or(base::Time()); }

private:
    sqlite3_stmt* const statement;
    int column = 0;
};

// For one thread at a time.
class Connection {
public:
    static base::Result<std::unique_ptr<Connection>> Open(const std::string& path);
    ~Connection();

    base::Result<> Script(const std::string& statements);
    base::Result<std::int64_t> Run(std::string_view statement, const Values& values = {});  // rows changed
    base::Result<> Each(std::string_view query, const Values& values, const std::function<void(Row&)>& take);
    std::int64_t InsertedRow() const;
    bool IsReadOnly() const;  // the file, or the disk that it lies on

    template <typename Read>
    auto All(std::string_view query, const Values& values, Read read)
        -> base::Result<std::vector<std::invoke_result_t<Read, Row&>>> {
        std::vector<std::invoke_result_t<Read, Row&>> rows;
        TRY(Each(query, values, [&](Row& row) { rows.push_back(std::invoke(read, row)); }));
        return rows;
    }
    // `missing` is the error when there is no row.
    template <typename Read>
    auto One(std::string_view query, const Values& values, Read read, std::string_view step,
             const base::Error& missing) -> base::Result<std::invoke_result_t<Read, Row&>> {
        auto rows = TRY(All(query, values, read), step);
        if (rows.empty()) return missing;
        return std::invoke_result_t<Read, Row&>(std::move(rows[0]));
    }
    base::Result<std::int64_t> Count(std::string_view query, const Values& values = {});

private:
    explicit Connection(sqlite3* handle) : handle(handle) {}
    base::Result<sqlite3_stmt*> prepared(std::string_view text);
    base::Error failure() const;

    sqlite3* const handle;
    std::map<std::string, sqlite3_stmt*, std::less<>> statements;
};

// Safe to use from several threads. Readers go on beside the one writer. `work` must not call back into it.
class Database {
public:
    using Work = std::function<base::Result<>(Connection&)>;

    Database(std::string path, std::unique_ptr<Connection> writer)
        : path(std::move(path)), writer(std::move(writer)) {}

    base::Result<> Read(const Work& work);   // sees one state of the file
    base::Result<> Write(const Work& work);  // all or nothing
    void EmptyLog();                         // so that what was deleted is in no file any more
    void Close();

private:
    base::Result<std::unique_ptr<Connection>> takeReader();

    const std::string path;

    // Our own writers wait here, in their order; SQLite would have them sleep and try again.
    std::mutex writing;
    std::unique_ptr<Connection> writer;  // null: closed

    // Guarded by mutex.
    std::mutex mutex;
    std::vector<std::unique_ptr<Connection>> readers;
    bool closed = false;
};

// Queries may call holds_words(WORDS, TEXT…): whether each of the words is in one of the texts, in any letter
// case of any script. This makes the first argument.
std::string SearchWords(const std::vector<std::string_view>& words);

}  // namespace store::sql
