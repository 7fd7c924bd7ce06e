// The server behind the application's window. routes.cpp lists all that it answers, rooms.h who answers.
#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "assistant/browser/tab/location.h"
#include "assistant/screen/ports/ports.h"
#include "internal/wenloconfig/wenloconfig.h"
#include "net/server/server.h"

namespace store {
class Store;
}

namespace updater {
class Updater;
}

namespace ui {

struct Rooms;

// What it points to must outlive the Server.
struct ServerOptions {
    std::string Token;      // that the window's cookie carries; the server never sends it
    bool Dev = false;       // every request is let in
    std::string_view Page;  // the built page, as a tar archive

    // Asked at every request; may be absent.
    std::function<std::optional<wenloconfig::Requirement>()> UpdateRequired;
    updater::Updater* Updater = nullptr;
    screen::Ports Screen;            // all of them must be set
    browser::Locator Locate;         // for pages that may know where this computer is; may be absent
    std::function<void()> Relaunch;  // starts a new copy of the application; may be absent

    std::vector<std::string> BrowserFlags;  // for tests
};

class Server {
public:
    Server(store::Store& store, ServerOptions options);
    ~Server();  // ends every request and run, and waits for them

    // Starts the work in the background and answers on `listener` from now on. Once.
    base::Result<> Serve(net::Listener listener);

    // Before quitting: stops every run, and gives them `grace` together to store what they have. False when one
    // is still going; then the destructor would wait for it.
    bool StopRuns(std::chrono::milliseconds grace);

    void PrepareBrowser();  // installs or updates our own build of it, in the background
    void StopBrowser();     // saves its tabs and cookies first

    ui::Rooms& Rooms() { return *rooms; }

private:
    const std::unique_ptr<ui::Rooms> rooms;
    std::unique_ptr<net::Server> http;  // last: its handlers use the rooms
};

}  // namespace ui
