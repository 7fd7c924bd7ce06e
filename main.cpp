// The command line `kovowenlo`, which is also the engine.
#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdio>

#include "base/process/console.h"
#include "cli/commands.h"
#include "cli/line/run.h"
#include "config/version.h"
#include "internal/freshconn/freshconn.h"

namespace {

// What was closed when we started: else the next connection would get its number, and with it all that we
// print.
void occupyStandardStreams() {
    for (int stream = STDIN_FILENO; stream <= STDERR_FILENO; stream++)
        if (::fcntl(stream, F_GETFD) < 0) (void)::open("/dev/null", O_RDONLY);
}

}  // namespace

int main(int argc, char** argv) {
    occupyStandardStreams();
    config::SetVersion(std::string(config::BuildVersion()));
    freshconn::InstallDNSFallback();

    base::Context ctx;
    auto done = cli::execute(ctx, cli::NewCLI(), {argv + 1, argv + argc});
    // An answer that did not reach its file is no success.
    if (done && (std::fflush(stdout) != 0 || std::ferror(stdout)))
        done = base::Error::System("write standard output", errno);
    if (done) return 0;
    if (done.error().Is(cli::ErrInterrupted)) {
        // So a shell's loop, or what follows "&&", ends too.
        std::signal(SIGINT, SIG_DFL);
        std::raise(SIGINT);
    }
    if (done.error().Is(cli::ErrTold)) return 1;
    base::Print(stderr, "Error: {}\n", done.error().Text());
    return 1;
}
