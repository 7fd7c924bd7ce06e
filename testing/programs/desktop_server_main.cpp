// The desktop application's server without its window, for the page's journeys and for checks from outside. It
// uses $HOME and the engine at KOVOWENLO_HOST.
#include <fmt/format.h>

#include <csignal>
#include <cstdio>

#include "assistant/screen/system/system.h"
#include "base/files/files.h"
#include "base/process/signals.h"
#include "base/text.h"
#include "config/version.h"
#include "desktop/built_page/built_page.h"
#include "desktop/store/store.h"
#include "desktop/ui/server.h"
#include "internal/freshconn/freshconn.h"
#include "logging/logging.h"

namespace {

constexpr base::ErrorKind errUsage{
    "Usage: desktop_server [--port N] [--page TAR] [--browser-flag F]… (--token T | --dev)"};

struct arguments {
    std::uint16_t Port = 0;  // any free one
    std::string Page;  // in place of the one that is built in: to try a change without building this program
    ui::ServerOptions Server;
};

// Each flag that takes a value moves on to it with ++i inside the condition. A flag that stands
// last without its value fails that test, matches none of the later branches and ends in the usage
// error.
base::Result<arguments> parse(std::span<char*> words) {
    arguments given;
    for (std::size_t i = 0; i < words.size(); i++) {
        const std::string_view flag = words[i];
        if (flag == "--dev") {
            given.Server.Dev = true;
        } else if (flag == "--token" && ++i < words.size()) {
            given.Server.Token = words[i];
        } else if (flag == "--page" && ++i < words.size()) {
            given.Page = TRY(files::Read(words[i]));
        } else if (flag == "--browser-flag" && ++i < words.size()) {
            given.Server.BrowserFlags.emplace_back(words[i]);
        } else if (flag == "--port" && ++i < words.size()) {
            const auto port = text::Parse<std::uint16_t>(words[i]);
            if (!port) return errUsage;
            given.Port = *port;
        } else {
            return errUsage;
        }
    }
    // An empty token counts as none, so `--token ""` without --dev is refused too.
    if (given.Server.Token.empty() && !given.Server.Dev) return errUsage;
    return given;
}

base::Result<> serve(std::span<char*> words) {
    auto given = TRY(parse(words));
    // A --page file that is empty gives the built-in page as well.
    given.Server.Page = given.Page.empty() ? desktop::BuiltPage() : given.Page;
    given.Server.Screen = screen::SystemPorts();
    base::Context life;
    // Declared after life, so it is destroyed first and its callback cannot outlive the context
    // that it cancels.
    const base::SignalWatch signals({SIGTERM, SIGINT}, [&](int) { life.Cancel(); });

    auto listener = TRY(net::Listener::Open(fmt::format("127.0.0.1:{}", given.Port)));
    // Read now, because the listener is moved away below. With port 0 this is where the chosen
    // port becomes known.
    const auto address = listener.Address();
    // Declared before the server that refers to it, so it is destroyed after it.
    store::Store store;
    ui::Server server(store, std::move(given.Server));
    TRY(server.Serve(std::move(listener)));
    fmt::print("Listening on {}\n", address);
    // Into a pipe, stdout is buffered in full: without the flush, a program that waits for this
    // line would not see it while the server runs.
    std::fflush(stdout);

    (void)life.Sleep(base::Context::Clock::duration::max());  // only a signal ends it
    server.StopRuns(std::chrono::seconds(5));
    server.StopBrowser();
    return {};
}

}  // namespace

int main(int argc, char** argv) {
    config::SetVersion(std::string(config::BuildVersion()));
    freshconn::InstallDNSFallback();
    logging::Install();
    // Leaves out argv[0], the program's own name.
    const auto served = serve({argv + 1, argv + argc});
    if (!served) fmt::print(stderr, "{}\n", served.error().Text());
    return served ? 0 : 1;
}
