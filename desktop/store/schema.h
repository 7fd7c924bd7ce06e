// Opens the database file, whichever version wrote it. Its tables stand in texts/schema.sql.
#pragma once
#include "desktop/store/sql.h"

namespace store {

base::Result<std::unique_ptr<sql::Database>> NewDatabase(const std::string& path);

}  // namespace store
