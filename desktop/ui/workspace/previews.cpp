#include "desktop/ui/workspace/previews.h"

#include <algorithm>

#include "base/files/folders.h"
#include "base/text.h"
#include "desktop/ui/http/asked.h"
#include "desktop/ui/workspace/confine.h"
#include "desktop/ui/workspace/walk.h"
#include "internal/browser/browser.h"
#include "net/conventions.h"
#include "net/url.h"

namespace ui {
namespace {

constexpr std::size_t mostSites = 32;
constexpr std::chrono::hours unusedFor{12};
constexpr std::chrono::milliseconds timeToLook{250};
constexpr WalkLimits watched{.Files = 3000, .Levels = 4};

std::string entryOf(const std::string& workspace, std::string_view path) {
    if (path.starts_with('/')) return WithinWorkspace(workspace, path).value_or(std::string(path));
    if (!path.empty()) return std::string(path);
    for (const auto* name : {"index.html", "index.htm"})
        if (files::Exists(files::Join(workspace, name))) return name;
    return {};
}

bool isLocalServer(std::string_view address) {
    const auto url = net::Url::Parse(address);
    return url && url->Scheme == "http" && url->User.empty() && net::IsLoopbackHost(url->HostName());
}

}  // namespace

base::Result<std::shared_ptr<PreviewSite>> PreviewRegistry::Open(const std::string& workspace, base::Time now) {
    sites unused;  // before the lock, so that it is not held while their requests end
    std::lock_guard lock(mutex);
    unused = takeUnusedLocked(now);
    auto known = std::ranges::find(open, workspace, &PreviewSite::Workspace);
    if (known == open.end()) {
        if (open.size() >= mostSites) {
            const auto oldest = std::ranges::min_element(open, {}, &PreviewSite::Touched);
            unused.push_back(std::move(*oldest));
            open.erase(oldest);
        }
        auto& port = ports[workspace];
        open.push_back(TRY(PreviewSite::Open(workspace, port)));
        port = open.back()->Port();
        known = std::prev(open.end());
    }
    (*known)->Touch(now);
    return *known;
}

std::shared_ptr<PreviewSite> PreviewRegistry::Find(std::string_view id, base::Time now) {
    sites unused;
    std::lock_guard lock(mutex);
    unused = takeUnusedLocked(now);
    const auto known = std::ranges::find(open, id, &PreviewSite::ID);
    if (known == open.end()) return nullptr;
    (*known)->Touch(now);
    return *known;
}

PreviewRegistry::sites PreviewRegistry::takeUnusedLocked(base::Time now) {
    const auto unused = std::ranges::stable_partition(
        open, [&](const auto& site) { return now - site->Touched() <= unusedFor; });
    sites taken(std::make_move_iterator(unused.begin()), std::make_move_iterator(unused.end()));
    open.erase(unused.begin(), unused.end());
    return taken;
}

base::Result<> Previews::PreviewOpenRoute(Call& call) {
    const auto asked = TRY(Asked<PreviewRequest>(call, 8192));
    const auto given = text::Trim(asked.Workspace);
    const auto workspace = files::Absolute(given);
    // An empty one would be this program's own folder, which is "/" for an application.
    if (!workspace || given.empty()) return PlainRefusal(400, "workspace is not a usable path");
    if (!files::IsFolder(*workspace)) return PlainRefusal(400, asked.Workspace + " is not a directory");

    const auto site = TRY(registry.Open(*workspace));
    const auto entry = entryOf(*workspace, text::Trim(asked.Path));
    return call.Answer(PreviewResponse{site->ID, site->Show(entry), entry, *workspace});
}

base::Result<> Previews::PreviewStatRoute(Call& call) {
    const auto site = registry.Find(call.TrimmedQuery("id"));
    if (!site) return PlainRefusal(404, "this preview has expired");
    const auto path = WithinWorkspace(site->Workspace, call.TrimmedQuery("path")).value_or(".");
    const auto folder = files::Join(site->Workspace, files::Folder(path));

    PreviewStamp stamp{.LacksWeb = site->LacksWeb(path)};
    if (files::IsInside(site->Workspace, folder)) {
        base::Context limited(call.Ctx, timeToLook);
        stamp.Files = WalkFiles(limited, folder, watched, [&](const std::string&, const files::Info& info) {
            stamp.Modified = std::max(stamp.Modified, info.Modified);
        });
    }
    return call.Answer(stamp);
}

base::Result<> PreviewOpenExternalRoute(Call& call) {
    const auto address = TRY(Asked<PreviewExternalRequest>(call, 4096)).URL;
    if (!isLocalServer(address)) return PlainRefusal(400, "only preview URLs can be opened");
    TRY(OrRefuse(500, browser::Open(address)));
    return call.Answer(PreviewExternalResponse{address});
}

}  // namespace ui
