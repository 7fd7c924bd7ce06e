// The application's side of updates: the updater and the remote configuration, their notices, and the restart.
#pragma once
#include "desktop/store/store.h"
#include "desktop/updater/updater.h"

namespace app {

struct UpdatesOptions {
    updater::Installation Own;
    // From any thread.
    std::function<int()> RunningTasks;
    std::function<bool()> WindowVisible;
    // On the main thread.
    std::function<void()> ShowMenuItems;
    std::function<void(const std::string& path)> Open;
};

class Updates {
public:
    Updates(store::Store& store, UpdatesOptions options);
    ~Updates() { Updater.Stop(); }

    void Start();
    void StartUpdate();  // "Restart to update"; on the main thread
    // For a start that nobody is waiting for. True: the new version is starting, and this one should quit.
    bool InstallAtStart(base::Context& ctx, bool fastStartup);

private:
    enum class Notice { Available, Ready };
    updater::Options updaterOptions();
    wenloconfig::WatcherOptions watcherOptions();
    void updateAvailable();
    void notify(const std::string& version, Notice kind);
    bool installsByItself();
    base::Result<> restartIntoUpdate(base::Context& ctx, updater::RestartRequest request);
    void adoptDefaultChannel(const wenloconfig::Config& config);

    store::Store& store;
    const UpdatesOptions options;
    std::mutex installing;  // the start and the updater may both want to

public:
    // Last: their threads use all the others.
    updater::Updater Updater{updaterOptions()};
    wenloconfig::Watcher Watcher{watcherOptions()};
};

}  // namespace app
