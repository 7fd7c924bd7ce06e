#include "identity/identity.h"

#include "base/files.h"
#include "base/log.h"
#include "base/random.h"
#include "identity/key.h"

namespace identity {
namespace {

base::Result<Key> readKey() {
    auto pem = files::Read(TRY(PrivateKeyPath()));
    if (!pem) {
        base::log::Info("Failed to load private key: " + pem.error().Text());
        return pem.error();
    }
    return Key::Parse(*pem);
}

}  // namespace

base::Result<std::string> PrivateKeyPath() { return files::Join(TRY(files::Home()), ".kovowenlo/id_ed25519"); }

base::Result<std::string> GetPublicKey() { return TRY(readKey()).AuthorizedKey(); }

base::Result<std::string> Sign(base::Context& ctx, std::string_view bytes) {
    TRY(ctx.Check());
    auto key = TRY(readKey());
    auto signature = TRY(key.Sign(bytes));
    return base::ToBase64(key.PublicBlob()) + ":" + base::ToBase64(signature);
}

base::Result<> ReplaceKey() {
    auto path = TRY(PrivateKeyPath());
    auto key = TRY(Key::Generate());
    TRY(files::WriteAtomic(path, key.PrivatePem(), {.Mode = 0600}));
    return files::WriteAtomic(path + ".pub", key.AuthorizedKey() + "\n", {.Mode = 0644});
}

}  // namespace identity
