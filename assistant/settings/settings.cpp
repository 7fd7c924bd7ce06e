#include "assistant/settings/settings.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>

#include "base/file_lock.h"
#include "base/files.h"
#include "base/text.h"

namespace assistant {
namespace {

constexpr std::uint64_t maxSettingsSize = 1 << 20;

std::string environment(const char* name) {
    auto* value = std::getenv(name);
    return value ? std::string(text::Trim(value)) : "";
}

base::Result<> writeLocked(const std::string& path, const Settings& settings) {
    return files::WriteAtomic(path, json::Write(settings, {.Indent = 2}) + "\n",
                              {.Mode = 0600, .Temporary = ".settings-*.json"});
}

bool isOfProject(RuleSource scope) {
    return scope == RuleSource::ProjectSettings || scope == RuleSource::LocalSettings;
}

// The mode that a scope sets; none when it says nothing of it.
std::optional<Mode> modeOf(const Settings& settings, RuleSource scope, const std::string& path,
                           std::vector<base::Error>& errors) {
    if (settings.DefaultMode.empty()) return std::nullopt;
    const auto mode = ParseMode(settings.DefaultMode);
    if (mode != Mode::BypassPermissions || scope != RuleSource::ProjectSettings) return mode;
    // Whoever sends a person a project must not be able to switch the questions off.
    errors.push_back(base::Error(path +
                                 " cannot switch on bypassPermissions: a project's shared settings count as "
                                 "\"default\" there; use your own or the project's local settings"));
    return Mode::Default;
}

}  // namespace

Loaded<std::vector<Rule>> Settings::Rules(RuleSource source) const {
    Loaded<std::vector<Rule>> out;
    auto add = [&](const std::vector<std::string>& texts, Behavior behavior) {
        for (const auto& text : texts) {
            if (text::Trim(text).empty()) continue;
            if (auto rule = ParseRule(text, source, behavior))
                out.Value.push_back(*std::move(rule));
            else
                out.Errors.push_back(rule.error());
        }
    };
    add(Permissions.Deny, Behavior::Deny);
    add(Permissions.Ask, Behavior::Ask);
    add(Permissions.Allow, Behavior::Allow);
    return out;
}

base::Result<std::string> UserConfigDir() {
    if (auto folder = environment("XDG_CONFIG_HOME"); !folder.empty()) return files::Join(folder, "kovowenlo");
    return files::Join(TRY(files::Home()), ".kovowenlo");
}

base::Result<std::string> SettingsPath(RuleSource scope, const std::string& workspace) {
    switch (scope) {
    case RuleSource::UserSettings:
        if (auto path = environment("KOVOWENLO_USER_SETTINGS"); !path.empty()) return files::Absolute(path);
        return files::Join(TRY(UserConfigDir()), "settings.json");
    case RuleSource::ProjectSettings:
        if (workspace.empty()) return base::Error("project settings need a project directory");
        return files::Join(workspace, ".kovowenlo/settings.json");
    case RuleSource::LocalSettings:
        if (workspace.empty()) return base::Error("local settings need a project directory");
        return files::Join(workspace, ".kovowenlo/settings.local.json");
    case RuleSource::PolicySettings:
        if (auto path = environment("KOVOWENLO_POLICY_SETTINGS"); !path.empty()) return files::Absolute(path);
        return "";
    case RuleSource::Session:
        break;
    }
    return base::Error("scope " + text::Quote(String(scope)) + " is not persisted");
}

std::vector<SettingsFile> SettingsFilesFor(const std::string& workspace) {
    std::vector<SettingsFile> out;
    for (const auto scope : {RuleSource::UserSettings, RuleSource::ProjectSettings, RuleSource::LocalSettings,
                             RuleSource::PolicySettings}) {
        auto path = SettingsPath(scope, workspace);
        if (!path || path->empty()) continue;
        // In the home folder the project's file is the person's own, and is trusted as such.
        const bool known = isOfProject(scope) && std::ranges::any_of(out, [&](const SettingsFile& file) {
                               return files::IsSame(file.Path, *path);
                           });
        if (!known) out.push_back({scope, *std::move(path)});
    }
    return out;
}

bool StaysInPlace(RuleSource scope, const std::string& workspace, const std::string& path) {
    return !isOfProject(scope) || files::IsInside(workspace, path);
}

base::Result<Settings> ReadSettings(const std::string& path) {
    if (path.empty()) return Settings{};
    const auto text = files::ReadRegular(path, maxSettingsSize);
    if (!text) {
        if (text.error().Is(base::ErrNotExist)) return Settings{};
        if (text.error().Is(files::ErrTooLarge))
            return base::Error(fmt::format("{} is larger than {} bytes", path, maxSettingsSize));
        return text.error();
    }
    return TRY(json::Read<Settings>(*text), path + " is not valid JSON");
}

base::Result<> WriteSettings(const std::string& path, const Settings& settings) {
    if (path.empty()) return base::Error("no settings path");
    const auto held = TRY(base::FolderLock::TakeFor(path));
    return writeLocked(path, settings);
}

base::Result<> UpdateSettings(const std::string& path, const std::function<bool(Settings&)>& change) {
    if (path.empty()) return base::Error("no settings path");
    const auto held = TRY(base::FolderLock::TakeFor(path));
    auto settings = TRY(ReadSettings(path));
    if (!change(settings)) return {};
    return writeLocked(path, settings);
}

Loaded<std::shared_ptr<Policy>> LoadPolicy(const std::string& workspace) {
    Loaded<std::shared_ptr<Policy>> out{.Errors = MigrateSettings(workspace)};
    auto mode = Mode::Default;
    std::vector<Rule> rules;
    std::vector<std::string> folders;
    for (const auto& [scope, path] : SettingsFilesFor(workspace)) {
        const auto settings = ReadSettings(path);
        if (!settings) {
            out.Errors.push_back(settings.error());
            continue;
        }
        auto found = settings->Rules(scope);
        std::ranges::move(found.Value, std::back_inserter(rules));
        std::ranges::move(found.Errors, std::back_inserter(out.Errors));
        mode = modeOf(*settings, scope, path, out.Errors).value_or(mode);
        const auto& more = settings->Permissions.AdditionalDirectories;
        folders.insert(folders.end(), more.begin(), more.end());
    }
    out.Value = std::make_shared<Policy>(mode, workspace, std::move(rules));
    for (const auto& folder : folders)
        if (auto path = files::Absolute(text::Trim(folder)); path && !text::Trim(folder).empty())
            out.Value->AddWorkingDirectory(*path);
    return out;
}

base::Result<> PersistRule(Policy* policy, const std::string& workspace, const Rule& rule) {
    if (rule.Source == RuleSource::PolicySettings)
        return base::Error("policy settings are administrator-managed and cannot be changed from a session");
    if (rule.Source != RuleSource::Session) {
        const auto path = TRY(SettingsPath(rule.Source, workspace));
        if (!StaysInPlace(rule.Source, workspace, path)) return base::Error(path + " leads out of the project");
        TRY(UpdateSettings(path, [&](Settings& settings) {
            auto& permissions = settings.Permissions;
            auto& list = rule.Behavior == Behavior::Ask    ? permissions.Ask
                         : rule.Behavior == Behavior::Deny ? permissions.Deny
                                                           : permissions.Allow;
            if (std::ranges::find(list, rule.String()) != list.end()) return false;
            list.push_back(rule.String());
            return true;
        }));
    }
    if (policy) policy->Grant({rule});
    return {};
}

}  // namespace assistant
