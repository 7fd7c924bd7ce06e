/*
 * Finds the bundle that a program runs from, reads a bundle's version, and makes one script of the
 * commands that need an administrator. BundleOf first looks for an installed bundle with the very
 * same program file, then goes by the shape of the program's path; either answer counts only if
 * the bundle has a property list. These lookups report a failure as an empty string and not as an
 * error.
 */
#include "desktop/updater/bundle.h"

#include <fmt/format.h>
#include <plist/plist.h>
#include <sys/stat.h>
#include <sys/utsname.h>

#include "base/files/files.h"
#include "base/hold.h"
#include "base/log.h"
#include "base/text.h"

namespace updater {
namespace {

constexpr std::uint64_t largestPropertyList = 64u << 10;

// Two levels above "/a/b/c" is "/a".
std::string_view above(std::string_view path, int levels) {
    for (; levels > 0; levels--) path = files::Folder(path);
    return path;
}

// The system may run an installed application under another path.
std::string alreadyMoved(const std::string& program, const std::string& installed) {
    // stat() follows links, and device and inode together identify a file. So the program is
    // recognised under whatever path it was started, even through a link.
    struct stat own, other;
    if (::stat(program.c_str(), &own) != 0) {
        base::log::Warn("failed to stat running executable",
                        {{"path", program}, {"error", base::Error::System("stat", errno)}});
        return "";
    }
    const std::string folder(files::Folder(installed));
    for (const auto& entry : files::List(folder).value_or(std::vector<files::Entry>{})) {
        if (!entry.Name.starts_with("KovoWenlo") || !entry.Name.ends_with(".app")) continue;
        const auto bundle = files::Join(folder, entry.Name);
        if (::stat(ProgramOf(bundle).c_str(), &other) != 0)
            base::log::Debug("failed to stat installed app path", {{"path", bundle}});
        else if (own.st_dev == other.st_dev && own.st_ino == other.st_ino)
            return bundle;
    }
    return "";
}

std::string_view bundleAround(std::string_view program) {
    const auto isNamed = [&](int level, std::string_view name) {
        return files::Base(above(program, level)) == name;
    };
    // The helper lies four folders below Contents, so Contents is at level 5 and the bundle at 6.
    // The main program lies in Contents/MacOS, which puts the bundle at 3.
    if (isNamed(0, "UpdateHelper") && isNamed(5, "Contents")) return above(program, 6);
    if (isNamed(1, "MacOS") && isNamed(2, "Contents")) return above(program, 3);
    return "";
}

}  // namespace

std::string BundleOf(const std::string& program, const std::string& installed) {
    auto bundle = alreadyMoved(program, installed);
    // The view points into the cleaned path, a temporary; the assignment copies it before that is
    // gone.
    if (bundle.empty()) bundle = bundleAround(files::Clean(program));
    return !bundle.empty() && files::Exists(PropertyListOf(bundle)) ? bundle : "";
}

std::string ProgramOf(const std::string& bundle) { return bundle + "/Contents/MacOS/KovoWenlo"; }

std::string PropertyListOf(const std::string& bundle) { return bundle + "/Contents/Info.plist"; }

std::string BundleShortVersion(const std::string& bundle) {
    const auto bytes = files::ReadRegular(PropertyListOf(bundle), largestPropertyList);
    if (!bytes) return "";
    plist_t list = nullptr;
    // After a failed parse the list stays null. libplist then finds no item and no string type in
    // it, which gives the empty version.
    plist_from_memory(bytes->data(), static_cast<std::uint32_t>(bytes->size()), &list);
    const base::Hold freed([&] { plist_free(list); });
    const auto version = plist_dict_get_item(list, "CFBundleShortVersionString");
    // The pointer leads into the list, so the result is copied from it before `freed` runs.
    return plist_get_node_type(version) == PLIST_STRING ? plist_get_string_ptr(version, nullptr) : "";
}

std::string SystemDescription() {
    struct utsname system;
    if (::uname(&system) == 0) return fmt::format("{}/{}", system.sysname, system.release);
    base::log::Warn("unable to determine OS version", {{"error", base::Error::System("uname", errno)}});
    return "Darwin";
}

base::Result<> RunWithAuthorization(base::Context& ctx, Purpose purpose, const std::vector<Command>& commands) {
    std::vector<std::string> lines;
    // The words are copied, as quoting changes them. Quoted, a path with spaces stays one word,
    // and "&&" keeps a command from running after one that failed.
    for (auto words : commands) {
        for (auto& word : words) word = text::ShellQuote(word);
        lines.push_back(text::Join(words, " "));
    }
    return RunScriptWithAuthorization(ctx, purpose, text::Join(lines, " && "));
}

}  // namespace updater
