// Who this installation is toward the maker's account service: a key pair in ~/.kovowenlo. Begin with Sign.
#pragma once
#include <string>
#include <string_view>

#include "base/context.h"

namespace identity {

// The key files. Only the private one is ever read, anew at each call.
base::Result<std::string> PrivateKeyPath();  // id_ed25519; the public key's line stands in id_ed25519.pub
base::Result<std::string> GetPublicKey();    // "ssh-ed25519 AAAA…"

// What proves that a request comes from this device: "PUBLIC KEY:SIGNATURE", both in base64.
base::Result<std::string> Sign(base::Context& ctx, std::string_view bytes);

// Makes a new key pair: the first one, or in place of the old one.
base::Result<> ReplaceKey();
// Makes the first pair, or writes the public file anew where a kill has left it missing or old. A private key
// that exists is never touched, also when it is damaged: that is an error.
base::Result<> EnsureKey();

}  // namespace identity
