/*
 * Lists the programs inside application bundles, and names the testing browser's build for this
 * processor.
 */
#include "platform/browsers.h"

#include "base/files/files.h"

namespace platform {

std::vector<std::string> BrowserPlaces() {
    std::vector<std::string> places;
    for (const std::string name : {"Chromium", "Google Chrome", "Microsoft Edge", "Brave Browser"}) {
        const auto program = "/Applications/" + name + ".app/Contents/MacOS/" + name;
        places.push_back(program);
        // The path begins with a slash and so fits right behind the home folder, as in
        // /Users/me/Applications. Without a known home, only the shared place is listed.
        if (const auto home = files::Home()) places.push_back(*home + program);
    }
    return places;
}

BrowserRelease TestingBrowser() {
#ifdef __aarch64__
    const std::string platform = "mac-arm64";
#else
    const std::string platform = "mac-x64";
#endif
    return {platform,
            "chrome-" + platform + "/Google Chrome for Testing.app/Contents/MacOS/Google Chrome for Testing"};
}

}  // namespace platform
