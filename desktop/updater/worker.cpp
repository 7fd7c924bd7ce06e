// The updater's own thread: it checks, downloads and installs, one after the other.
#include <fmt/format.h>

#include "base/log.h"
#include "config/version.h"
#include "desktop/updater/bundle.h"
#include "desktop/updater/updater.h"

namespace updater {
namespace {

using Clock = base::Context::Clock;

std::string checkError(const base::Error& error) {
    if (error.Is(updatecheck::ErrNothingPublished)) return "No update information is published yet.";
    if (error.Is(updatecheck::ErrNoDownload))
        return "The newest release has no download for this computer yet.";
    if (error.Is(updatecheck::ErrUnreachable))
        return "Couldn't reach the update server. Check your connection; Kovo Wenlo tries again every hour.";
    return "Couldn't check for updates: " + error.Text();
}

// Also used by install(), whose second verification can fail in the same way. The underlying error
// goes to the log, not into these texts.
std::string downloadError(const base::Error& error) {
    if (error.Is(ErrNotVerified))
        return "The download did not pass Kovo Wenlo's signature check, so it was deleted. Nothing was "
               "installed.";
    if (error.Is(ErrChecksum))
        return "The download was damaged on the way (its checksum did not match), so it was deleted. "
               "Nothing was installed.";
    return "Couldn't download the update. Kovo Wenlo tries again later.";
}

}  // namespace

// Checks, downloads and installs run one after the other on this thread, so they can't overlap.
// Other threads only share the fields guarded by mu, which is why the steps below let go of it
// during slow work and callbacks.
void Updater::run() {
    if (!life.Sleep(options.Times.FirstCheck)) return;
    base::log::Info("beginning update checker",
                    {{"interval", base::DurationText(options.Times.BetweenChecks)}, {"url", options.Feed}});
    // Before the first check: a check that fails leaves Ready alone, so an update downloaded in an
    // earlier run can be installed without the feed.
    adoptStaged();
    for (auto nextCheck = Clock::now(); !life.Cancelled();) {
        std::unique_lock lock(mu);
        const auto asked = std::exchange(queued, std::nullopt);
        // A restart that works ends this process. Being here after Times.Restart means that it did
        // not happen.
        if (state == state::Installing && installedAt &&
            base::Time::Now() - *installedAt >= options.Times.Restart)
            enterLocked(state::Failed,
                        "Kovo Wenlo was updated but did not restart. Quit it and open it again.");
        lock.unlock();

        // A check that was asked for doesn't move the timetable: with an interval of 60 minutes,
        // one asked for at minute 50 is still followed by the periodic one at minute 60. If both
        // fall together, one check serves for both, as the kind that was asked for.
        const bool due = Clock::now() >= nextCheck;
        if (asked || due) check(asked.value_or(Check::Periodic));
        if (due) nextCheck = Clock::now() + options.Times.BetweenChecks;
        if (const auto request = dueInstallation()) install(*request);

        base::Context tick(life, options.Times.Tick);
        (void)wake.Pop(tick);  // woken or not, it is time to look again
    }
    base::log::Debug("stopping background update checker");
}

void Updater::adoptStaged() {
    std::unique_lock lock(mu);
    const auto staged = StagedUpdate(options.Own);
    if (!staged) return;
    latest = staged->Release;
    enterLocked(state::Ready);
    lock.unlock();
    base::log::Info("update downloaded earlier is ready",
                    {{"version", staged->Release.Version}, {"file", staged->Archive}});
    options.OnReady(staged->Release.Version);
}

void Updater::check(Check kind) {
    std::unique_lock lock(mu);
    if (state == state::Installing) return;
    // Ready stays as it is while the feed is asked, so the finished download is not lost to a
    // failed check.
    if (state != state::Ready) enterLocked(state::Checking);
    // A manual check gives a version that failed another chance. Periodic ones keep the memory, or
    // a bad release would be downloaded again at each interval.
    if (kind == Check::Manual) {
        badVersion.clear();
        autoFailed.clear();
    }
    // The answer may take up to 30 seconds, during which others must still get at the state.
    lock.unlock();

    const net::Client http{.Transport = transport, .Timeout = std::chrono::seconds(30)};
    const updatecheck::Client feed{
        .URL = updatecheck::FeedURL(options.Feed, channel()),
        .HTTP = http,
        .UserAgent = fmt::format("kovowenlo/{} {} {} {}", options.Own.Version, config::ShippedProcessor,
                                 config::Runtime, SystemDescription()),
    };
    const auto newest = feed.Latest(life, options.Own.Version, config::ShippedSystem, config::ShippedProcessor);

    lock.lock();
    checkedAt = base::Time::Now();
    if (!newest) {
        base::log::Info("update check failed", {{"error", newest.error()}});
        if (state == state::Ready) return;
        enterLocked(state::Failed, checkError(newest.error()));
        // The request ends with the failure; otherwise a later periodic check that succeeds would
        // install long after the person asked.
        requested.reset();
    } else if (!newest->IsNewer) {
        enterLocked(state::UpToDate);
        latest.reset();
        requested.reset();
        restartAt.reset();
        // Also reached from Ready, when the feed has withdrawn the version that was downloaded;
        // its archive must go, or the next start would adopt it.
        CleanupOldDownloads(options.Own);
    } else {
        lock.unlock();
        offer(newest->Release);
    }
}

void Updater::offer(const updatecheck::Release& release) {
    const bool isRequired = required().has_value();
    std::unique_lock lock(mu);
    const auto staged = StagedUpdate(options.Own);
    // With 1.1.0 staged and 1.1.0 offered, nothing is downloaded again. If 1.2.0 is offered
    // instead, the staged 1.1.0 is deleted and the new release goes through the choices below.
    if (staged && staged->Release.Version == release.Version) {
        latest = staged->Release;
        state = state::Ready;
        return;
    }
    if (staged) CleanupOldDownloads(options.Own);
    latest = release;
    restartAt.reset();  // a notice was for the version before
    if (release.Version == badVersion) {
        state = state::Failed;
    } else if (automatic || requested || isRequired) {
        lock.unlock();
        download(release);
    } else {
        enterLocked(state::Available);
        lock.unlock();
        base::log::Info("update available", {{"version", release.Version}});
        options.OnAvailable(release.Version);
    }
}

void Updater::download(const updatecheck::Release& release) {
    // A context of its own lets the download be cancelled while the updater lives on.
    // `downloading` points to this local, so it may be used only under mu, and is cleared under mu
    // before the function returns.
    base::Context ctx(life);
    std::unique_lock lock(mu);
    downloading = &ctx;
    progress = {};
    enterLocked(state::Downloading);
    lock.unlock();

    auto done = Fetch(ctx, options.Own, {.Transport = transport}, release, [this](auto bytes, auto total) {
        std::lock_guard counting(mu);
        // 5 of 20 bytes give 5 * 100 / 20 = 25 percent. Without a known total the percentage stays
        // 0 instead of dividing by zero.
        progress = {bytes, total, total > 0 ? static_cast<int>(bytes * 100 / total) : 0};
    });
    if (done) done = verify(ctx, release.Version);

    lock.lock();
    downloading = nullptr;
    // Looked at before `done`, because a cancelled download also brings an error, and would be
    // shown as a failure.
    if (ctx.Cancelled()) {
        enterLocked(state::Available);
        requested.reset();
    } else if (!done) {
        base::log::Warn("update download failed", {{"version", release.Version}, {"error", done.error()}});
        enterLocked(state::Failed, downloadError(done.error()));
        requested.reset();
    } else {
        latest = release;  // a change of channel just before the download began has cleared it
        enterLocked(state::Ready);
        lock.unlock();
        base::log::Info("update downloaded and verified", {{"version", release.Version}});
        options.OnReady(release.Version);
    }
}

// What fails is deleted, and remembered.
base::Result<> Updater::verify(base::Context& ctx, const std::string& version) {
    // Takes mu itself further down, so callers must have released it.
    const auto verified = VerifyDownload(ctx, options.Own);
    if (verified) return {};
    TRY(ctx.Check());  // no fault of the download
    base::log::Warn("update failed verification; deleted", {{"version", version}, {"error", verified.error()}});
    CleanupOldDownloads(options.Own);
    std::lock_guard lock(mu);
    badVersion = version;
    return base::Error(ErrNotVerified, fmt::format("{}: {}", ErrNotVerified.Text, verified.error().Text()));
}

// Decides in each round whether to install now. The order of the tests is the order of precedence:
// running tasks, a person's request, a required update, and last the unattended install with its
// quiet time and notice.
std::optional<RestartRequest> Updater::dueInstallation() {
    // The callbacks are asked before mu is taken, so that they don't run under the lock.
    const bool busy = options.RunningTasks() > 0;
    const bool isRequired = required().has_value();
    const bool visible = options.WindowVisible();
    const auto now = base::Time::Now();

    std::lock_guard lock(mu);
    if (state != state::Ready) return std::nullopt;
    if (busy) {
        lastBusy = now;
        restartAt.reset();
        // An empty `requested` also differs from Now, so a running task holds back required and
        // unattended installs too.
        if (requested != Install::Now) return std::nullopt;
    }
    if (requested) return RestartRequest{.Interactive = true, .ShowWindow = true};
    const bool failedBefore = latest->Version == autoFailed;
    if (isRequired && !failedBefore) return RestartRequest{.ShowWindow = true};

    // With a quiet time of 10 minutes and a notice of 5, a last task seen at 12:00 lets the notice
    // begin at 12:10 and the install at 12:15. A task at 12:12 clears the notice, and both waits
    // start over.
    if (!automatic || now < laterUntil || now - lastBusy < options.Times.Quiet || failedBefore) {
        restartAt.reset();
        return std::nullopt;
    }
    // Set once and then kept; a new time in each round would push the install ahead of itself
    // forever.
    if (!restartAt) {
        restartAt = now + options.Times.Notice;
        base::log::Info("update installs by itself after a notice",
                        {{"version", latest->Version}, {"at", restartAt->Local().Text()}});
    }
    if (now < *restartAt) return std::nullopt;
    return RestartRequest{.ShowWindow = visible};
}

void Updater::install(RestartRequest request) {
    std::unique_lock lock(mu);
    const auto staged = StagedUpdate(options.Own);
    restartAt.reset();
    if (!staged) {
        enterLocked(state::UpToDate);
        requested.reset();
        return;
    }
    enterLocked(state::Installing);
    lock.unlock();

    const auto& version = staged->Release.Version;
    base::log::Info("installing update",
                    {{"version", version}, {"file", staged->Archive}, {"interactive", request.Interactive}});
    // Verified again, since the archive has lain on the disk since the download, perhaps since an
    // earlier run.
    auto done = verify(life, version);
    if (done)
        done = options.Restart ? options.Restart(life, request) : base::Error("this app cannot restart itself");

    lock.lock();
    // Used up whatever the outcome, or a failed install would be tried again at the next tick.
    requested.reset();
    if (done) {
        // The state stays Installing; run() measures from here whether the restart came.
        installedAt = base::Time::Now();
    } else if (done.error().Is(ErrNeedsPermission)) {
        autoFailed = version;
        enterLocked(state::Ready, "Installing needs your permission. Choose Install and restart.");
    } else if (done.error().Is(ErrNotVerified)) {
        enterLocked(state::Failed, downloadError(done.error()));
    } else {
        base::log::Error("update install failed", {{"version", version}, {"error", done.error()}});
        // The archive stays, so the next successful check that offers this version makes it Ready
        // again. autoFailed then keeps it from being installed unattended, while a request still
        // can.
        autoFailed = version;
        enterLocked(state::Failed, "Couldn't install the update: " + done.error().Text());
    }
}

}  // namespace updater
