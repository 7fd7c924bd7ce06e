// Runs that start without the person: by a schedule, a webhook or a watched folder. Begin with Automations;
// scheduler.h decides when, unattended_run.h does the run, schedule_routes.h answers the page.
#pragma once
#include <atomic>

#include "desktop/ui/automations/folder_watcher.h"
#include "desktop/ui/automations/unattended_run.h"
#include "desktop/ui/automations/webhooks.h"

namespace assistant {
enum class Mode;
}
namespace tools {
class CronStore;
}

namespace ui {

// The chat whose agent sets automations up. They get its model, folder and mode.
struct CronChat {
    std::string ChatID, Model, Workspace;
    std::function<assistant::Mode()> Mode;
};

// Safe to use from several threads.
class Automations {
public:
    explicit Automations(UnattendedRunner runner);
    ~Automations() { Quit(); }

    void Start();
    void Quit();  // stops the runs and starts no more; does not wait

    // A run in the window has begun or ended: the person is not idle, and its chat may be free again.
    void NoteActivity();
    std::shared_ptr<tools::CronStore> CronStoreFor(CronChat chat);  // must not outlive this

    // One run in a new chat, outside the scheduler and its limits. Gives its id.
    base::Result<std::string> StartTriggeredTask(std::string_view workspace, std::string model,
                                                 std::string prompt);

    // For the chat list.
    std::vector<std::string> NewestRunChats();  // of the automations whose every run has its own
    std::vector<std::string> RunChats();
    std::map<std::string, base::Time> NextRunByChat();

private:
    const UnattendedRunner runner;
    std::atomic<std::int64_t> lastActivity = base::Time::Now().UnixSeconds();

public:
    ui::Scheduler Scheduler;
    FolderWatcher Folders;
    Webhooks Hooks;

private:
    base::Context oneOffs;
    base::Threads oneOffRuns;
};

}  // namespace ui
