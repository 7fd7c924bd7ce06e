// What a chat's agent sees, for a page that polls: its browser page, the screen, or one application's window.
#pragma once
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "desktop/ui/computer/scopes.h"
#include "desktop/ui/http/call.h"

namespace browser {
class Host;
}

namespace ui {

// Safe to use from several threads. What it is given must outlive it.
class LiveViews {
public:
    LiveViews(browser::Host& host, screen::Computer& computer, ComputerScopes& scopes)
        : host(host), computer(computer), scopes(scopes) {}

    void StopBrowserView(std::string_view chatID);

    base::Result<> BrowserViewStartRoute(Call& call);
    base::Result<> BrowserViewFrameRoute(Call& call);
    base::Result<> BrowserViewClickRoute(Call& call);
    base::Result<> BrowserViewInputRoute(Call& call);
    base::Result<> BrowserViewStopRoute(Call& call);

private:
    class stream;
    base::Result<std::shared_ptr<stream>> streamOf(std::string_view chatID);

    browser::Host& host;
    screen::Computer& computer;
    ComputerScopes& scopes;

    // Guarded by mutex, which is not held while a stream ends.
    std::mutex mutex;
    std::map<std::string, std::shared_ptr<stream>> streams;
};

}  // namespace ui
