#include "assistant/prompt/scratch.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>

#include "base/files/files.h"
#include "base/files/folders.h"
#include "base/text.h"
#include "config/environment.h"
#include "config/home.h"

namespace assistant {
namespace {

constexpr std::chrono::days defaultAge{7};

struct usage {
    std::uint64_t Size = 0;
    base::Time Newest;  // a folder's own time says nothing of a file in it that is still being written
};

// No link is followed, and what can't be read adds nothing.
void measure(const std::string& path, usage& total) {
    const auto info = files::LStat(path);
    if (!info) return;
    total.Newest = std::max(total.Newest, info->Modified);
    if (!info->IsFolder) {
        total.Size += info->Size;
        return;
    }
    for (const auto& entry : files::List(path).value_or(std::vector<files::Entry>{}))
        measure(files::Join(path, entry.Name), total);
}

base::Result<> clean(base::Time cutOff, CleanedScratch& out) {
    const auto root = TRY(ScratchRoot());
    if (files::Base(root) != "sessions" || !root.contains(fmt::format("/{}/", config::FolderName)))
        return base::Error(fmt::format("refusing to clean {}: it is not the scratch root", text::Quote(root)));
    const auto entries = files::List(root);
    if (!entries && entries.error().Is(base::ErrNotExist)) return {};
    if (!entries) return entries.error();

    base::Result<> outcome;
    for (const auto& entry : *entries) {
        if (!entry.IsFolder) continue;
        const auto path = files::Join(root, entry.Name);
        usage used;
        measure(path, used);
        if (used.Newest.IsZero()) continue;
        if (used.Newest > cutOff) {
            out.Kept++;
            continue;
        }
        if (!files::IsInside(root, path) || files::IsSame(root, path))
            return base::Error(
                fmt::format("refusing to remove {}: it is outside the scratch root", text::Quote(path)));
        if (const auto removed = files::RemoveAll(path); !removed) {
            // The others go all the same: this one may be there for good.
            if (outcome) outcome = removed.error().Wrap("could not remove " + text::Quote(path));
            continue;
        }
        out.Removed.push_back(entry.Name);
        out.BytesFreed += used.Size;
    }
    return outcome;
}

// It is named in the person's language: "Schreibtisch", "Bureau". Desktops on Linux say where it lies.
std::string desktopFolder(const std::string& home) {
    static const RE2 setting(R"re((?m)^\s*XDG_DESKTOP_DIR="(\$HOME)?(/[^"]*)")re");
    const auto configured = config::QuotedVar("XDG_CONFIG_HOME");
    const auto folder = configured.empty() ? files::Join(home, ".config") : configured;
    const auto said = files::Read(files::Join(folder, "user-dirs.dirs"));
    std::string inHome, path;
    if (said && RE2::PartialMatch(*said, setting, &inHome, &path))
        return files::Clean(inHome.empty() ? path : home + path);
    return files::Join(home, "Desktop");
}

}  // namespace

base::Result<std::string> ScratchRoot() { return files::Join(TRY(config::HomeFolder()), "sessions"); }

CleanedScratch CleanScratch(std::chrono::seconds age) {
    if (age <= age.zero()) age = defaultAge;
    CleanedScratch out;
    if (const auto done = clean(base::Time::Now() + -age, out); !done) out.Error = done.error();
    return out;
}

std::string DefaultWorkspace() {
    const auto home = files::Home();
    if (!home) return files::Absolute(".").value_or(".");
    const auto desktop = desktopFolder(*home);
    return files::IsFolder(desktop) ? desktop : *home;
}

}  // namespace assistant
