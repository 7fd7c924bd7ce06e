// The running application: its engine, its server, its window and its menus, from their start to their end.
#pragma once
#include "desktop/cmd/app/arguments.h"
#include "desktop/cmd/app/instance.h"
#include "desktop/cmd/app/log.h"
#include "desktop/cmd/app/menus.h"
#include "desktop/cmd/app/updates.h"
#include "desktop/cmd/app/window.h"
#include "desktop/ui/server.h"

namespace ui {
class RunRegistry;
}

namespace app {

std::string ResourceFolder();

struct Start {
    app::Arguments Arguments;
    updater::Installation Own;
    std::string_view Page;
};

// For the main thread.
class Application {
public:
    // Cancelling `running` makes it quit.
    Application(base::Context& running, Log& log, Instance& instance, Start start);

    base::Result<> Run();  // until all has ended

private:
    base::Result<> startServices();
    void prepareStore();
    void startWatches();
    void every(std::chrono::seconds period, std::function<void()> look);
    void spawn(std::function<void()> work);
    void launched();
    void shutDown();

    Commands commands();
    void showStatusItem();
    void handleAddress(const std::string& address, bool fromSystem);
    void connect();
    void confirmQuit();
    int runningTasks();

    base::Context& running;
    Log& log;
    Instance& instance;
    const Start start;
    const std::string token;
    std::uint16_t port = 0;

    store::Store store;
    Updates updates;
    std::unique_ptr<ui::Server> server;
    const ui::RunRegistry* runs = nullptr;  // the server's, whose last requests still ask while it ends
    std::unique_ptr<Window> window;
    std::unique_ptr<native::StatusItem> statusItem;
    bool updateAvailable = false;
    bool confirming = false;

    base::Threads threads;  // end with `running`
    base::Context engineLife;
    std::jthread engine;
};

}  // namespace app
