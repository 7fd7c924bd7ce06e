#include "desktop/supervisor/processes.h"

#include <fmt/format.h>
#include <signal.h>
#include <unistd.h>

#include <thread>

#include "base/files/files.h"
#include "base/log.h"
#include "base/process/process.h"
#include "base/text.h"
#include "net/client.h"

namespace supervisor {
namespace {

using namespace std::chrono_literals;

base::Result<std::string> outputOf(base::Context& parent, std::vector<std::string> arguments) {
    base::Context ctx(parent, 10s);
    auto ended = TRY(base::Run(ctx, {.Arguments = std::move(arguments)}));
    if (ended.Status != 0) return base::Error(fmt::format("exit status {}", ended.Status));
    return std::move(ended.Output);
}

base::Result<> send(pid_t pid, int signal) {
    if (::kill(pid, signal) != 0 && errno != ESRCH)
        return base::Error::System("error signaling process", errno);
    return {};
}

}  // namespace

bool IsEngineCommand(std::span<const std::string_view> arguments) {
    if (arguments.empty()) return false;
    const auto program = files::Base(text::TrimAny(arguments[0], "\""));
    if (program != "kovowenlo" && program != "kovowenlo.exe") return false;
    for (const auto argument : arguments.subspan(1)) {
        const auto word = text::TrimAny(argument, "\"");
        if (!word.starts_with('-')) return word == "serve" || word == "start";
    }
    return false;
}

bool IsEngine(base::Context& ctx, pid_t pid) {
    const auto line = outputOf(ctx, {"ps", "-p", std::to_string(pid), "-o", "args="});
    if (!line) {
        base::log::Debug("failed to inspect kovowenlo process", {{"pid", pid}, {"err", line.error()}});
        return false;
    }
    // The program's folder may have blanks in its name, like "KovoWenlo 2.app".
    const std::string_view inBundle = "/Contents/Resources/";
    const auto at = line->starts_with('/') ? line->find(inBundle) : line->npos;
    return IsEngineCommand(text::Words(std::string_view(*line).substr(at == line->npos ? 0 : at)));
}

base::Result<bool> Terminated(pid_t pid) {
    if (::kill(pid, 0) == 0) return false;
    if (errno == ESRCH) return true;
    return base::Error::System("error signaling process", errno);
}

base::Result<> Stop(pid_t pid, std::chrono::milliseconds patience,
                    const std::function<base::Result<bool>(pid_t)>& terminated) {
    if (auto sent = send(pid, SIGINT); !sent) {
        base::log::Warn("graceful terminate failed, killing", {{"err", sent.error()}});
        return send(pid, SIGKILL);
    }
    const auto until = base::Context::Clock::now() + patience;
    while (base::Context::Clock::now() < until) {
        const auto gone = terminated(pid);
        if (!gone) {
            base::log::Error("error checking if kovowenlo process is terminated", {{"err", gone.error()}});
            return gone.error();
        }
        if (*gone) return {};
        std::this_thread::sleep_for(10ms);
    }
    base::log::Warn("timeout waiting for graceful shutdown; killing", {{"pid", pid}});
    return send(pid, SIGKILL);
}

void ReapServers(base::Context& ctx) {
    const auto listed = outputOf(ctx, {"pgrep", "-x", "kovowenlo"});
    if (!listed) return base::log::Debug("no kovowenlo processes found");
    for (const auto word : text::Words(*listed)) {
        const auto pid = text::Parse<pid_t>(word);
        if (!pid) base::log::Debug("failed to parse PID", {{"pidStr", word}, {"err", "not a number"}});
        if (!pid || *pid == ::getpid() || !IsEngine(ctx, *pid)) continue;
        auto sent = send(*pid, SIGTERM);
        if (!sent) sent = send(*pid, SIGKILL);
        if (sent)
            base::log::Info("stopped external kovowenlo process", {{"pid", *pid}});
        else
            base::log::Warn("failed to stop external kovowenlo process",
                            {{"pid", *pid}, {"err", sent.error()}});
    }
}

bool IsListening(base::Context& parent, const std::string& address) {
    base::Context ctx(parent, 2s);
    bool connected = false;
    const net::ClientRequest request{
        .Method = "HEAD",
        .Url = "http://" + address,
        .Connected =
            [&] {
                connected = true;
                ctx.Cancel();
            },
    };
    (void)net::NewTransport()->RoundTrip(ctx, request);  // whoever listens need not speak HTTP
    return connected;
}

std::optional<Holder> PortHolder(base::Context& ctx, int port) {
    const auto listed =
        outputOf(ctx, {"lsof", "-nP", fmt::format("-iTCP:{}", port), "-sTCP:LISTEN", "-F", "pcn"});
    if (!listed) return std::nullopt;
    Holder holder;
    for (const auto line : text::Split(*listed, "\n")) {
        if (line.starts_with('p')) holder.Pid = text::Parse<pid_t>(line.substr(1)).value_or(holder.Pid);
        if (line.starts_with('c')) holder.Command = line.substr(1);
    }
    if (holder.Pid == 0 && holder.Command.empty()) return std::nullopt;
    return holder;
}

}  // namespace supervisor
