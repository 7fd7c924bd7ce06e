// Both registrations are desktop entries: one among the applications, one among those that start at login.
#include <fmt/format.h>
#include <unistd.h>

#include "base/files/files.h"
#include "base/log.h"
#include "base/process/process.h"
#include "base/text.h"
#include "config/environment.h"
#include "desktop/cmd/app/placement.h"
#include "desktop/updater/bundle.h"

namespace app {
namespace {

// Both entries carry this one file name, each in its own folder, so Unregister finds them again
// without having kept anything.
const std::string entryName = std::string(updater::BundleIdentifier) + ".desktop";

// A value that does not begin with a slash, such as an empty or relative one, is passed over for
// `otherwise` below the home folder. With no home folder known, that is below the root.
std::string userFolder(const char* variable, std::string_view otherwise) {
    auto folder = config::QuotedVar(variable);
    return folder.starts_with('/') ? folder : files::Join(files::Home().value_or("/"), otherwise);
}

std::string loginEntry() { return userFolder("XDG_CONFIG_HOME", ".config") + "/autostart/" + entryName; }
std::string menuEntry() { return userFolder("XDG_DATA_HOME", ".local/share") + "/applications/" + entryName; }

// Backslashes go first: doubled after the newlines, they would also double the backslash that each
// newline has just been given.
std::string asValue(std::string_view plain) {
    return text::ReplaceAll(text::ReplaceAll(plain, "\\", "\\\\"), "\n", "\\n");
}

// Quoted only where it must be: xdg-open does not understand quotes.
std::string asCommandWord(std::string_view path) {
    // A single % starts a field code in Exec, so a folder named 100% has to be written 100%%. This
    // comes before the early return because unquoted words need it too.
    auto word = text::ReplaceAll(path, "%", "%%");
    if (word.find_first_of(" \t\n\"'\\><~|&;$*?#()`") == word.npos) return word;
    // The backslash leads the list, else it would double those put before the other three
    // characters.
    for (const std::string special : {"\\", "\"", "`", "$"})
        word = text::ReplaceAll(word, special, "\\" + special);
    // Exec is unescaped twice, first as a value and then as a quoted word, so it is escaped twice:
    // /a$b becomes "/a\\$b" in the file.
    return asValue('"' + word + '"');
}

// The argument goes in as it is, since %u must remain a field code, so callers may pass only words
// that need no escaping. The text ends with a newline so that registerScheme can append further
// keys to the same group.
std::string entryFor(const std::string& bundle, std::string_view argument) {
    return fmt::format("[Desktop Entry]\nType=Application\nName=Kovo Wenlo\nIcon={}\nExec={} {}\n",
                       asValue(bundle + "/Contents/Resources/kovowenlo.svg"),
                       asCommandWord(updater::ProgramOf(bundle)), argument);
}

base::Result<> registerLoginItem(const std::string& bundle) {
    const auto wanted = entryFor(bundle, "hidden");
    const auto present = files::ReadRegular(loginEntry(), 64u << 10).value_or("");
    // This comes before the comparison: an entry that was switched off differs from the wanted one
    // and would be overwritten, which would switch it on again. The leading newline keeps a
    // commented line such as #Hidden=true from matching.
    if (present.contains("\nHidden=true") || present.contains("\nX-GNOME-Autostart-enabled=false")) {
        base::log::Info("service is currently disabled and will not start at login");
        return {};
    }
    if (present == wanted) {
        base::log::Info("service is already enabled, no need to register again");
        return {};
    }
    base::log::Info("service not registered, registering now");
    return files::WriteAtomic(loginEntry(), wanted);
}

base::Result<> registerScheme(base::Context& parent, const std::string& bundle) {
    const std::string type = "x-scheme-handler/kovowenlo";
    const auto wanted = entryFor(bundle, "%u") + "Categories=Utility;\nMimeType=" + type + ";\n";
    if (files::ReadRegular(menuEntry(), 64u << 10).value_or("") == wanted) return {};
    base::Context ctx(parent, std::chrono::seconds(10));
    // xdg-mime keeps the default in a file in this folder, which a new home may not have yet.
    TRY(files::MakeFolders(userFolder("XDG_CONFIG_HOME", ".config")));
    const auto ended = TRY(base::Run(ctx, {.Arguments = {"xdg-mime", "default", entryName, type}}));
    // A failure leaves before the menu entry is written, so the next call finds no match and tries
    // again.
    if (ended.Status != 0) return base::Error("xdg-mime: " + std::string(text::Trim(ended.Errors)));
    return files::WriteAtomic(menuEntry(), wanted);  // last: it tells the next start that all is done
}

}  // namespace

base::Result<> LaunchApp(const std::string& bundle) {
    base::log::Info(fmt::format("Launching {} from PID={}", bundle, ::getpid()));
    return base::StartDetached({.Arguments = {updater::ProgramOf(bundle), "--take-over"}});
}

void TakeLoginPath() {}  // the session has it already

void Register(base::Context& ctx, const std::string& bundle) {
    // Each failure is only logged, so that a login item that cannot be written does not keep the
    // scheme from being registered.
    if (auto done = registerLoginItem(bundle); !done)
        base::log::Info(fmt::format("Failed to register {} as a login item: {}", bundle, done.error().Text()));
    if (auto done = registerScheme(ctx, bundle); !done)
        base::log::Warn("failed to register kovowenlo:// addresses", {{"error", done.error()}});
}

void Unregister() {
    // An entry that is not there counts as removed, so this may run twice or without any
    // registration.
    for (const auto& entry : {loginEntry(), menuEntry()})
        if (auto removed = files::Remove(entry); !removed && !removed.error().Is(base::ErrNotExist))
            base::log::Info("could not remove the login item: " + removed.error().Text());
}

}  // namespace app
