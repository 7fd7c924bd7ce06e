#include "assistant/screen/apps/catalogue.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>

#include "assistant/screen/access/applications.h"
#include "assistant/screen/words/matching.h"
#include "base/text.h"

namespace screen {
namespace {

constexpr std::string_view helperEndings[] = {
    ".appex", "Agent", "Helper", "Service", "Extension", "UIServer", "NotificationManager", "Assistant Setup",
};

// A Mac tells its helpers from applications only by their names. Desktop entries say it themselves.
bool isUserApplication(const Bundle& bundle) {
    if (!bundle.Path.ends_with(".app")) return bundle.Path.ends_with(".desktop");
    const auto stem = BundleName(bundle.Path);
    if (std::ranges::any_of(helperEndings, [&](auto ending) { return stem.ends_with(ending); })) return false;
    return stem.contains(' ') || stem.contains('-') || text::Lower(stem) != stem;
}

std::string appInitials(std::string name) {
    std::ranges::replace_if(
        name, [](char c) { return c == '-' || c == '_' || c == '.'; }, ' ');
    std::string initials;
    for (const auto word : text::Split(name, " ")) initials += NormalizeAppName(word).substr(0, 1);
    return initials;
}

}  // namespace

base::Result<std::vector<Application>> Applications(ApplicationsPort& port) {
    std::vector<Application> all;
    std::set<std::string> listed;
    const auto add = [&](const std::vector<Bundle>& bundles, bool running) {
        for (const auto& bundle : bundles)
            if (isUserApplication(bundle) && listed.insert(bundle.Path).second)
                all.push_back({bundle.Name, bundle.Path, running});
    };
    add(RunningBundles(port), true);
    add(port.Installed(), false);
    // Without a desktop entry, as many written in Java are, one can be worked but not opened.
    for (const auto& running : port.Running())
        if (running.Regular && running.Path.empty() && listed.insert(running.App.Name).second)
            all.push_back({running.App.Name, "", true});
    if (all.empty()) return ErrNoApplications;
    std::ranges::stable_sort(
        all, {}, [](const Application& app) { return std::pair(!app.Running, text::Lower(app.Name)); });
    return all;
}

int MatchScore(std::string_view typed, std::string_view name) {
    const auto query = NormalizeAppName(typed);
    const auto whole = NormalizeAppName(name);
    if (query.empty() || whole.empty()) return 0;
    if (query == whole) return 1000;
    if (whole.contains(query)) {
        const int untyped = std::min<std::size_t>(whole.size() - query.size(), 99);
        return (whole.starts_with(query) ? 800 : 600) - untyped;
    }

    const auto initials = appInitials(std::string(name));
    if (query == initials) return 500;
    if (initials.starts_with(query)) return 400;
    return query.starts_with(initials) && whole.contains(query.substr(initials.size())) ? 450 : 0;
}

base::Result<Application> FindApplication(ApplicationsPort& port, std::string_view typed) {
    std::vector<Application> best;
    int bestScore = 1;
    for (const auto& app : TRY(Applications(port))) {
        const int score = MatchScore(typed, app.Name);
        if (score < bestScore || app.Path.empty()) continue;
        if (score > bestScore) best.clear();
        bestScore = score;
        best.push_back(app);
    }
    if (best.empty())
        return base::Error(fmt::format("no application matches {}. Use list_apps to see what is installed",
                                       text::Quote(typed)));
    // One that runs stands first.
    if (best.size() == 1 || std::ranges::count(best, true, &Application::Running) == 1) return best.front();

    std::vector<std::string> names;
    for (const auto& app : best) names.push_back(app.Name);
    return base::Error(fmt::format("{} matches {} applications equally well: {} — name one exactly",
                                   text::Quote(typed), best.size(), text::Join(names, ", ")));
}

}  // namespace screen
