/*
 * Answers the update command in words and, where it can, passes the work on to the desktop
 * application. Update looks up the newest release and finds out whether this program lies inside
 * an application bundle. If both a newer release and a bundle are there, and more than a check is
 * wanted, it asks that application to install; otherwise it prints what updateMessage makes of the
 * result. Nothing is downloaded or replaced here.
 */
#include "cli/update.h"

#include <fmt/format.h>

#include "base/files/files.h"
#include "base/process/console.h"
#include "base/text.h"
#include "config/services.h"
#include "config/version.h"
#include "platform/system.h"

namespace cli {
namespace {

// Gives at most `count` lines and adds the ellipsis only when there are more: eight lines with a
// count of 8 come back whole, a ninth brings the mark.
std::string firstLines(std::string_view text, std::size_t count) {
    text = text::Trim(text);
    std::string out;
    for (const auto line : text::Split(text, "\n")) {
        if (count-- == 0) return out + "\n…";
        // An empty result means the first line, because the trimmed text can't begin with a blank
        // one.
        out.append(out.empty() ? "" : "\n").append(line);
    }
    return out;
}

std::string availableHeader(const std::string& installed, const updatecheck::Release& release) {
    auto out = fmt::format("Kovo Wenlo {} is available (you have {}).\n", release.Version, installed);
    // The blank line behind the notes sets them apart from the sentence that the callers print
    // next.
    if (!release.Notes.empty()) out += fmt::format("\n{}\n\n", firstLines(release.Notes, 8));
    return out;
}

std::string pageOf(const updatecheck::Release& release) {
    return release.ReleaseURL.empty() ? std::string(::config::DownloadUrl) : release.ReleaseURL;
}

}  // namespace

std::string updateDescription() {
    // The text is a format string, so a literal brace added to it has to be doubled.
    return fmt::format(R"(Check for a newer Kovo Wenlo and install it.

On a Mac, the Kovo Wenlo app downloads it and installs it as soon as no task
is running, the command line with it, and restarts by itself (as Install and
restart in Settings → Updates does). --check only says whether one is out.

On Windows the app updates itself (Settings → Updates); so does the Linux
app, as an AppImage, while its .deb says where to download the new one.
Installed on its own on Linux, update with:

    curl -fsSL {} | sh)",
                       ::config::InstallScriptUrl);
}

// Cuts the path behind ".app": "/Applications/X.app/Contents/MacOS/x" gives "/Applications/X.app".
// A path that can't be resolved is searched as it was given.
std::string appBundleOf(const std::string& path) {
    const auto resolved = files::Resolve(path).value_or(path);
    for (std::string_view inside : {".app/Contents/Resources/", ".app/Contents/MacOS/"})
        if (const auto at = resolved.find(inside); at != std::string::npos)
            return resolved.substr(0, at + std::string_view(".app").size());
    return {};
}

std::string updateMessage(const std::string& installed, const base::Result<updatecheck::Newest>& newest) {
    // Has to come first: for a development build Update makes no request, so `newest` says nothing
    // about releases.
    if (!updatecheck::IsRelease(installed))
        return fmt::format("This is a development build ({}); it does not check for updates.", installed);
    // Picked out before the general failure below, since having nothing published is no trouble
    // with the check itself.
    if (!newest && newest.error().Is(updatecheck::ErrNothingPublished))
        return "No update information is published yet.";
    if (!newest) return "Couldn't check for updates: " + newest.error().Text();
    if (newest->IsNewer)
        return fmt::format(
            "{}The Kovo Wenlo app installs it (Settings → Updates), and the command line with it.\n"
            "Without the app, download it from {}",
            availableHeader(installed, newest->Release), pageOf(newest->Release));
    return fmt::format("Kovo Wenlo {} is up to date.", installed);
}

void Update(base::Context& ctx, bool checkOnly) {
    // One limit of 30 seconds for the lookup and the request to the application together.
    base::Context limited(ctx, std::chrono::seconds(30));
    const auto& installed = ::config::Version();
    const std::string system(::config::ShippedSystem), processor(::config::ShippedProcessor);
    base::Result<updatecheck::Newest> newest{};
    // A development build leaves `newest` as it was created, and no request goes out.
    if (updatecheck::IsRelease(installed)) {
        updatecheck::Client feed;
        feed.UserAgent = fmt::format("kovowenlo/{} {}/{}", installed, system, processor);
        newest = feed.Latest(limited, installed, system, processor);
    }
    const auto own = platform::OwnPath();
    // When the program can't tell its own path, it counts as lying outside any application.
    const auto bundle = own ? appBundleOf(*own) : std::string();
    // Without a bundle there is nobody to hand the update to, so a newer release is then merely
    // reported, along with the page to download it from.
    const bool found = newest && newest->IsNewer && !bundle.empty();
    if (!found || checkOnly) {
        base::Print(stdout, "{}\n", updateMessage(installed, newest));
        // With a release found, this branch is reached just for a check, so the hint names the
        // command that goes further.
        if (found) base::Print(stdout, "\nRun `kovowenlo update` to install it.\n");
        return;
    }

    base::Print(stdout, "{}", availableHeader(installed, newest->Release));
    // Success means that the application was asked, not that the update is installed. On failure
    // the message names the two ways left to the person.
    if (auto asked = platform::HandToApplication(limited, bundle, "kovowenlo://update"); !asked)
        base::Print(stdout,
                    "Couldn't ask Kovo Wenlo to install it: {}\n"
                    "Open Kovo Wenlo and choose Settings → Updates, or download it from {}\n",
                    asked.error().Text(), pageOf(newest->Release));
    else
        base::Print(
            stdout,
            "Kovo Wenlo is downloading it, and installs it as soon as no task is running, the command line "
            "with it. The app restarts by itself; Settings → Updates shows where it stands.\n");
}

}  // namespace cli
