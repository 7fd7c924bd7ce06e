#include "assistant/tools/shell/private_places.h"

#include <algorithm>

#include "assistant/judged.h"
#include "assistant/permissions/policy.h"
#include "assistant/tools/shell/sandbox.h"
#include "base/files/files.h"
#include "base/files/folders.h"
#include "base/text.h"
#include "config/browser.h"
#include "config/home.h"
#include "config/support_folder.h"

namespace tools {
namespace {

// Large, and what the person keeps secret isn't put there.
constexpr std::string_view passedOver[] = {".git", "node_modules", "site-packages"};

// Each hidden place costs the sandbox a mount.
constexpr std::size_t mostOfOneFolder = 50;

using places = std::vector<std::string>;

bool namesCredentials(std::string_view folder, const files::Entry& entry) {
    const auto isSensitive = [](std::string_view path) {
        return assistant::IsSensitive(path, assistant::Risk::ReadOnly);
    };
    return isSensitive(entry.Name) || (files::Base(folder) == config::FolderName &&
                                       isSensitive(files::Join(config::FolderName, entry.Name)));
}

void findBelow(base::Context& ctx, const std::string& folder, const assistant::UnreadableFiles* unreadable,
               places& found) {
    const bool isHome = files::IsSame(folder, files::Home().value_or(""));
    for (const auto& entry : files::List(folder).value_or(std::vector<files::Entry>{})) {
        if (ctx.Cancelled()) return;
        // findInHome has what is secret there; caches can be huge
        if (isHome && (entry.Name.starts_with('.') || entry.Name == "Library")) continue;
        const auto path = files::Join(folder, entry.Name);
        if (path == "/proc" || path == "/sys") continue;  // endless, and not files
        // The rule "data/**" is for all of a folder, which is hidden as one.
        const bool isKept =
            unreadable &&
            (unreadable->Contains(path) ||
             (entry.IsFolder && !text::IsOneOf(entry.Name, passedOver) && unreadable->Contains(path + "/")));
        // `python -m venv .env` makes a folder of programs.
        if ((namesCredentials(folder, entry) || isKept) && !files::Exists(path + "/pyvenv.cfg"))
            found.push_back(path);
        else if (entry.IsFolder && !text::IsOneOf(entry.Name, passedOver))
            findBelow(ctx, path, unreadable, found);
    }
}

void findInHome(places& found) {
    const auto home = files::Home().value_or("/");
    for (const auto& entry : files::List(home).value_or(std::vector<files::Entry>{}))
        if (namesCredentials(home, entry)) found.push_back(files::Join(home, entry.Name));
    // Of our own folder only the files, and copies for undo: in its other folders lies what the agent works on.
    const auto own = config::HomeFolder().value_or("");
    for (const auto& place : assistant::KeysInHome())
        if (place != own) found.push_back(place);
    for (const auto& entry : files::List(own).value_or(std::vector<files::Entry>{}))
        // One that is being written has gone before the sandbox can hide it, and then nothing runs.
        if ((!entry.IsFolder && !entry.Name.ends_with(".tmp")) || namesCredentials(own, entry))
            found.push_back(files::Join(own, entry.Name));
    if (const auto browser = config::BrowserFolder()) found.push_back(*browser);
    found.push_back(config::SupportFolder());  // of all chats: what the person let one of them read, too
}

// The folder itself when there are many, or a link: what that leads to may be needed under its own name.
places filesOf(const std::string& folder) {
    places inside, waiting{folder};
    while (!waiting.empty()) {
        const auto next = std::move(waiting.back());
        waiting.pop_back();
        for (const auto& entry : files::List(next).value_or(std::vector<files::Entry>{})) {
            if (entry.IsLink || inside.size() + waiting.size() == mostOfOneFolder) return {folder};
            (entry.IsFolder ? waiting : inside).push_back(files::Join(next, entry.Name));
        }
    }
    return inside;
}

}  // namespace

base::Result<places> PrivatePlaces(base::Context& ctx, const assistant::ToolContext& at) {
    places found;
    findInHome(found);
    // What all chats' commands have printed: the person may have let one of them read a key.
    if (!at.Outputs.empty()) found.emplace_back(files::Folder(at.Outputs));
    const auto folder = files::Resolve(at.WorkingDir).value_or(at.WorkingDir);
    auto unreadable = at.Policy ? std::optional(at.Policy->Unreadable()) : std::nullopt;
    // Whoever works in ~/.dotfiles means what lies there.
    if (unreadable && unreadable->Contains(folder)) unreadable.reset();
    findBelow(ctx, folder, unreadable ? &*unreadable : nullptr, found);
    TRY(ctx.Check());

    auto named = places{at.WorkingDir, at.Shell()};
    if (const auto* judged = ctx.Get<assistant::Judged>())
        named.insert(named.end(), judged->Call->Paths.begin(), judged->Call->Paths.end());
    if (!at.Outputs.empty())  // shown all the same
        std::erase_if(named, [&](const auto& each) { return files::IsInside(at.Outputs, each); });
    std::erase_if(found, [&](std::string& path) {
        path = files::Resolve(path).value_or(path);
        return !files::Exists(path) || path.starts_with("/dev/") ||
               !SandboxReaches(std::string(files::Folder(path))) ||
               std::ranges::any_of(named, [&](const auto& each) { return files::IsInside(path, each); });
    });
    std::ranges::sort(found);
    found.erase(std::ranges::unique(found).begin(), found.end());
    return found;
}

places OneByOne(const places& hidden, const std::string& folder) {
    const auto top = files::Resolve(folder).value_or(folder);
    places all;
    for (const auto& each : hidden)
        std::ranges::copy(files::IsFolder(each) && files::IsInside(top, each) ? filesOf(each) : places{each},
                          std::back_inserter(all));
    return all;
}

}  // namespace tools
