// The window's Browser panel: its socket, and the routes beside it.
#pragma once
#include "desktop/ui/http/call.h"

namespace browser {
class Host;
}

namespace ui {

// Safe to use from several threads.
struct BrowserPanel {
    browser::Host& Host;

    base::Result<> HandleBrowserSocket(Call& call) const;
    base::Result<> BrowserFaviconRoute(Call& call) const;
    base::Result<> BrowserRevealRoute(Call& call) const;
};

}  // namespace ui
