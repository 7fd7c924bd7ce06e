#include "assistant/permissions/policy.h"

#include <algorithm>
#include <tuple>

#include "assistant/permissions/places.h"
#include "base/files/files.h"
#include "base/text.h"
#include "config/home.h"

namespace assistant {
namespace {

Permissions withOwnPlaces(Permissions permissions) {
    permissions.Home = files::Home().value_or("");
    permissions.Private = PrivatePlaces(permissions.Home);
    if (const auto folder = config::UserConfigDir()) permissions.PersonsSettings.push_back(*folder);
    if (const auto home = config::HomeFolder()) {
        permissions.PersonsSettings.push_back(*home);
        permissions.OwnFolder = *home;
    }
    return permissions;
}

// A path that can't be followed can't be opened either.
std::string realPath(const std::string& path) { return files::Resolve(path).value_or(path); }

}  // namespace

Policy::Policy(assistant::Mode mode, std::string workspace, std::vector<Rule> rules)
    : Policy(Permissions{.Mode = mode, .Rules = std::move(rules), .Workspace = std::move(workspace)}) {}

Policy::Policy(Permissions permissions)
    : permissions(std::make_shared<Permissions>(withOwnPlaces(std::move(permissions)))) {}

Policy::state Policy::current() const {
    std::lock_guard lock(mutex);
    return permissions;
}

template <typename Change>
void Policy::change(Change change) {
    std::lock_guard lock(mutex);
    auto next = std::make_shared<Permissions>(*permissions);
    change(*next);
    permissions = std::move(next);
}

Decision Policy::Check(std::string_view tool, const Classification& call) const {
    return Decide(*current(), tool, call, realPath);
}

PrivateFiles Policy::Private() const {
    const auto now = current();
    const RealPath follow = realPath;
    return {*now, follow, Places(*now, follow).KeptFromReading()};
}

std::string Policy::Unclear() const { return current()->Unclear; }

Mode Policy::Mode() const { return current()->Mode; }

void Policy::SetMode(assistant::Mode mode) {
    change([&](Permissions& next) { next.Mode = mode; });
}

std::string Policy::Workspace() const { return current()->Workspace; }

std::string Policy::SettingsFolder() const { return current()->SettingsFolder; }

void Policy::SetWorkspace(std::string folder) {
    change([&](Permissions& next) { next.Workspace = std::move(folder); });
}

void Policy::AddWorkingDirectory(const std::string& folder) {
    if (text::Trim(folder).empty()) return;
    change([&](Permissions& next) {
        if (std::ranges::find(next.Folders, folder) == next.Folders.end()) next.Folders.push_back(folder);
    });
}

void Policy::ProtectStarted(const std::vector<std::string>& files) {
    change([&](Permissions& next) { next.Started.insert(next.Started.end(), files.begin(), files.end()); });
}

void Policy::ShowOutputs(const std::string& folder) {
    change([&](Permissions& next) { next.Outputs = folder; });
}

void Policy::Grant(const std::vector<Rule>& rules) {
    change([&](Permissions& next) { next.Rules.insert(next.Rules.end(), rules.begin(), rules.end()); });
}

void Policy::Follow(Newer next) {
    newer = std::move(next);
    ofFiles = current()->Rules;
}

void Policy::Refresh() {
    std::lock_guard lock(refreshing);
    auto fresh = newer ? newer() : std::nullopt;
    if (!fresh) return;
    *fresh = withOwnPlaces(*std::move(fresh));
    change([&](Permissions& next) {
        auto rules = fresh->Rules;
        for (const auto& rule : next.Rules)
            if (const auto old = std::ranges::find(ofFiles, rule); old != ofFiles.end())
                ofFiles.erase(old);
            else if (std::ranges::find(rules, rule) ==
                     rules.end())  // else it is in a file by now, and goes with it
                rules.push_back(rule);
        ofFiles = fresh->Rules;
        for (const auto& folder : next.Folders)
            if (std::ranges::find(fresh->Folders, folder) == fresh->Folders.end())
                fresh->Folders.push_back(folder);
        fresh->Rules = std::move(rules);
        fresh->Mode = next.Mode;
        fresh->Workspace = next.Workspace;
        fresh->Started = next.Started;
        fresh->Outputs = next.Outputs;
        next = *std::move(fresh);
    });
}

std::vector<Rule> Policy::Rules() const {
    auto rules = current()->Rules;
    std::ranges::stable_sort(rules, {},
                             [](const Rule& rule) { return std::tuple(String(rule.Source), rule.String()); });
    return rules;
}

}  // namespace assistant
