#include "desktop/store/store.h"

#include <fmt/format.h>
#include <sys/stat.h>

#include "base/files/files.h"
#include "base/random.h"
#include "config/support_folder.h"
#include "desktop/store/schema.h"
#include "desktop/store/transactions.h"

namespace store {

Store::Store(std::string path)
    : dbPath(path.empty() ? files::Join(config::SupportFolder(), "db.sqlite") : std::move(path)) {}

Store::~Store() { Close(); }

void Store::Close() {
    std::lock_guard lock(dbMu);
    if (db) db->Close();
}

std::string Store::Dir() const { return std::string(files::Folder(dbPath)); }

std::string Store::DataFile(std::string_view name) const { return files::Join(Dir(), name); }

std::string Store::ImgDir() const { return DataFile("cache/images"); }

base::Result<sql::Database*> Store::ensureDB() {
    std::lock_guard lock(dbMu);
    if (db) return db.get();
    TRY(files::MakeFolders(Dir(), 0700), "create db directory");
    // Earlier versions made it open to all.
    if (Dir() == config::SupportFolder())
        (void)::chmod(Dir().c_str(), 0700);  // as good as it was, if that fails
    // Chats hold whatever the agent has read. SQLite would make the file readable for everybody, and gives its
    // mode to the log beside it.
    if (!files::Exists(dbPath)) TRY(files::Append(dbPath, "", 0600), "open database");
    db = TRY(NewDatabase(dbPath), "open database");
    SetUpInstallation(*db);
    return db.get();
}

base::Error NotFound(const base::ErrorKind& kind, const std::string& id) {
    return base::Error(kind, fmt::format("{}: {}", kind.Text, id)).WithKind(ErrNotFound);
}

std::string NewOrderedUuid() {
    const auto time = fmt::format("{:012x}", base::Time::Now().UnixMillis());
    return fmt::format("{}-{}-7{}", time.substr(0, 8), time.substr(8), base::NewUuid().substr(15));
}

}  // namespace store
