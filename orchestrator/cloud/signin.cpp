/*
 * Builds the sign-in address from the host name, escaped for a query, and the public key in
 * URL-safe Base64; a failure to get the key is passed on.
 */
#include "orchestrator/cloud/signin.h"

#include "base/random.h"
#include "config/services.h"
#include "identity/identity.h"
#include "net/url.h"
#include "platform/system.h"

namespace orchestrator {

base::Result<std::string> signinURL() {
    auto key = TRY(identity::GetPublicKey());
    return config::ConsoleHost() + "/connect?name=" + net::EscapeQuery(platform::HostName()) +
           "&key=" + base::ToBase64(key, base::Base64::Url);
}

}  // namespace orchestrator
