/*
 * Builds the console link that carries this machine's name and public key.
 */
#include "orchestrator/signin.h"

#include <unistd.h>

#include <climits>

#include "base/random.h"
#include "config/services.h"
#include "identity/identity.h"
#include "net/url.h"

namespace orchestrator {

base::Result<std::string> signinURL() {
    auto key = TRY(identity::GetPublicKey());
    char host[HOST_NAME_MAX + 1] = "";
    // On failure the name is left empty and the link is still made.
    if (::gethostname(host, sizeof host) != 0) *host = 0;
    return config::ConsoleHost() + "/connect?name=" + net::EscapeQuery(host) +
           "&key=" + base::ToBase64(key, base::Base64::Url);
}

}  // namespace orchestrator
