// Keeps the application up to date: asks the release feed, downloads, verifies, and installs when it may. Begin
// with Updater::Start.
#pragma once
#include <thread>

#include "base/queue.h"
#include "desktop/updater/install.h"
#include "desktop/updater/status.h"

namespace store {
class Store;
}

namespace updater {

struct Times {
    using Duration = std::chrono::milliseconds;
    Duration FirstCheck = std::chrono::seconds(3);
    Duration BetweenChecks = std::chrono::hours(1);
    Duration Tick = std::chrono::seconds(2);     // how often a ready update asks whether it may be installed
    Duration Quiet = std::chrono::seconds(120);  // without a run, before the notice begins
    Duration Notice = std::chrono::seconds(60);
    Duration Later = std::chrono::hours(4);
    Duration Restart = std::chrono::seconds(90);  // by then the new version should have ended this one
};

// The functions are called without a lock, from any thread.
struct Options {
    Installation Own;
    store::Store* Store = nullptr;  // keeps whether updates install by themselves; none: they don't
    std::string Feed = updatecheck::URL();
    updater::Times Times{};

    std::function<int()> RunningTasks = [] { return 0; };
    // Installs the staged update and starts the new version.
    std::function<base::Result<>(base::Context&, RestartRequest)> Restart{};
    std::function<bool()> WindowVisible = [] { return false; };
    std::function<void(const std::string& version)> OnReady = [](const auto&) {};
    std::function<void(const std::string& version)> OnAvailable = [](const auto&) {};  // and not downloaded
    std::function<std::string()> Channel = [] { return "stable"; };
    std::function<std::optional<wenloconfig::Requirement>()> Required = [] { return std::nullopt; };
    std::function<void()> OnManualCheck = [] {};
};

enum class Install { WhenIdle, Now };  // Now: also while runs are going

// Safe to use from several threads, also before Start. It does nothing unless a release runs from a bundle.
class Updater {
public:
    explicit Updater(Options options);
    ~Updater() { Stop(); }

    void Start();  // more calls do nothing
    void Stop();   // for good; waits until no function of the Options is called by the updater's own thread

    updater::Status Status() const;

    void CheckNow();
    void RequestInstall(Install when);
    void Later();
    base::Result<> SetAutoInstall(bool enabled);  // stores it too
    void AutoInstallChanged(bool enabled);
    void ChannelChanged();
    void RequirementChanged();

private:
    enum class Check { Periodic, Manual };  // a manual one forgets what has failed

    bool enabled() const;
    std::string channel() const;
    std::optional<wenloconfig::Requirement> required() const;
    void enterLocked(std::string_view next, std::string error = "");
    void queueCheckLocked(Check kind);
    void cancelDownloadLocked();

    // worker.cpp
    void run();
    void adoptStaged();
    void check(Check kind);
    void offer(const updatecheck::Release& release);
    void download(const updatecheck::Release& release);
    base::Result<> verify(base::Context& ctx, const std::string& version);
    std::optional<RestartRequest> dueInstallation();
    void install(RestartRequest request);

    // Fixed once constructed.
    const Options options;
    const std::shared_ptr<net::Transport> transport;

    base::Context life;
    base::Queue<std::monostate> wake{1};

    // Guarded by mu.
    mutable std::mutex mu;
    bool started = false;
    std::string_view state = state::Idle;
    std::string errText;
    std::optional<updatecheck::Release> latest;
    Progress progress;
    bool automatic = false;
    std::optional<Install> requested;
    std::optional<Check> queued;
    std::optional<base::Time> checkedAt, restartAt, installedAt;
    base::Time laterUntil, lastBusy;
    std::string badVersion;  // failed its verification: not downloaded again
    std::string autoFailed;  // failed to install: not tried again unasked
    base::Context* downloading = nullptr;

    std::jthread worker;
};

}  // namespace updater
