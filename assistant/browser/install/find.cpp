#include "assistant/browser/install/find.h"

#include "assistant/browser/install/builds.h"
#include "base/process/process.h"
#include "config/browser.h"
#include "platform/browsers.h"

namespace browser {

base::Result<std::string> FindBrowser(base::Context& ctx, Builds* builds) {
    if (const auto given = config::BrowserProgram(); !given.empty())
        return TRY(base::FindProgram(given), "KOVOWENLO_BROWSER_PATH");
    if (auto own = builds ? builds->Program() : ""; !own.empty()) return own;
    for (const auto& place : platform::BrowserPlaces())
        if (auto found = base::FindProgram(place); found && files::Exists(*found)) return found;

    const std::string advice =
        "install Chromium, Chrome, Edge or Brave, or name one with KOVOWENLO_BROWSER_PATH";
    if (!builds) return base::Error("there is no browser: " + advice);
    const auto downloaded = builds->Await(ctx);
    if (downloaded || ctx.Cancelled()) return downloaded;
    return base::Error("there is no browser, and none could be downloaded (" + downloaded.error().Text() +
                       "): " + advice);
}

}  // namespace browser
