#include "identity/identity.h"

#include "base/files/file_lock.h"
#include "base/log.h"
#include "base/random.h"
#include "config/home.h"
#include "identity/key.h"

namespace identity {
namespace {

base::Result<Key> readKey() {
    auto pem = config::PrivateKeyFile.Read();
    if (!pem) {
        base::log::Info("Failed to load private key: " + pem.error().Text());
        return pem.error();
    }
    return Key::Parse(*pem);
}

// Two programs that both write the pair must not leave one half each.
base::Result<base::FolderLock> lockKeys() {
    return base::FolderLock::TakeFor(TRY(PrivateKeyPath()), config::HomeFolderMode);
}

std::string publicLine(const Key& key) { return key.AuthorizedKey() + "\n"; }

base::Result<> writeNewKeyLocked() {
    const auto key = TRY(Key::Generate());
    TRY(config::PrivateKeyFile.Write(key.PrivatePem()));
    return config::PublicKeyFile.Write(publicLine(key));
}

}  // namespace

base::Result<std::string> PrivateKeyPath() { return config::PrivateKeyFile.Path(); }

base::Result<std::string> GetPublicKey() { return TRY(readKey()).AuthorizedKey(); }

base::Result<std::string> Sign(base::Context& ctx, std::string_view bytes) {
    TRY(ctx.Check());
    auto key = TRY(readKey());
    auto signature = TRY(key.Sign(bytes));
    return base::ToBase64(key.PublicBlob()) + ":" + base::ToBase64(signature);
}

base::Result<> ReplaceKey() {
    const auto held = TRY(lockKeys());
    return writeNewKeyLocked();
}

base::Result<> EnsureKey() {
    const auto held = TRY(lockKeys());
    const auto pem = config::PrivateKeyFile.Read();
    if (!pem && pem.error().Is(base::ErrNotExist)) return writeNewKeyLocked();
    const auto key = TRY(Key::Parse(TRY(pem)));
    // What follows the key on its line is a comment, which may stay.
    if (config::PublicKeyFile.Read().value_or("").starts_with(key.AuthorizedKey())) return {};
    return config::PublicKeyFile.Write(publicLine(key));
}

}  // namespace identity
