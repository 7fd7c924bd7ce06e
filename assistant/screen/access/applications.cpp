#include "assistant/screen/access/applications.h"

#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <optional>

#include "assistant/screen/words/matching.h"
#include "assistant/screen/words/names.h"
#include "base/files/files.h"
#include "base/text.h"

namespace screen {
namespace {

bool isExactly(const RunningApp& running, std::string_view name, const std::string& normal) {
    const bool byFile = text::EqualFold(files::Base(running.Path), text::Trim(name));
    return byFile || NormalizeAppName(running.App.Name) == normal ||
           NormalizeAppName(BundleName(running.Path)) == normal ||
           text::EqualFold(running.App.Bundle, text::Trim(name));
}

std::vector<std::string> namesOf(const std::vector<RunningApp>& running) {
    std::vector<std::string> names;
    for (const auto& each : running) names.push_back(each.App.Name);
    return names;
}

// The first of those that are called so. None when they are called differently from each other.
std::optional<std::size_t> oneNamed(const std::vector<std::string>& names, std::string_view wanted) {
    const auto found = Named(names, wanted);
    const auto isAlike = [&](std::size_t at) { return names[at] == names[found.front()]; };
    if (found.empty() || !std::ranges::all_of(found, isAlike)) return std::nullopt;
    return found.front();
}

std::string pathOfNamed(const std::vector<Bundle>& bundles, std::string_view wanted) {
    std::vector<std::string> names;
    for (const auto& bundle : bundles) names.push_back(bundle.Name);
    const auto at = oneNamed(names, wanted);
    return at ? bundles[*at].Path : "";
}

base::Result<std::string> findPath(ApplicationsPort& applications, std::string_view name,
                                   const Catalogue& catalogue) {
    if (auto path = pathOfNamed(RunningBundles(applications), name); !path.empty()) return path;
    if (auto path = pathOfNamed(applications.Installed(), name); !path.empty()) return path;
    return catalogue(name);
}

}  // namespace

std::string BundleName(std::string_view path) {
    auto name = path.empty() ? path : files::Base(path);
    for (std::string_view ending : {".app", ".desktop"})
        if (name.ends_with(ending)) return std::string(name.substr(0, name.size() - ending.size()));
    return std::string(name);
}

std::vector<Bundle> RunningBundles(ApplicationsPort& applications) {
    std::vector<Bundle> bundles;
    for (const auto& running : applications.Running())
        if (const auto& path = running.Path; !path.empty())
            bundles.push_back({path.ends_with(".desktop") ? running.App.Name : BundleName(path), path});
    return bundles;
}

base::Result<AXApp> FindRunning(ApplicationsPort& applications, std::string_view name) {
    const auto normal = NormalizeAppName(name);
    if (normal.empty()) return base::Error("name the application");
    auto running = applications.Running();
    for (const auto& each : running)
        if (isExactly(each, name, normal)) return each.App;

    std::erase_if(running, [](const RunningApp& each) { return !each.Regular; });
    const auto names = namesOf(running);
    if (const auto at = oneNamed(names, name)) return running[*at].App;
    const auto near = Nearest(names, name);
    return base::Error(fmt::format("{} is not running; {}", text::Quote(name),
                                   near.empty()
                                       ? "open it with open_app (list_apps running=true lists what is open)"
                                       : "open it with open_app, or name what is: " + near));
}

bool RaiseApp(ApplicationsPort& applications, std::string_view name) {
    const auto app = FindRunning(applications, name);
    return app && applications.Raise(app->PID);
}

FrontApp Frontmost(ApplicationsPort& applications) {
    const int pid = applications.FrontPID();
    if (pid < 1) return {};
    for (const auto& each : applications.Running())
        if (each.App.PID == pid) return {each.App.Name, pid == ::getpid() || each.App.Bundle == OwnBundle};
    return {.IsSelf = pid == ::getpid()};
}

base::Result<std::string> OpenApplicationByName(base::Context& ctx, ApplicationsPort& applications,
                                                const std::string& name, Opening how,
                                                const Catalogue& catalogue) {
    if (applications.Open(ctx, OpenBy::Name, name, how)) return "";

    auto path = findPath(applications, name, catalogue);
    if (path) {
        auto opened = ctx.Cancelled() ? ctx.Check() : applications.Open(ctx, OpenBy::Path, *path, how);
        if (opened) return path;
        if (!opened.error().Is(base::ErrDeadline)) return opened.error();
        return opened.error().WithText(fmt::format("opening {} timed out", text::Quote(name)));
    }
    if (!path.error().Is(ErrNoApplications)) return path;
    if (name.contains('.') && !name.contains(' ') && applications.Open(ctx, OpenBy::Identifier, name, how))
        return "";
    return base::Error(
        fmt::format("no application named {} could be found. Use list_windows to see what is running, "
                    "or give the full path to the application",
                    text::Quote(name)));
}

}  // namespace screen
