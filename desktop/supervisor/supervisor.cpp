#include "desktop/supervisor/supervisor.h"

#include <fmt/format.h>

#include "base/log.h"
#include "base/process/child.h"
#include "base/text.h"
#include "config/engine_address.h"
#include "config/environment.h"
#include "config/gateway_token.h"
#include "config/support_folder.h"
#include "desktop/logrotate/logrotate.h"
#include "desktop/store/store.h"
#include "desktop/supervisor/processes.h"
#include "platform/system.h"

namespace supervisor {
namespace {

// Not the engine's next one: the webhooks listen there.
constexpr int advisedPort = 11500;

base::Result<> writePid(pid_t pid) {
    TRY(files::MakeFolders(config::SupportFolder()));
    return files::Write(PidPath(), std::to_string(pid));
}

}  // namespace

std::string LogPath() { return logrotate::LogPath("server.log"); }

std::string PidPath() { return files::Join(config::SupportFolder(), "kovowenlo.pid"); }

std::string ResolvePath(const std::string& name) {
    std::vector<std::string> folders{"dist/darwin", "dist/darwin-amd64"};
    if (const auto own = platform::OwnPath())
        folders.insert(folders.begin(), files::Join(files::Folder(*own), "../Resources"));
    for (const auto& folder : folders)
        if (auto path = files::Join(folder, name); files::Exists(path)) return path;
    return base::FindProgram(name).value_or(name);
}

base::Result<> Supervisor::Run(base::Context& ctx) {
    logrotate::Rotate(LogPath());
    const auto log = TRY(logrotate::Open(LogPath()));
    if (auto cleaned = cleanup(ctx); !cleaned)
        base::log::Warn("failed to cleanup previous kovowenlo process", {{"err", cleaned.error()}});

    while (true) {
        TRY(ctx.Sleep(options.Pause));
        const int status = TRY(runOnce(ctx, log));
        TRY(ctx.Check());
        if (status != 0) afterFailure(ctx, status);
    }
}

// An application that was killed has left its engine behind.
base::Result<> Supervisor::cleanup(base::Context& ctx) {
    const auto written = files::ReadRegular(PidPath(), 64);
    if (!written && written.error().Is(base::ErrNotExist)) return {};
    (void)files::Remove(PidPath());  // the next start replaces it anyway
    if (!written) return written.error();
    const auto pid = text::Parse<pid_t>(text::Trim(*written));
    if (!pid || *pid <= 0) return base::Error("not a process id: " + text::Quote(*written));

    const auto gone = Terminated(*pid);
    if (!gone)
        base::log::Debug("cleanup: error checking if terminated", {{"pid", *pid}, {"err", gone.error()}});
    if (gone.value_or(false) || !IsEngine(ctx, *pid)) return {};
    base::log::Info("detected previous kovowenlo process, cleaning up", {{"pid", *pid}});
    return Stop(*pid, options.Patience);
}

base::Result<int> Supervisor::runOnce(base::Context& ctx, const base::Descriptor& log) {
    const auto cloud = TRY(store.CloudStatus());
    const auto token = TRY(config::EnsureGatewayToken(), "gateway token");
    const auto lifeline = TRY(base::NewPipe());  // ends with this program, however that ends
    const base::ProcessOptions command{
        .Arguments = {options.Program, "serve"},
        .Environment = {"KOVOWENLO_GATEWAY_TOKEN=" + token,
                        cloud.Disabled ? "KOVOWENLO_NO_CLOUD=1" : "KOVOWENLO_NO_CLOUD=0",
                        "KOVOWENLO_LIFELINE=3"},
        .Descriptors = {lifeline.Read.Number()},
    };
    const base::CancelSignal cancelled(ctx, TRY(base::NewPipe()));
    if (!options.Dev) config::ForgetEngine();
    const auto engine = TRY(base::Child::Start(command, {.Output = log.Number(), .Errors = log.Number()}));
    if (auto written = writePid(engine->Pid()); !written)
        base::log::Warn("failed to write pid file", {{"file", PidPath()}, {"err", written.error()}});

    pollfd watched[] = {{.fd = engine->Ended(), .events = POLLIN},
                        {.fd = cancelled.Number(), .events = POLLIN}};
    while (watched[0].revents == 0 && !ctx.Cancelled()) base::Poll(watched, ctx.Deadline());
    if (watched[0].revents == 0)
        TRY(Stop(engine->Pid(), options.Patience, [&](pid_t) { return ::poll(watched, 1, 0) > 0; }));
    return base::ExitStatus(engine->Wait());
}

void Supervisor::afterFailure(base::Context& ctx, int status) {
    // Status 1 has other causes too, and those are no reason to end somebody's engine.
    if (status == 1 && !options.Dev && !straysStopped && IsListening(ctx, config::Host().Host)) {
        ReapServers(ctx);
        base::log::Debug("conflicting server stopped, waiting for port to be released");
        straysStopped = true;
        return;
    }
    reportPortConflictOnce(ctx);
    base::log::Error("kovowenlo exited", {{"err", fmt::format("exit status {}", status)}});
}

void Supervisor::reportPortConflictOnce(base::Context& ctx) {
    const int port = text::Parse<int>(config::Host().Port()).value_or(0);
    if (conflictReported || port <= 0) return;
    const auto holder = PortHolder(ctx, port);
    if (!holder || text::EqualFold(holder->Command, "kovowenlo")) return;

    auto who = holder->Command.empty() ? "another program" : holder->Command;
    if (holder->Pid > 0) who += fmt::format(" (pid {})", holder->Pid);
    const auto advice = fmt::format(
        "Kovo Wenlo cannot serve its API because port {} is already in use by {}. Quit that program, or set a "
        "different address in KOVOWENLO_HOST (for example KOVOWENLO_HOST=127.0.0.1:{}) and restart.",
        port, who, port == advisedPort ? advisedPort + 1 : advisedPort);
    base::log::Error("the engine cannot bind its port",
                     {{"port", port}, {"held_by", holder->Command}, {"pid", holder->Pid}, {"advice", advice}});
    conflictReported = true;
}

}  // namespace supervisor
