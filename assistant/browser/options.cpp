// In a file of its own: a program that never calls this does not load the library for archives.
#include "assistant/browser/host.h"
#include "assistant/browser/install/builds.h"
#include "config/browser.h"

namespace browser {

HostOptions DefaultOptions() {
    // Without a home folder the first start fails, and says why.
    const std::string nowhere = "/dev/null/no home folder";
    return {.Folder = config::BrowserFolder().value_or(nowhere),
            .DownloadsFolder = files::Join(files::Home().value_or(nowhere), "Downloads"),
            .Builds = NewBuilds(config::BrowserBuildsFolder().value_or(nowhere), config::BrowserManifest())};
}

}  // namespace browser
