#include "orchestrator/serve.h"

#include <fmt/format.h>
#include <signal.h>

#include <optional>
#include <thread>

#include "base/heap.h"
#include "base/log.h"
#include "base/process/piped_program.h"
#include "base/process/signals.h"
#include "base/text.h"
#include "config/engine_address.h"
#include "config/environment.h"
#include "config/gateway_token.h"
#include "config/variables.h"
#include "config/version.h"
#include "internal/cloudgate/cloudgate.h"
#include "logging/logging.h"
#include "orchestrator/cloud/cloud.h"
#include "orchestrator/server.h"
#include "sdk/client.h"

namespace orchestrator {
namespace {

// Whoever reads slowly may take its time, but not forever: each holds a thread and a connection to the cloud.
constexpr net::ServerOptions limits{.IdleTimeout = std::chrono::seconds(0),
                                    .WriteTimeout = std::chrono::minutes(10)};

std::string shown(const std::map<std::string, std::string>& settings) {
    std::string out;
    for (auto& [name, value] : settings) out += fmt::format("{}{}:{}", out.empty() ? "" : " ", name, value);
    return "[" + out + "]";
}

// One on all interfaces too, although a client counts that address as this machine.
bool othersReach(const std::string& address) {
    const auto split = net::SplitHostPort(address);
    const auto ip = split ? net::IpAddress::Parse(split->Host) : std::nullopt;
    return !ip || !ip->IsLoopback();
}

bool anotherIsNoted(base::Context& running, const std::string& address) {
    const auto noted = config::NotedEngine();
    if (noted.empty() || noted == address) return false;
    base::Context limited(running, std::chrono::seconds(1));
    return sdk::Client{.Base = {.Scheme = "http", .Host = noted}}.Version(limited).has_value();
}

}  // namespace

base::Result<> Serve(net::Listener listener) {
    base::Context running;
    base::SignalWatch stop({SIGINT, SIGTERM}, [&](int) { running.Cancel(); });
    signal(SIGPIPE, SIG_IGN);  // whoever reads its log may end before it does
    base::KeepHeapSmall();
    logging::Install();
    auto cloud = chooseCloud();
    bool cloudOff = cloudgate::Status().Blocked;
    base::log::Info("server config", {{"env", shown(config::Values())}});
    base::log::Info(fmt::format("Kovo Wenlo cloud disabled: {}", cloudOff));

    const auto address = listener.Address();
    const auto token = config::GivenGatewayToken();
    auto requestLogger = TRY(initRequestLogging(address));
    Server server({.Address = address,
                   .GatewayToken = token,
                   .Cloud = std::move(cloud),
                   .RequestLogger = std::move(requestLogger)});
    server.Usage->StartFlusher(std::chrono::seconds(30));
    base::log::Info(token.empty()
                        ? "gateway started without KOVOWENLO_GATEWAY_TOKEN; no request secret is checked"
                        : "gateway is private: requests must carry X-Kovo-Wenlo-Token");
    if (token.empty() && othersReach(address))
        base::log::Warn(
            "other computers may reach this engine, and it answers all of them at your key's cost; set "
            "KOVOWENLO_GATEWAY_TOKEN here and there",
            {{"address", address}});
    // The window finds its engine by this note: one that is started beside it must not take its place.
    std::optional<base::Result<config::EngineNote>> note;
    if (!token.empty() && !anotherIsNoted(running, address)) note.emplace(config::EngineNote::Write(address));
    if (note && !*note) base::log::Warn("clients may not find this engine", {{"error", note->error()}});
    auto handler = server.Handler();

    // Outlasts `running`, so that the last report counts the requests that a stop cuts off.
    base::Context reportingTime;
    std::jthread reporting([&] { server.UsageReporter.Run(reportingTime); });
    std::jthread warmUp;
    if (!cloudOff) warmUp = std::jthread([&] { (void)server.Models.Get(running); });

    std::jthread lifeline;
    if (const auto held = text::Parse<int>(config::Lifeline()))
        lifeline = std::jthread([&running, held = *held] {
            (void)base::ReadSome(running, held);  // nothing is ever written there
            running.Cancel();
        });

    auto serving = net::Server::Serve(std::move(listener), std::move(handler), limits);
    if (serving) {
        base::log::Info(fmt::format("Listening on {} (version {})", address, config::Version()));
        while (running.Sleep(std::chrono::hours(24))) {
        }
        (*serving)->Close();
    }
    running.Cancel();
    reportingTime.Cancel();
    if (!serving) return serving.error();
    return {};
}

}  // namespace orchestrator
