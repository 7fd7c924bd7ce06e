// Ed25519 key pairs in the files of OpenSSH.
#pragma once
#include <string>
#include <string_view>
#include <utility>

#include "base/error.h"

namespace identity {

class Key {
public:
    static base::Result<Key> Generate();
    // An unencrypted OpenSSH private key, as ssh-keygen writes it.
    static base::Result<Key> Parse(std::string_view pem);

    std::string PrivatePem() const;
    std::string AuthorizedKey() const;  // "ssh-ed25519 AAAA…", without comment and newline
    std::string PublicBlob() const;     // the second word of that, decoded
    base::Result<std::string> Sign(std::string_view bytes) const;  // 64 bytes

private:
    Key(std::string secret, std::string point) : secret(std::move(secret)), point(std::move(point)) {}
    static base::Result<Key> fromSecret(std::string secret);

    std::string secret;  // 32 bytes
    std::string point;   // 32 bytes: the public key
};

}  // namespace identity
