/*
 * Gives the names of browsers to look for on $PATH, and the testing browser's build for the
 * processor this is compiled for.
 */
#include "platform/browsers.h"

namespace platform {

std::vector<std::string> BrowserPlaces() {
    return {"chromium",       "chromium-browser", "google-chrome", "google-chrome-stable",
            "microsoft-edge", "brave-browser"};
}

BrowserRelease TestingBrowser() {
#ifdef __aarch64__
    return {"linux-arm64", "chrome-linux-arm64/chrome"};
#else
    return {"linux64", "chrome-linux64/chrome"};
#endif
}

}  // namespace platform
