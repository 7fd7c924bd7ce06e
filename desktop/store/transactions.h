// What the files of the Store share.
#pragma once
#include "desktop/store/ids.h"
#include "desktop/store/sql.h"
#include "desktop/store/store.h"

namespace store {

using sql::Connection;
using sql::Row;

base::Error NotFound(const base::ErrorKind& kind, const std::string& id);  // "chat not found: ID"
ChatMeta MetaOf(Row& row);                                                 // pinned, pinned_at, group_id
ChatGroup GroupOf(Row& row);                                               // id, name, created_at, position

// A new database gets its device id, and what an older version kept in a file. Failures wait for the next
// start.
void SetUpInstallation(sql::Database& db);

template <typename T, typename Work>
base::Result<T> Transact(sql::Database& db, base::Result<> (sql::Database::*way)(const sql::Database::Work&),
                         const Work& work) {
    base::Result<T> result;
    TRY((db.*way)([&](Connection& connection) -> base::Result<> {
        result = work(connection);
        return result ? base::Result<>() : result.error();
    }));
    return result;
}

template <typename T>
base::Result<T> Store::read(const work<T>& work) {
    return Transact<T>(*TRY(ensureDB()), &sql::Database::Read, work);
}

template <typename T>
base::Result<T> Store::write(const work<T>& work) {
    return Transact<T>(*TRY(ensureDB()), &sql::Database::Write, work);
}

template <typename T>
base::Result<T> Store::changeHistory(const work<T>& work) {
    auto result = write<T>(work);
    historyChanges++;
    return result;
}

}  // namespace store
