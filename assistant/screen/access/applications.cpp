#include "assistant/screen/access/applications.h"

#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>

#include "assistant/screen/words/matching.h"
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

std::string runningApplicationPath(ApplicationsPort& applications, const std::string& normal) {
    for (const auto& bundle : RunningBundles(applications))
        if (NormalizeAppName(bundle.Name).contains(normal)) return bundle.Path;
    return "";
}

std::string resolveApplicationPath(ApplicationsPort& applications, const std::string& normal) {
    std::string partial;
    for (const auto& bundle : applications.Installed()) {
        const auto name = NormalizeAppName(bundle.Name);
        if (name == normal) return bundle.Path;
        if (partial.empty() && name.contains(normal)) partial = bundle.Path;
    }
    return partial;
}

base::Result<std::string> findPath(ApplicationsPort& applications, std::string_view name,
                                   const Catalogue& catalogue) {
    if (const auto normal = NormalizeAppName(name); !normal.empty()) {
        if (auto path = runningApplicationPath(applications, normal); !path.empty()) return path;
        if (auto path = resolveApplicationPath(applications, normal); !path.empty()) return path;
    }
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

    std::erase_if(running, [&](const RunningApp& each) {
        return !each.Regular || !NormalizeAppName(each.App.Name).contains(normal);
    });
    if (running.size() == 1) return running.front().App;
    if (running.empty())
        return base::Error(
            text::Quote(name) +
            " is not running; open it with open_app (list_apps running=true lists what is open)");
    std::vector<std::string> names;
    for (const auto& each : running) names.push_back(text::Quote(each.App.Name));
    return base::Error(
        fmt::format("{} matches {}; use the exact name", text::Quote(name), text::Join(names, ", ")));
}

int FirstNamed(const std::vector<RunningApp>& running, std::string_view name) {
    const auto wanted = text::Lower(name);
    if (wanted.empty()) return 0;
    for (const auto& each : running)
        if (text::Lower(each.App.Name) == wanted) return each.App.PID;
    for (const auto& each : running)
        if (text::Lower(each.App.Name).contains(wanted)) return each.App.PID;
    return 0;
}

bool RaiseApp(ApplicationsPort& applications, std::string_view name) {
    const int pid = FirstNamed(applications.Running(), name);
    return pid > 0 && applications.Raise(pid);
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
