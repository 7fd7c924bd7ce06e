// Browsers of the Chromium family on this system.
#pragma once
#include <string>
#include <vector>

namespace platform {

// Where one may be installed, best first: paths, and names to look for on $PATH.
std::vector<std::string> BrowserPlaces();

// The testing browser's release for this system.
struct BrowserRelease {
    std::string Platform;  // as its manifest calls it
    std::string Program;   // within its archive
};
BrowserRelease TestingBrowser();

}  // namespace platform
