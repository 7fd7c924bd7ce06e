/*
 * Starts the desktop application's parts, keeps them going and takes them down. Run starts the
 * services and the watches, then stays in the native event loop until `running` is cancelled; a
 * confirmed quit, a deleted bundle and an install at a hidden start all end it that way.
 * handleAddress and connect may be on any thread, so they reach the window through
 * native::Dispatch. The engine has a context of its own, `engineLife`, so that shutDown can end it
 * after the runs.
 */
#include "desktop/cmd/app/application.h"

#include <fmt/format.h>

#include "assistant/screen/system/system.h"
#include "base/log.h"
#include "base/random.h"
#include "config/application.h"
#include "config/environment.h"
#include "desktop/cmd/app/addresses.h"
#include "desktop/cmd/app/placement.h"
#include "desktop/location/location.h"
#include "desktop/supervisor/supervisor.h"
#include "desktop/ui/rooms.h"
#include "desktop/updater/bundle.h"
#include "identity/workspace.h"
#include "platform/system.h"

namespace app {
namespace {

using namespace std::chrono_literals;

constexpr int missesUntilGone = 4;  // a bundle that is being replaced by hand is back sooner

std::string databasePath(const Arguments& arguments) {
    auto path = arguments.Dev ? config::DevelopmentDatabase() : "";
    if (!path.empty()) base::log::Debug("using development app database", {{"path", path}});
    return path;
}

base::Result<browser::Position> locate(base::Context& ctx) {
    const auto fix = TRY(location::Current(ctx));
    return browser::Position{fix.Latitude, fix.Longitude, fix.Accuracy};
}

// None outside a bundle.
std::function<void()> relaunchOf(const std::string& bundle) {
    if (bundle.empty()) return nullptr;
    // Copies the path, since the function goes into the server's options and outlives this call.
    return [bundle] {
        if (auto launched = LaunchApp(bundle); !launched)
            base::log::Error("failed to relaunch", {{"error", launched.error()}});
    };
}

}  // namespace

std::string ResourceFolder() {
    // From Contents/MacOS/KovoWenlo this leads to Contents/Resources. A path that can't be found
    // goes on as an empty one.
    const auto own = files::Resolve(platform::OwnPath().value_or("")).value_or("");
    return files::Join(files::Folder(own), "../Resources");
}

// `updates` is built from `start` and `store`, so both must stay declared before it. Its callbacks
// use `window` and `runs`, which are still null here: startServices sets both before
// updates.Start().
Application::Application(base::Context& running, Log& log, Instance& instance, Start given)
    : running(running),
      log(log),
      instance(instance),
      start(std::move(given)),
      token(base::NewUuid()),
      store(databasePath(start.Arguments)),
      updates(store, {
                         .Own = start.Own,
                         .RunningTasks = [this] { return runningTasks(); },
                         .WindowVisible = [this] { return window->IsVisible(); },
                         .ShowMenuItems =
                             [this] {
                                 // Stays set, so each later status item shows the update too.
                                 updateAvailable = true;
                                 showStatusItem();
                             },
                         .Open = [this](const auto& path) { window->Open(path); },
                     }) {}

base::Result<> Application::Run() {
    // A failure to listen or to serve returns here, before the event loop and before the engine's
    // thread has started.
    TRY(startServices());
    startWatches();
    // Held until Run returns, so it covers shutDown as well.
    const auto awake = native::BeginActivity(
        "Kovo Wenlo keeps its tasks and its connection to Orvanta going in the background");
    native::Dispatch([this] { launched(); });
    base::log::Debug("starting native event loop");
    native::Run(running, {
                             .Reopened = [this] { window->Show(); },
                             .QuitRequested = [this] { confirmQuit(); },
                             .AddressOpened = [this](const auto& address) { handleAddress(address, true); },
                         });
    shutDown();
    return {};
}

// The order matters: the window's address needs the listener's port, and the updater, started
// further down, asks for the window and the runs.
base::Result<> Application::startServices() {
    const bool dev = start.Arguments.Dev;
    // With port 0 the system picks a free one, so the number is known only from the open listener.
    // Development has 3001 fixed, and its window loads the page from 5173 instead.
    auto listener =
        TRY(net::Listener::Open(dev ? "127.0.0.1:3001" : "127.0.0.1:0"), "failed to find available port");
    port = listener.Port();
    const auto origin = dev ? "http://localhost:5173" : fmt::format("http://127.0.0.1:{}", port);
    window = std::make_unique<Window>(running, store, WindowOptions{origin, token, MainMenu(commands())});
    prepareStore();

    // The window, the server and IsSignedIn share one token, made anew at each start.
    server =
        std::make_unique<ui::Server>(store, ui::ServerOptions{
                                                .Token = token,
                                                .Dev = dev,
                                                .Page = start.Page,
                                                .UpdateRequired = [this] { return updates.Watcher.Required(); },
                                                .Updater = &updates.Updater,
                                                .Screen = screen::SystemPorts(),
                                                .Locate = locate,
                                                .Relaunch = relaunchOf(start.Own.Bundle),
                                            });
    // A plain pointer, because server.reset() empties `server` before the destructor runs, and
    // runningTasks() must still work then.
    runs = &server->Rooms().Runs;
    base::log::Info("starting ui server", {{"port", port}});
    TRY(server->Serve(std::move(listener)), "desktop server");
    updates.Start();
    server->PrepareBrowser();

    // Ends with `engineLife`, not with `running`, so the engine is still there while shutDown
    // stops the runs. An error after that cancel is the ordinary end and is not logged.
    engine = std::jthread([this, dev] {
        base::log::Info("starting kovowenlo server");
        supervisor::Supervisor keeper(store, {.Program = supervisor::ResolvePath("kovowenlo"), .Dev = dev});
        if (auto ended = keeper.Run(engineLife); !ended && !engineLife.Cancelled())
            base::log::Error("the engine cannot be started", {{"error", ended.error()}});
    });
    spawn([this] {
        base::log::Debug("waiting for kovowenlo server to be ready");
        if (auto ready = ui::WaitForServer(running, 10s); !ready)
            base::log::Warn("kovowenlo server not ready, continuing anyway", {{"error", ready.error()}});
        // Only now: who is signed in is the engine's to tell.
        if (!start.Arguments.Address.empty()) handleAddress(start.Arguments.Address, false);
        if (auto user = server->Rooms().Account.UserData(running); !user && !config::NoAccount())
            base::log::Warn("failed to load user data", {{"error", user.error()}});
    });
    return {};
}

// Failures are logged and the start goes on. A flag that can't be read counts as a first run, so
// it is written again.
void Application::prepareStore() {
    const auto completed = store.HasCompletedFirstRun();
    if (!completed) base::log::Error("failed to load has completed first run", {{"error", completed.error()}});
    if (!completed.value_or(false))
        if (auto set = store.SetHasCompletedFirstRun(true); !set)
            base::log::Error("failed to set has completed first run", {{"error", set.error()}});

    const auto settings = store.Settings();
    if (!settings) return base::log::Error("failed to load onboarding state", {{"error", settings.error()}});
    identity::SetCloudWorkspaceID(settings->CloudWorkspaceID);
}

void Application::startWatches() {
    // Ends at the first failed read.
    spawn([this] {
        while (const auto address = instance.NextAddress(running)) handleAddress(*address, true);
    });
    every(5min, [this] { log.RotateOversized(); });
    // Looks at once and then every three seconds. One hold spans all tasks that overlap, and goes
    // at the first look that finds none.
    spawn([this] {
        std::optional<base::Hold> activity;
        do {
            if (runningTasks() == 0)
                activity.reset();
            else if (!activity)
                activity = native::BeginActivity("A Kovo Wenlo task is running");
        } while (running.Sleep(3s));
    });

    // The functions below use `bundle` after this one has returned. They may, since it refers into
    // the member `start`, which is const.
    const auto& bundle = start.Own.Bundle;
    if (bundle.empty()) return;
    spawn([this, &bundle] { Register(running, bundle); });
    // The count lives in the function itself, and one successful look sets it back to 0. Misses at
    // 15, 30, 45 and 60 seconds make it 4 and quit; the first three return early.
    every(15s, [this, &bundle, misses = 0]() mutable {
        misses = files::Stat(updater::PropertyListOf(bundle)) ? 0 : misses + 1;
        if (misses < missesUntilGone) return;
        base::log::Warn("the app was moved to the Trash or deleted; quitting", {{"bundle", bundle}});
        Unregister();
        running.Cancel();
    });
}

// The first look comes after one period, not at once. Looks never overlap, as the next sleep
// begins when the last look has ended.
void Application::every(std::chrono::seconds period, std::function<void()> look) {
    spawn([this, period, look = std::move(look)] {
        while (running.Sleep(period)) look();
    });
}

// The work has to end once `running` is cancelled, or the join in shutDown waits for it. Work that
// can't be started is dropped, and the caller doesn't learn of it.
void Application::spawn(std::function<void()> work) {
    if (auto started = threads.Start(std::move(work)); !started)
        base::log::Error("failed to start a task", {{"error", started.error()}});
}

void Application::launched() {
    if (!start.Arguments.Hidden) window->Open("/");
    showStatusItem();
    // A start with a window never gets to InstallAtStart. When that returns true, this copy quits
    // by the usual way.
    if (start.Arguments.Hidden && updates.InstallAtStart(running, start.Arguments.FastStartup))
        running.Cancel();
}

// Whatever asks goes before what it asks: the watches read `runs`, so the threads are joined
// before the server goes.
void Application::shutDown() {
    updates.Updater.Stop();  // it asks the window and the server
    statusItem.reset();
    window.reset();
    threads.Join();

    base::log::Info("stopping scheduled runs");
    // False when a run is still going after five seconds. The server is then left standing, and
    // the last line ends the process.
    const bool stopped = server->StopRuns(5s);
    base::log::Info("stopping the built-in browser");
    server->StopBrowser();
    base::log::Info("shutting down desktop server");
    if (stopped) server.reset();

    base::log::Info("shutting down kovowenlo server");
    // Has to come before the join: the thread takes no stop token, so nothing else makes
    // keeper.Run return.
    engineLife.Cancel();
    engine.join();
    // Runs no destructors, and still gives status 0.
    if (!stopped) std::_Exit(0);  // the server's end would wait for a run that does not stop
}

// Called for the main menu while `window` is still null, so the functions look it up when they are
// chosen.
Commands Application::commands() {
    return {
        .Show = [this] { window->Show(); },
        .Open = [this](const auto& path) { window->Open(path); },
        .Update = [this] { updates.StartUpdate(); },
        .Quit = [this] { confirmQuit(); },
    };
}

// The first call makes the item; later ones only change its icon and menu.
void Application::showStatusItem() {
    if (!statusItem) statusItem = native::StatusItem::New(ResourceFolder());
    statusItem->Show(updateAvailable ? "kovowenloUpdate" : "kovowenlo",
                     StatusMenu(commands(), updateAvailable));
}

// On any thread. What the system hands over opens the window at least.
void Application::handleAddress(const std::string& address, bool fromSystem) {
    base::log::Info("received URL scheme request", {{"url", address}});
    const auto action = ActionOf(address);
    // From the system or a later copy, an address without a known action falls to Open below and
    // shows the window. At the start it is only logged, since launched() has seen to the window.
    if (!action && !fromSystem)
        return base::log::Error("failed to parse URL scheme request",
                                {{"url", address}, {"error", action.error()}});
    switch (action.value_or(AddressAction::Open)) {
    case AddressAction::Connect:
        // On a thread of its own, since it asks the server and the caller may be the main thread.
        return spawn([this] { connect(); });
    case AddressAction::Update:
        base::log::Info("update requested from a kovowenlo://update link");
        return updates.Updater.RequestInstall(updater::Install::WhenIdle);
    case AddressAction::Open:
        return native::Dispatch([this] { window->Show(); });
    }
}

void Application::connect() {
    if (IsSignedIn(running, port, token)) {
        base::log::Info("user is already logged in, opening app instead");
        native::Dispatch([this] { window->Show(); });
    } else if (!running.Cancelled()) {
        // Not while quitting, when a no from IsSignedIn may only mean that the question was cut
        // off.
        OpenConnectPage();
    }
}

void Application::confirmQuit() {
    const int tasks = runningTasks();
    // Stands before the check of `confirming`, so a second request quits at once if the tasks have
    // ended while the question is up.
    if (tasks == 0) return running.Cancel();
    // More requests can come in while the question waits for its answer; they are dropped, so
    // there is one question at a time.
    if (std::exchange(confirming, true)) return;
    const native::Question question{
        .Message = tasks == 1 ? "A task is still running" : fmt::format("{} tasks are still running", tasks),
        .Detail = tasks == 1
                      ? "Quitting Kovo Wenlo stops it. To let it finish, keep Kovo Wenlo running: you can "
                        "close the window and the task goes on."
                      : "Quitting Kovo Wenlo stops them. To let them finish, keep Kovo Wenlo running: you can "
                        "close the window and the tasks go on.",
        .First = "Keep running",
        .Second = "Quit anyway",
    };
    // Any other answer keeps the application running.
    if (native::Ask(running, question) == native::Answer::Second) running.Cancel();
    confirming = false;
}

// Needs `runs`, so nothing may call it before startServices has made the server.
int Application::runningTasks() { return static_cast<int>(runs->IDs().size()); }

}  // namespace app
