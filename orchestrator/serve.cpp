// The engine's start and its end.
#include <fcntl.h>
#include <fmt/format.h>
#include <poll.h>
#include <signal.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <memory>
#include <thread>
#ifdef __GLIBC__
#include <malloc.h>
#endif

#include "base/descriptor.h"
#include "base/log.h"
#include "config/environment.h"
#include "config/variables.h"
#include "config/version.h"
#include "internal/cloudgate/cloudgate.h"
#include "logging/logging.h"
#include "orchestrator/cloud.h"
#include "orchestrator/live_stats.h"
#include "orchestrator/model_list.h"
#include "orchestrator/request_log.h"
#include "orchestrator/server.h"
#include "orchestrator/telemetry_reporter.h"
#include "sdk/models.h"

namespace orchestrator {
namespace {

// An interrupt or terminate signal, waited for instead of ending the process. One at a time in a process.
class stopSignal {
public:
    static base::Result<std::unique_ptr<stopSignal>> Expect() {
        auto made = std::unique_ptr<stopSignal>(new stopSignal(TRY(base::NewPipe())));
        return made;
    }
    ~stopSignal() {
        sigaction(SIGINT, &interrupt, nullptr);
        sigaction(SIGTERM, &terminate, nullptr);
    }

    void Wait() const {
        pollfd told{.fd = pipe.Read.Number(), .events = POLLIN, .revents = 0};
        while (poll(&told, 1, -1) < 0 && errno == EINTR) {
        }
    }

private:
    explicit stopSignal(base::Pipe ends) : pipe(std::move(ends)) {
        tell = pipe.Write.Number();
        fcntl(tell, F_SETFL, O_NONBLOCK);  // full: somebody has told already
        struct sigaction action {};
        action.sa_handler = [](int) {
            auto before = errno;
            [[maybe_unused]] auto told = write(tell, "", 1);
            errno = before;
        };
        sigaction(SIGINT, &action, &interrupt);
        sigaction(SIGTERM, &action, &terminate);
    }

    static inline std::atomic<int> tell = -1;
    const base::Pipe pipe;
    struct sigaction interrupt {};
    struct sigaction terminate {};
};

// Whoever reads slowly may take its time, but not forever: each holds a thread and a connection to the cloud.
constexpr net::ServerOptions serverOptions{.IdleTimeout = std::chrono::seconds(0),
                                           .WriteTimeout = std::chrono::minutes(10)};

// The engine runs for years, and one conversation full of pictures can take a hundred megabytes for a moment.
// By itself the C library keeps such memory, and for each thread anew.
void giveMemoryBack() {
#ifdef __GLIBC__
    mallopt(M_ARENA_MAX, 8);
    mallopt(M_MMAP_THRESHOLD, 256 << 10);
    mallopt(M_TRIM_THRESHOLD, 1 << 20);
#endif
}

std::string shown(const std::map<std::string, std::string>& settings) {
    std::string out;
    for (auto& [name, value] : settings) out += fmt::format("{}{}:{}", out.empty() ? "" : " ", name, value);
    return "[" + out + "]";
}

}  // namespace

base::Result<> Serve(net::Listener listener) {
    auto stop = TRY(stopSignal::Expect());
    signal(SIGPIPE, SIG_IGN);  // whoever reads its log may end before it does
    giveMemoryBack();
    logging::Install();
    chooseCloud();
    bool cloudOff = cloudgate::Status().Blocked;
    base::log::Info("server config", {{"env", shown(config::Values())}});
    base::log::Info(fmt::format("Kovo Wenlo cloud disabled: {}", cloudOff));

    Server server(listener.Address());
    server.liveStats = newLiveStats();
    TRY(server.initRequestLogging());
    server.gatewayToken = config::Var("KOVOWENLO_GATEWAY_TOKEN");
    base::log::Info(server.gatewayToken.empty()
                        ? "gateway started without KOVOWENLO_GATEWAY_TOKEN; no request secret is checked"
                        : "gateway is private: requests must carry X-Kovo-Wenlo-Token");
    auto handler = server.handler();

    base::Context background;
    server.usageReporter = newTelemetryReporter(*server.liveStats->usage);
    std::jthread reporting([&] { server.usageReporter->run(background); });
    std::jthread warmUp;
    if (!cloudOff) warmUp = std::jthread([&] { (void)modelList().Get(background); });
    auto endBackground = [&] { background.Cancel(); };

    auto serving = net::Server::Serve(std::move(listener), std::move(handler), serverOptions);
    if (!serving) {
        endBackground();
        return serving.error();
    }
    base::log::Info(fmt::format("Listening on {} (version {})", server.addr, config::Version()));
    stop->Wait();
    (*serving)->Close();
    endBackground();
    return {};
}

}  // namespace orchestrator
