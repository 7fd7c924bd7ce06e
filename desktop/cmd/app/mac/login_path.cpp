/*
 * Replaces the process's PATH with the one that the user's login shell reports, and leaves it
 * alone when the shell reports none.
 */
#include <pwd.h>
#include <unistd.h>

#include <cstdlib>

#include "desktop/cmd/app/placement.h"

namespace app {

// The Dock gives /usr/bin:/bin:/usr/sbin:/sbin.
void TakeLoginPath() {
    // The entry may be null or its shell empty; both fall back to /bin/zsh.
    const passwd* person = ::getpwuid(::getuid());
    base::Context ctx;
    const auto path = LoginPath(ctx, person && *person->pw_shell ? person->pw_shell : "/bin/zsh");
    if (!path.empty()) ::setenv("PATH", path.c_str(), 1);
}

}  // namespace app
