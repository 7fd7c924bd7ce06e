/*
 * Asks the engine who is signed in, or has it sign out, and turns its answer into words for the
 * terminal; a refused authorization is an expected answer here, not just a failure.
 */
#include "cli/account.h"

#include "base/process/console.h"
#include "cli/engine/engine.h"
#include "config/environment.h"
#include "config/services.h"
#include "internal/browser/browser.h"

namespace cli {

base::Result<> SigninHandler(base::Context& ctx) {
    const auto user = engineClient().Whoami(ctx);
    if (user) {
        // An account without a name also counts as signed in, but nothing is printed.
        if (!user->Name.empty()) base::Print(stdout, "You are already signed in as user '{}'\n\n", user->Name);
        return {};
    }
    if (const auto* refused = user.error().As<sdk::AuthorizationError>();
        refused && !refused->SigninURL.empty())
        (void)browser::Open(refused->SigninURL);  // the address is printed as well
    return user.error();
}

base::Result<> SignoutEndpoint(base::Context& ctx) {
    const auto done = engineClient().Signout(ctx);
    // Only a refused authorization means that nobody was signed in, and the command then still
    // succeeds. Other errors go to the caller.
    if (!done && !done.error().As<sdk::AuthorizationError>()) return done;
    if (::config::NoAccount()) {
        base::Print(stdout, "With your own cloud there is no account to sign out of.{}\n\n",
                    done ? " This device has a new key." : "");
        return {};
    }
    base::Print(stdout, "{} {}\n\n", done ? "You have signed out of" : "You are not signed in to",
                ::config::ServiceDomain);
    return {};
}

}  // namespace cli
