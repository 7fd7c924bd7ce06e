#include "assistant/tools/shell/private_places.h"

#include <algorithm>

#include "assistant/judged.h"
#include "assistant/permissions/policy.h"
#include "base/files/files.h"
#include "base/text.h"
#include "config/browser.h"
#include "config/home.h"

namespace tools {
namespace {

// Large, and what the person keeps secret isn't put there.
constexpr std::string_view passedOver[] = {".git", "node_modules"};

using places = std::vector<std::string>;

bool namesCredentials(const files::Entry& entry) {
    return assistant::IsSensitive(entry.Name, assistant::Risk::ReadOnly);
}

void findBelow(base::Context& ctx, const std::string& folder, places& found) {
    const bool isHome = files::IsSame(folder, files::Home().value_or(""));
    for (const auto& entry : files::List(folder).value_or(std::vector<files::Entry>{})) {
        if (ctx.Cancelled()) return;
        if (isHome && entry.Name.starts_with('.')) continue;  // findInHome has them; caches can be huge
        const auto path = files::Join(folder, entry.Name);
        if (namesCredentials(entry))
            found.push_back(path);
        else if (entry.IsFolder && !text::IsOneOf(entry.Name, passedOver))
            findBelow(ctx, path, found);
    }
}

void findInHome(places& found) {
    const auto home = files::Home().value_or("/");
    for (const auto& entry : files::List(home).value_or(std::vector<files::Entry>{}))
        if (namesCredentials(entry)) found.push_back(files::Join(home, entry.Name));
    // Of our own folder only the files: in its folders lies what the agent works on.
    const auto own = config::HomeFolder().value_or("");
    for (const auto& place : assistant::KeysInHome())
        if (place != own) found.push_back(place);
    for (const auto& entry : files::List(own).value_or(std::vector<files::Entry>{}))
        if (!entry.IsFolder) found.push_back(files::Join(own, entry.Name));
    if (const auto browser = config::BrowserFolder()) found.push_back(*browser);
}

}  // namespace

base::Result<places> PrivatePlaces(base::Context& ctx, const assistant::ToolContext& at) {
    places found;
    findInHome(found);
    findBelow(ctx, at.WorkingDir, found);
    TRY(ctx.Check());

    auto named = places{at.WorkingDir, at.Shell()};
    if (const auto* judged = ctx.Get<assistant::Judged>())
        named.insert(named.end(), judged->Call->Paths.begin(), judged->Call->Paths.end());
    std::erase_if(found, [&](std::string& path) {
        path = files::Resolve(path).value_or(path);
        return !files::Exists(path) ||
               std::ranges::any_of(named, [&](const auto& each) { return files::IsInside(path, each); });
    });
    std::ranges::sort(found);
    found.erase(std::ranges::unique(found).begin(), found.end());
    return found;
}

}  // namespace tools
