// What others ask of the updater. Its own thread is in worker.cpp.
#include "desktop/updater/updater.h"

#include "base/log.h"
#include "config/services.h"
#include "config/version.h"
#include "desktop/store/store.h"
#include "internal/freshconn/freshconn.h"

namespace updater {
namespace {

bool loadAuto(store::Store* store) {
    // Without a store, or with settings that can't be read, updates don't install by themselves.
    if (!store) return false;
    const auto settings = store->Settings();
    if (!settings) base::log::Warn("update: reading settings", {{"error", settings.error()}});
    return settings && settings->AutoUpdateEnabled;
}

// An update is on its way, or there never will be one: no check would change that.
bool isSettled(std::string_view at) {
    return at == state::Ready || at == state::Downloading || at == state::Installing ||
           at == state::Development;
}

}  // namespace

Updater::Updater(Options options)
    : options(std::move(options)),
      transport(freshconn::Wrap(freshconn::NewTransport(std::chrono::seconds(30)))) {}

void Updater::Start() {
    // Read before the lock is taken, so that nobody waits for the store while holding mu.
    const bool stored = loadAuto(options.Store);
    std::lock_guard lock(mu);
    // exchange sets the flag and gives its old value, so a second call returns here and no second
    // thread is made.
    if (std::exchange(started, true)) return;
    lastBusy = base::Time::Now();
    automatic = stored;
    if (enabled()) {
        worker = std::jthread([this] { run(); });
        return;
    }
    enterLocked(state::Development);
    base::log::Info("updates are off in development builds", {{"version", options.Own.Version}});
}

void Updater::Stop() {
    // Cancelled before the join, which would otherwise wait for a worker that nobody told to end.
    // Since it joins, Stop must not be called on the worker's own thread.
    life.Cancel();
    if (worker.joinable()) worker.join();
}

Status Updater::Status() const {
    // The functions of the Options are called here, before the lock: mu isn't recursive, so one
    // that called back into the Updater would block itself.
    updater::Status status{
        .CurrentVersion = options.Own.Version,
        .CanInstall = !options.Own.Bundle.empty(),
        .RunningTasks = options.RunningTasks(),
        .ReleaseURL = std::string(config::DownloadUrl),
        .Platform = std::string(config::ShippedSystem),
        .Channel = channel(),
        .Required = required(),
    };
    std::lock_guard lock(mu);
    status.State = enabled() ? state : state::Development;
    status.Error = errText;
    status.AutoInstall = automatic;
    status.InstallRequested = requested.has_value();
    // Optional fields are filled only from what is known, so before the first answer of the feed
    // there is no latest release.
    if (latest) status.Latest = {latest->Version, latest->Notes, latest->PublishedAt};
    if (latest && !latest->ReleaseURL.empty()) status.ReleaseURL = latest->ReleaseURL;
    if (state == state::Downloading) status.Progress = progress;
    if (checkedAt) status.CheckedAt = checkedAt->Local();
    if (restartAt) status.RestartAt = restartAt->Local();
    if (laterUntil > base::Time::Now()) status.LaterUntil = laterUntil.Local();
    return status;
}

void Updater::CheckNow() {
    options.OnManualCheck();
    std::lock_guard lock(mu);
    // A ready or running update keeps its state on the page, but the check is queued all the same.
    if (!isSettled(state)) enterLocked(state::Checking);
    queueCheckLocked(Check::Manual);
}

void Updater::RequestInstall(Install when) {
    if (!enabled()) return;
    std::lock_guard lock(mu);
    // Now is not weakened: Now followed by WhenIdle stays Now, while WhenIdle followed by Now
    // becomes Now.
    if (requested != Install::Now) requested = when;
    laterUntil = {};
    autoFailed.clear();
    if (!isSettled(state) && state != state::Checking) {
        enterLocked(state::Checking);
        queueCheckLocked(Check::Manual);
    }
    // Also needed when no check was queued: a ready update may now be due.
    wake.TryPush({});
}

void Updater::Later() {
    std::lock_guard lock(mu);
    requested.reset();
    restartAt.reset();
    laterUntil = base::Time::Now() + options.Times.Later;
}

base::Result<> Updater::SetAutoInstall(bool enabled) {
    // Stored first: if that fails, the function returns and the running setting stays as it was.
    if (options.Store) TRY(options.Store->ChangeSettings({.AutoUpdateEnabled = enabled}));
    AutoInstallChanged(enabled);
    return {};
}

void Updater::AutoInstallChanged(bool enabled) {
    std::lock_guard lock(mu);
    automatic = enabled;
    restartAt.reset();
    // Switching on looks for an update soon. Switching off stops a download, unless the user has
    // asked for the installation.
    if (enabled)
        queueCheckLocked(Check::Periodic);
    else if (!requested)
        cancelDownloadLocked();
}

void Updater::ChannelChanged() {
    std::lock_guard lock(mu);
    cancelDownloadLocked();
    // An installation under way keeps its release and its files; only the states after this line
    // start over.
    if (state == state::Installing || state == state::Development) return;
    // This release came from the former channel's feed.
    latest.reset();
    restartAt.reset();
    enterLocked(state::Checking);
    CleanupOldDownloads(options.Own);  // under the lock: the check that follows may begin a download
    queueCheckLocked(Check::Manual);
}

void Updater::RequirementChanged() {
    // Asked before locking, as it calls a function of the Options.
    if (!required()) return;
    std::lock_guard lock(mu);
    // A requirement ends the delay that Later granted.
    laterUntil = {};
    if (!isSettled(state)) queueCheckLocked(Check::Manual);
    wake.TryPush({});
}

bool Updater::enabled() const {
    // Reads only the options, which are fixed once constructed, so it may be called with or
    // without mu.
    return updatecheck::IsRelease(options.Own.Version) && !options.Own.Bundle.empty();
}

std::string Updater::channel() const { return updatecheck::NormalizeChannel(options.Channel()); }

std::optional<wenloconfig::Requirement> Updater::required() const {
    return enabled() ? options.Required() : std::nullopt;
}

void Updater::enterLocked(std::string_view next, std::string error) {
    // The caller holds mu. Without an error given, the former one is cleared, so it doesn't
    // outlive its state.
    state = next;
    errText = std::move(error);
}

void Updater::queueCheckLocked(Check kind) {
    if (!queued) queued = kind;
    // The queue has room for one entry, and one is enough: a worker that wakes finds the details
    // in the guarded fields.
    wake.TryPush({});
}

void Updater::cancelDownloadLocked() {
    if (!downloading) return;
    base::log::Info("cancelling ongoing update download");
    // The pointer is cleared along with the cancelling, so a second call returns at the test
    // above.
    std::exchange(downloading, nullptr)->Cancel();
}

}  // namespace updater
