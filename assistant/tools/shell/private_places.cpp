#include "assistant/tools/shell/private_places.h"

#include <algorithm>

#include "assistant/judged.h"
#include "assistant/permissions/policy.h"
#include "assistant/tools/shell/sandbox.h"
#include "base/files/files.h"
#include "base/files/folders.h"
#include "base/text.h"
#include "config/home.h"

namespace tools {
namespace {

using assistant::Privacy;
using assistant::PrivateFiles;

// Large, and what the person keeps secret isn't put there.
constexpr std::string_view passedOver[] = {".git", "node_modules", "site-packages"};

// Each hidden place costs the sandbox a mount: 300 take a tenth of a second, 1000 one or more, and from some
// three thousand on it refuses them.
constexpr std::size_t mostHidden = 300;
constexpr std::size_t mostOfOneFolder = 50;
// A rule can be for a whole disk.
constexpr std::size_t mostOutside = 100'000;

using places = std::vector<std::string>;

std::vector<files::Entry> entriesOf(const std::string& folder) {
    return files::List(folder).value_or(std::vector<files::Entry>{});
}

struct finder {
    base::Context& Ctx;
    const PrivateFiles& Private;
    const std::string Home = files::Home().value_or("/");
    places Found{};
    std::size_t Left = mostOutside;  // entries that may still be looked at

    void LookAt(const std::string& path, bool isFolder) {
        if (Ctx.Cancelled() || Left == 0 || path == "/proc" || path == "/sys")
            return;  // endless, and not files
        Left--;
        if (Private.OfEntry(path) == Privacy::Private || (isFolder && Private.KeepsAllIn(path)))
            Found.push_back(path);
        else if (isFolder)
            LookInto(path);
    }
    void LookInto(const std::string& folder) {
        // Of the home folder's caches, which can be huge, it is known where the secrets lie.
        const bool isHome = files::IsSame(folder, Home);
        for (const auto& entry : entriesOf(folder)) {
            const bool isLarge = text::IsOneOf(entry.Name, passedOver) ||
                                 (isHome && (entry.Name.starts_with('.') || entry.Name == "Library"));
            LookAt((folder == "/" ? "" : folder) + "/" + entry.Name, entry.IsFolder && !isLarge);
        }
    }
};

// The folder itself when there are many, or a link: what that leads to may be needed under its own name.
places filesOf(const std::string& folder) {
    places inside, waiting{folder};
    while (!waiting.empty()) {
        const auto next = std::move(waiting.back());
        waiting.pop_back();
        for (const auto& entry : entriesOf(next)) {
            if (entry.IsLink || inside.size() + waiting.size() == mostOfOneFolder) return {folder};
            (entry.IsFolder ? waiting : inside).push_back(files::Join(next, entry.Name));
        }
    }
    return inside;
}

// Without links, and where the sandbox can cover it.
std::optional<std::string> coverable(const std::string& path) {
    const auto real = files::Resolve(path).value_or(path);
    if (!files::Exists(real) || real.starts_with("/dev/") || !SandboxReaches(std::string(files::Folder(real))))
        return std::nullopt;
    return real;
}

}  // namespace

PrivateFiles PrivateFilesAt(const assistant::ToolContext& at) {
    return at.Policy ? at.Policy->Private()
                     : assistant::Policy(assistant::Mode::Default, at.WorkingDir).Private();
}

base::Result<std::map<std::string, bool>> VisiblePlaces(base::Context& ctx, const assistant::ToolContext& at) {
    const auto privateFiles = PrivateFilesAt(at);
    const auto folder = files::Resolve(at.WorkingDir).value_or(at.WorkingDir);
    finder all{ctx, privateFiles};
    for (const auto& entry : entriesOf(all.Home)) all.LookAt(files::Join(all.Home, entry.Name), false);
    for (const auto& place : privateFiles.Places)
        if (!files::IsInside(folder, place) || privateFiles.Of(place) != Privacy::Open)
            all.LookAt(place, files::IsFolder(place));
    const bool lookedAtAll = all.Left > 0;
    all.Left = SIZE_MAX;
    all.LookInto(folder);
    TRY(ctx.Check());

    std::map<std::string, bool> visible;
    for (const auto& found : all.Found) {
        const auto real = coverable(found);
        if (!real) continue;
        const bool isProjects = files::IsFolder(*real) && files::IsInside(folder, *real) &&
                                !files::IsSame(std::string(files::Folder(*real)), all.Home);
        for (auto& each : isProjects ? filesOf(*real) : places{*real})
            if (at.Outputs.empty() || !files::IsInside(at.Outputs, each)) visible[std::move(each)] = false;
    }

    places shown{folder, at.Shell(), at.Outputs};
    if (const auto* judged = ctx.Get<assistant::Judged>())
        shown.insert(shown.end(), judged->Call->Paths.begin(), judged->Call->Paths.end());
    // Skills bring programs.
    const auto own = config::HomeFolder().value_or("");
    for (const auto& entry : entriesOf(own))
        if (const auto path = files::Join(own, entry.Name); privateFiles.OfEntry(path) == Privacy::Open)
            shown.push_back(path);
    for (const auto& each : shown) {
        const auto real = each.empty() ? std::nullopt : coverable(each);
        const auto covers = [&](const auto& place) {
            return !place.second && files::IsInside(place.first, *real);
        };
        if (real && std::ranges::any_of(visible, covers)) visible[*real] = true;
    }
    if (!lookedAtAll || visible.size() > mostHidden || visible.contains("/"))
        return base::Error(
            "not run: more files here are named like credentials, or kept from you by a rule, than the sandbox "
            "can hide. Call it with \"sandbox\": false, and the user is asked");
    return visible;
}

}  // namespace tools
