#include "desktop/auth/connect.h"

#include <fmt/format.h>

#include "base/random.h"
#include "identity/identity.h"
#include "net/url.h"
#include "platform/system.h"

namespace auth {

base::Result<std::string> BuildConnectURL(const std::string& console) {
    const auto key = TRY(identity::GetPublicKey(), "failed to get public key");
    return fmt::format("{}/connect?name={}&key={}&launch=true", console, net::EscapeQuery(platform::HostName()),
                       base::ToBase64(key, base::Base64::Url));
}

}  // namespace auth
