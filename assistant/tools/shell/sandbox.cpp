/*
 * Turns sandbox rules into a profile text for macOS's sandbox. PlacesOf first settles which files
 * and folders may be written, with their links resolved, and SandboxProfile appends them to a
 * fixed start that denies whatever isn't named. A later rule overrides an earlier one there, so
 * the order of the appended lines carries meaning.
 */
#include "assistant/tools/shell/sandbox.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/tools/args/workspace.h"
#include "base/text.h"

namespace tools {
namespace {

// Reading is open everywhere, so Visible has to take it away again. The devices stay writable in
// both modes, or a plain "> /dev/null" would fail.
constexpr std::string_view profileStart = R"((version 1)
(deny default)
(allow file-read*)
(allow process-exec)
(allow process-fork)
(allow sysctl-read)
(allow mach-lookup)
(allow signal (target self))
(allow file-write-data (literal "/dev/null") (literal "/dev/stdout") (literal "/dev/stderr") (literal "/dev/tty"))
(allow file-ioctl (literal "/dev/tty") (literal "/dev/dtracehelper"))
)";

std::vector<std::string> temporaryDirs() {
    std::vector<std::string> folders;
    for (const auto& named :
         std::vector<std::string>{files::TemporaryFolder(), "/private/tmp", "/private/var/tmp"}) {
        const auto folder = CanonicalPath(named).value_or(named);
        // Two names can resolve to the same folder, which is then listed once.
        if (std::ranges::find(folders, folder) == folders.end()) folders.push_back(folder);
    }
    return folders;
}

std::string quoteSandboxPath(std::string_view path) {
    // Backslashes go first. For a"b the result is a\"b; the other way round, the backslash before
    // the quote would be doubled and the quote would end the string.
    return '"' + text::ReplaceAll(text::ReplaceAll(path, "\\", "\\\\"), "\"", "\\\"") + '"';
}

}  // namespace

base::Result<WritablePlaces> PlacesOf(const SandboxRules& rules) {
    WritablePlaces places;
    for (const auto& file : rules.Writable)
        if (!text::Trim(file).empty()) places.Files.push_back(CanonicalPath(file).value_or(file));
    if (rules.Mode == SandboxMode::WorkspaceWrites) {
        if (text::Trim(rules.Workspace).empty())
            return base::Error("workspace-write sandboxing needs a workspace");
        places.Folders = temporaryDirs();
        places.Folders.insert(places.Folders.begin(), TRY(CanonicalPath(rules.Workspace)));
    }
    if (!rules.Scratch.empty()) places.Folders.push_back(TRY(CanonicalPath(rules.Scratch)));
    return places;
}

base::Result<std::string> SandboxProfile(const SandboxRules& rules) {
    const auto places = TRY(PlacesOf(rules));
    std::string profile(profileStart);
    // The map's order puts /a before /a/b, so an allowed /a/b wins over a denied /a.
    for (const auto& [path, isVisible] : rules.Visible)
        profile += fmt::format("({} file-read-data (subpath {}))\n", isVisible ? "allow" : "deny",
                               quoteSandboxPath(path));
    for (const auto& file : places.Files)
        profile += fmt::format("(allow file-write* (literal {}))\n", quoteSandboxPath(file));
    for (const auto& folder : places.Folders)
        profile += fmt::format("(allow file-write* (subpath {}))\n", quoteSandboxPath(folder));
    return profile + "(deny network*)\n";
}

}  // namespace tools
