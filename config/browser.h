// The surroundings of the private browser: where it lies, and the outside services that it uses.
#pragma once
#include <string>

#include "config/environment.h"
#include "config/home.h"

namespace config {

inline std::string BrowserProgram() { return QuotedVar("KOVOWENLO_BROWSER_PATH"); }  // empty: look for one

inline base::Result<std::string> BrowserFolder() {
    if (auto given = QuotedVar("KOVOWENLO_BROWSER_DIR"); !given.empty()) return given;
    return files::Join(TRY(HomeFolder()), "browser");
}

// Our own builds stay here whatever folder the profile has.
inline base::Result<std::string> BrowserBuildsFolder() {
    return files::Join(TRY(HomeFolder()), "browser/engine");
}

// The list of the testing browser's releases.
inline std::string BrowserManifest() {
    if (auto given = QuotedVar("KOVOWENLO_BROWSER_MANIFEST_URL"); !given.empty()) return given;
    return "https://googlechromelabs.github.io/chrome-for-testing/last-known-good-versions-with-downloads.json";
}

inline bool NoBrowserPrepare() {
    return Var("KOVOWENLO_NO_BROWSER_PREPARE") == "1";
}  // no download at the start
inline std::string FakeLocation() { return Var("KOVOWENLO_FAKE_LOCATION"); }  // "52.52, 13.40", for pages

inline std::string WebSearchPage() { return "https://www.google.com/search?q="; }  // the words follow

}  // namespace config
