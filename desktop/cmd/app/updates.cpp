/*
 * Ties the updater and the watcher of the remote configuration to the store, the menus and the
 * notifications. The updater reports versions through callbacks, which pass to the main thread
 * before they touch the interface. The watcher's changes may set the update channel and make the
 * updater look at its requirement again. An installation begins either at startup or from the
 * updater's restart; both paths hold the same mutex and end by launching the bundle.
 */
#include "desktop/cmd/app/updates.h"

#include <fmt/format.h>

#include "base/files/state_file.h"
#include "base/log.h"
#include "config/version.h"
#include "desktop/cmd/app/placement.h"
#include "desktop/native/native.h"
#include "internal/freshconn/freshconn.h"

namespace app {
namespace {

using namespace std::chrono_literals;

const std::string updateSettings = "/settings?section=updates";

// The versions that were announced last.
struct notified {
    // Empty until a version of that kind has been announced. The two are kept apart, so one
    // version can be announced as available and later as ready.
    std::string Ready, Available;
};
constexpr auto JsonFields(const notified&) {
    return json::Fields{
        json::Field("NotifiedUpdateReady", &notified::Ready),
        json::Field("NotifiedUpdateAvailable", &notified::Available),
    };
}

}  // namespace

// Updater and Watcher are built by their initializers after these two members, because
// updaterOptions and watcherOptions read them.
Updates::Updates(store::Store& store, UpdatesOptions options) : store(store), options(std::move(options)) {}

// The callbacks hold `this`, and two of them use Watcher, which is built after Updater and
// destroyed before it. So they must not run before construction is over, and the destructor stops
// the updater first.
updater::Options Updates::updaterOptions() {
    return {
        .Own = options.Own,
        .Store = &store,
        .RunningTasks = options.RunningTasks,
        .Restart = std::bind_front(&Updates::restartIntoUpdate, this),
        .WindowVisible = options.WindowVisible,
        .OnReady =
            [this](const auto& version) {
                // Only a ready version changes the menu; an available one is merely announced. The
                // version is captured by value, as the dispatched call may run after this one
                // returns.
                updateAvailable();
                native::Dispatch([this, version] { notify(version, Notice::Ready); });
            },
        .OnAvailable =
            [this](const auto& version) {
                native::Dispatch([this, version] { notify(version, Notice::Available); });
            },
        .Channel = [this] { return store.Settings().value_or(store::Settings{}).UpdateChannel; },
        .Required = [this] { return Watcher.Required(); },
        .OnManualCheck = [this] { Watcher.Refresh(); },
    };
}

wenloconfig::WatcherOptions Updates::watcherOptions() {
    return {
        .Version = options.Own.Version,
        .UserAgent = fmt::format("kovowenlo/{} {}", options.Own.Version, config::ShippedProcessor),
        .HTTP = {.Transport = freshconn::Wrap(freshconn::NewTransport(20s)), .Timeout = 20s},
        .OnChange =
            [this](const auto& config) {
                // The channel is settled first, so that it is already stored when the updater
                // looks at the requirement.
                adoptDefaultChannel(config);
                Updater.RequirementChanged();
            },
    };
}

void Updates::Start() {
    // The watcher goes first, because the updater asks it through Required.
    Watcher.Start();
    Updater.Start();
    // An update staged in an earlier run gets its menu entries at once. Without a bundle there is
    // nothing to replace.
    if (options.Own.Bundle.empty() || !updater::StagedUpdate(options.Own)) return;
    base::log::Debug("update pending on startup, showing tray notification");
    updateAvailable();
}

void Updates::StartUpdate() {
    // The request waits for running tasks. With two tasks the settings page opens to explain the
    // delay; with none it does not.
    Updater.RequestInstall(updater::Install::WhenIdle);
    if (options.RunningTasks() > 0) options.Open(updateSettings);  // which says what it waits for
}

bool Updates::InstallAtStart(base::Context& ctx, bool fastStartup) {
    if (options.Own.Bundle.empty() || !updater::StagedUpdate(options.Own)) return false;
    if (fastStartup) {
        base::log::Info("deferring pending update for fast startup");
        return false;
    }
    if (!installsByItself()) return false;
    // Held through the launch as well, so that a restart from the updater cannot install at the
    // same time.
    std::lock_guard lock(installing);
    auto done = updater::DoUpgradeAtStartup(ctx, options.Own);
    // The launch result takes the place of the upgrade's, so the single check below covers both. A
    // failure returns false, and this version goes on.
    if (done) {
        base::log::Debug("launching new version...");
        done = LaunchApp(options.Own.Bundle);
    }
    if (!done) base::log::Info("unable to perform upgrade at startup", {{"error", done.error()}});
    return done.has_value();
}

bool Updates::installsByItself() {
    if (const int tasks = options.RunningTasks(); tasks > 0) {
        base::log::Info("deferring pending update while tasks run", {{"tasks", tasks}});
        return false;
    }
    const auto settings = store.Settings();
    if (!settings) base::log::Warn("failed to load settings for upgrade check", {{"error", settings.error()}});
    // Settings that cannot be read count as automatic updates being on; only a stored "off" holds
    // the installation back.
    if (!settings || settings->AutoUpdateEnabled) return true;
    base::log::Info("auto-update disabled, skipping automatic upgrade at startup");
    return false;
}

void Updates::updateAvailable() {
    base::log::Debug("update detected, adjusting menu");
    // The caller may be on one of the updater's threads, while ShowMenuItems belongs on the main
    // one.
    native::Dispatch(options.ShowMenuItems);
}

// Once for each version and kind, across restarts.
void Updates::notify(const std::string& version, Notice kind) {
    // A pointer to member picks the field for this kind, both for the comparison and for the later
    // write.
    const auto path = store.DataFile("notified-updates.json");
    const auto last = kind == Notice::Ready ? &notified::Ready : &notified::Available;
    // A missing or unreadable file counts as nothing announced. Only the latest version is kept:
    // after 1.2 and then 1.3, a return to 1.2 is announced again.
    if (files::ReadState<notified>(path).value_or(notified{}).*last == version) return;

    native::Notification notification{
        .ID = "kovowenlo-update-" + version,
        .Title = fmt::format("Kovo Wenlo {} is available", version),
        .Body = "Open Settings, Updates to install it.",
        .Clicked = [this] { options.Open(updateSettings); },
    };
    if (kind == Notice::Ready) {
        notification.Title = fmt::format("Kovo Wenlo {} is ready", version);
        notification.Body = "Restart to update. Kovo Wenlo waits until no task is running.";
        notification.Button = "Restart to update";
        notification.Pressed = [this] { StartUpdate(); };
    }
    // The version is recorded in the callback and not before the notification is handed over. The
    // captures are copies, because the callback may run after this function has returned.
    native::Notify(std::move(notification), [=] {
        // At worst it is announced once more.
        (void)files::ChangeState<notified>(path, {}, [&](notified& state) { state.*last = version; });
    });
}

// The new version's start ends this one.
base::Result<> Updates::restartIntoUpdate(base::Context& ctx, updater::RestartRequest request) {
    std::lock_guard lock(installing);
    // A failed upgrade returns here, before the launch, so the running version stays.
    TRY(updater::DoUpgrade(ctx, options.Own, request));
    base::log::Info("launching the new version");
    return LaunchApp(options.Own.Bundle);
}

void Updates::adoptDefaultChannel(const wenloconfig::Config& config) {
    if (config.DefaultChannel.empty()) return;
    // Fills in only a channel that is still unset, so a stored choice is kept. Unreadable settings
    // also end it here, since they may hold one.
    if (const auto settings = store.Settings(); !settings || !settings->UpdateChannel.empty()) return;
    const auto channel = config.Channel();
    if (auto saved = store.ChangeSettings({.UpdateChannel = channel}); !saved)
        return base::log::Warn("saving the default update channel", {{"error", saved.error()}});
    base::log::Info("update channel set from the Orvanta default", {{"channel", channel}});
    // Going from unset to "stable" is treated as no change; any other channel is reported to the
    // updater after it is saved.
    if (channel != "stable") Updater.ChannelChanged();
}

}  // namespace app
