#include "desktop/cmd/app/app.h"

#include <csignal>

#include "base/files/files.h"
#include "base/log.h"
#include "base/process/child.h"
#include "base/process/console.h"
#include "base/process/signals.h"
#include "config/application.h"
#include "config/version.h"
#include "desktop/cmd/app/application.h"
#include "desktop/cmd/app/placement.h"
#include "desktop/logrotate/logrotate.h"
#include "desktop/supervisor/processes.h"
#include "desktop/updater/bundle.h"
#include "internal/freshconn/freshconn.h"
#include "platform/system.h"

namespace app {
namespace {

constexpr base::ErrorKind errServe{"serve command not supported, use kovowenlo"};

std::string ownBundle() {
    const auto own = platform::OwnPath();
    if (!own) base::log::Warn("failed to resolve executable");
    return own ? updater::BundleOf(*own) : "";
}

base::Result<> relaunch(const std::string& bundle) {
    base::log::Info("Kovo Wenlo binary called as relaunch helper - launching", {{"app", bundle}});
    TRY(LaunchApp(bundle));
    base::log::Info("other instance has been launched");
    std::this_thread::sleep_for(std::chrono::seconds(5));
    base::log::Info("exiting with zero status");
    return {};
}

base::Result<> runInBackground() {
    (void)base::Print(STDOUT_FILENO,
                      "starting in background\n");  // it starts whether or not anybody reads this
    const auto bundle = ownBundle();
    const auto step = "failed to run Kovo Wenlo from " + text::Quote(bundle);
    const auto hidden =
        TRY(base::Child::Start({.Arguments = {updater::ProgramOf(bundle), "hidden"}}, {}), step);
    if (const int status = base::ExitStatus(hidden->Wait()))
        return base::Error(fmt::format("{}: exit status {}", step, status));
    return {};
}

void logStartup(const updater::Installation& own) {
    const auto runsFrom = files::Join(files::Folder(platform::OwnPath().value_or("")), "../..");
    if (own.Bundle == updater::SystemWidePath && runsFrom != own.Bundle)
        return base::log::Info("starting sandboxed Kovo Wenlo", {{"app", own.Bundle}, {"sandbox", runsFrom}});
    base::log::Info("starting Kovo Wenlo",
                    {{"app", own.Bundle}, {"version", own.Version}, {"OS", updater::SystemDescription()}});
}

base::Result<> checkDevelopmentServer(base::Context& ctx) {
    if (supervisor::IsListening(ctx, "127.0.0.1:5173") || supervisor::IsListening(ctx, "localhost:5173"))
        return {};
    return base::Error(
        "Vite dev server is not running on port 5173\n"
        "Please run 'scripts/page run dev' to start the UI in development mode");
}

// From here on, what fails is in the log too.
base::Result<> settleAndRun(Log& log, Start start, bool upgraded) {
    auto& [arguments, own, page] = start;
    base::Context running;
    const base::SignalWatch signals({SIGINT, SIGTERM, SIGHUP, SIGUSR1}, [&](int signal) {
        base::log::Info(signal == SIGUSR1 ? "received app handoff signal, shutting down"
                                          : "received SIGINT or SIGTERM signal, shutting down");
        running.Cancel();
    });
    // Both before the running copy is ended for a start that can't go on.
    TRY(native::Connect(ResourceFolder() + "/kovowenlo.svg"));
    if (arguments.Dev) TRY(checkDevelopmentServer(running));

    const bool inBundle = !own.Bundle.empty();
    if (upgraded) {
        base::log::Debug("first start after upgrade");
        arguments.Hidden = !updater::UpgradeShowsWindow(own);
        if (auto cleaned = updater::DoPostUpgradeCleanup(own); !cleaned)
            base::log::Error("failed to cleanup prior version", {{"error", cleaned.error()}});
    } else if (inBundle && !arguments.FastStartup && !arguments.Hidden) {  // at login nobody is asked
        if (MaybeMoveAndRestart(running, own.Bundle)) return {};
    }
    if (running.Cancelled()) return {};

    auto instance = TRY(Instance::TakeOver(running));
    updater::RemoveLeftovers(own);
    // It may ask for a password: that must hold up neither the engine nor the window, and at login nobody is
    // there.
    std::jthread linking;
    if (inBundle && !arguments.Hidden)
        linking = std::jthread([&running, bundle = own.Bundle] { InstallSymlink(running, bundle); });
    auto done = Application(running, log, instance, std::move(start)).Run();
    running.Cancel();
    return done;
}

base::Result<> run(const Arguments& arguments, std::string_view page) {
    if (!arguments.Address.empty() && HandToRunningCopy(arguments.Address)) return {};
    if (arguments.Dev) config::AllowCrossOrigin();
    std::signal(SIGPIPE, SIG_IGN);  // whoever read our standard error may go first

    TakeLoginPath();
    Start start{arguments, {.Version = config::Version(), .Bundle = ownBundle()}, page};
    const bool upgraded = !start.Own.Bundle.empty() && files::Exists(start.Own.Marker());
    // Whoever closed the window and opens the application again wants it back, and the tasks alive.
    const bool plain = arguments.Address.empty() && !arguments.Hidden && !arguments.Dev && !arguments.TakeOver;
    if (plain && !upgraded && SameProgramRuns() && HandToRunningCopy("kovowenlo://")) {
        base::Print(
            stderr,
            "Kovo Wenlo is running already, and shows its window. It keeps the cloud that it was started "
            "with: for another one quit it, and start it again. Should no window come, it hangs: start it with "
            "--take-over, which ends that copy.\n");
        return {};
    }
    const bool needless = arguments.Hidden && !upgraded && AnotherCopyRuns();
    if (!needless) logrotate::Rotate(AppLogPath());  // else it is the running copy's
    Log log;
    TRY(log.Open());
    logStartup(start.Own);
    if (needless) {
        base::log::Info("Kovo Wenlo is already running; background start exiting");
        return {};
    }
    auto done = settleAndRun(log, std::move(start), upgraded);
    if (!done) base::log::Error(done.error().Text());
    return done;
}

base::Result<> doJob(const Arguments& arguments, std::string_view page) {
    switch (arguments.Job) {
    case Job::Version:
        return base::Print(STDOUT_FILENO, config::Version() + "\n");
    case Job::Serve:
        return errServe;
    case Job::Background:
        return runInBackground();
    case Job::Launch:
        return relaunch(arguments.Bundle);
    case Job::Run:
        break;
    }
    return run(arguments, page);
}

}  // namespace

int Main(std::span<const std::string> words, std::string_view page) {
    freshconn::InstallDNSFallback();
    const auto done = doJob(ParseArguments(words), page);
    if (!done) base::Print(stderr, "{}{}\n", done.error().Is(errServe) ? "" : "Error: ", done.error().Text());
    return done ? 0 : 1;
}

}  // namespace app
