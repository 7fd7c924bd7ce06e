#include "assistant/settings/settings.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/settings/agent_folders.h"
#include "base/files/confined.h"
#include "base/files/file_lock.h"
#include "base/files/files.h"
#include "base/text.h"
#include "config/environment.h"
#include "config/home.h"

namespace assistant {
namespace {

constexpr std::uint64_t maxSettingsSize = 1 << 20;

base::Result<> writeLocked(const std::string& path, const Settings& settings) {
    return files::WriteAtomic(path, json::Write(settings, {.Indent = 2}) + "\n", {.Mode = 0600});
}

// The permissions of the files, one laid over the other.
class layers {
public:
    explicit layers(const Consent& consent) : consent(consent) {}

    void Add(const Settings& settings, RuleSource scope) {
        auto found = settings.Rules(scope);
        std::ranges::move(found.Errors, std::back_inserter(Errors));
        for (auto& rule : found.Value) {
            if (rule.Behavior == Behavior::Allow && !counts(scope, AllowRuleEntry(rule.String()))) continue;
            if (!IsShellTool(rule.Tool)) rule.Content = FromHome(text::Trim(rule.Content));
            Permissions.Rules.push_back(std::move(rule));
        }

        const auto mode = ParseMode(settings.DefaultMode);
        if (!settings.DefaultMode.empty() &&
            (mode == Mode::Plan || counts(scope, ModeEntry(settings.DefaultMode))))
            Permissions.Mode = mode;

        for (const auto& folder : settings.Permissions.AdditionalDirectories) {
            const auto path = files::Absolute(FromHome(text::Trim(folder)));
            if (path && !text::Trim(folder).empty() && counts(scope, DirectoryEntry(folder)))
                Permissions.Folders.push_back(*path);
        }
    }

    assistant::Permissions Permissions;
    std::vector<FolderEntry> Waiting;
    std::vector<base::Error> Errors;

private:
    bool counts(RuleSource scope, FolderEntry entry) {
        if (!IsOfFolder(scope) || consent.Covers(entry)) return true;
        if (listed.insert(entry.Kind + '\0' + entry.Content).second) Waiting.push_back(std::move(entry));
        return false;
    }

    const Consent& consent;
    std::set<std::string> listed;
};

}  // namespace

FolderEntry HookEntry(const Hook& hook) {
    // Without the keys that we don't know: they do nothing, and could bury the command that the person is to
    // read.
    return {"hook", json::Write(Hook{hook.Event, hook.Matcher, hook.Command, hook.TimeoutSeconds})};
}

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

base::Result<std::string> SettingsPath(RuleSource scope, const std::string& workspace) {
    switch (scope) {
    case RuleSource::UserSettings:
        if (auto path = config::QuotedVar("KOVOWENLO_USER_SETTINGS"); !path.empty())
            return files::Absolute(path);
        return files::Join(TRY(config::UserConfigDir()), "settings.json");
    case RuleSource::ProjectSettings:
        if (workspace.empty()) return base::Error("project settings need a project directory");
        return files::Confined(workspace, files::Join(config::FolderName, "settings.json"));
    case RuleSource::LocalSettings:
        if (workspace.empty()) return base::Error("local settings need a project directory");
        return files::Confined(workspace, files::Join(config::FolderName, "settings.local.json"));
    case RuleSource::PolicySettings:
        if (auto path = config::QuotedVar("KOVOWENLO_POLICY_SETTINGS"); !path.empty())
            return files::Absolute(path);
        return "";
    case RuleSource::Session:
        break;
    }
    return base::Error("scope " + text::Quote(String(scope)) + " is not persisted");
}

Loaded<std::vector<SettingsFile>> SettingsFilesFor(const std::string& workspace) {
    Loaded<std::vector<SettingsFile>> out;
    for (const auto scope : {RuleSource::UserSettings, RuleSource::ProjectSettings, RuleSource::LocalSettings,
                             RuleSource::PolicySettings}) {
        auto path = SettingsPath(scope, workspace);
        if (!path && path.error().Is(files::ErrLeadsOut)) out.Errors.push_back(path.error());
        if (!path || path->empty()) continue;
        const bool known = IsOfFolder(scope) && std::ranges::any_of(out.Value, [&](const SettingsFile& file) {
                               return files::IsSame(file.Path, *path);
                           });
        if (!known) out.Value.push_back({scope, *std::move(path)});
    }
    return out;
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

base::Result<> UpdateSettings(RuleSource scope, const std::string& workspace,
                              const std::function<bool(Settings&)>& change,
                              const std::vector<FolderEntry>& approved) {
    if (scope == RuleSource::PolicySettings)
        return base::Error("policy settings are administrator-managed and cannot be changed from a session");
    const auto path = TRY(SettingsPath(scope, workspace));
    {
        // Given up before the consent is recorded: in the home folder both files have the same lock.
        const auto held =
            TRY(base::FolderLock::TakeFor(path, IsOfFolder(scope) ? 0755 : config::HomeFolderMode));
        auto settings = TRY(ReadSettings(path));
        if (change(settings)) {
            const bool isNew = !files::LStat(path);
            TRY(writeLocked(path, settings));
            if (isNew && scope == RuleSource::LocalSettings)
                KeepFromGit(std::string(files::Folder(path)), "/.gitignore\n/settings.local.json\n");
        }
    }
    return IsOfFolder(scope) ? RecordConsent(workspace, approved) : base::Result<>();
}

LoadedPolicy LoadPolicy(const std::string& workspace) { return LoadPolicy(workspace, LoadConsent(workspace)); }

namespace {

layers readLayers(const std::string& workspace, const Consent& consent) {
    layers all(consent);
    all.Permissions.Workspace = workspace;
    const auto found = SettingsFilesFor(workspace);
    std::ranges::copy(found.Errors, std::back_inserter(all.Errors));
    for (const auto& [scope, path] : found.Value) {
        if (!IsOfFolder(scope)) all.Permissions.PersonsSettings.push_back(path);
        const auto settings = ReadSettings(path);
        if (settings) {
            all.Add(*settings, scope);
            continue;
        }
        all.Errors.push_back(settings.error());
        if (scope == RuleSource::PolicySettings) all.Permissions.AdministratorsError = settings.error().Text();
    }
    return all;
}

// Changes when one of the files does from which the rules are read.
std::string stampOf(const std::string& workspace) {
    std::string stamp;
    const auto add = [&](const std::string& path) {
        const auto info = files::Stat(path);
        stamp += info ? fmt::format("{} {} {}\n", path, info->Size, info->Modified.Text()) : path + "\n";
    };
    for (const auto& file : SettingsFilesFor(workspace).Value) add(file.Path);
    add(ConsentPath().value_or(""));
    return stamp;
}

}  // namespace

LoadedPolicy LoadPolicy(const std::string& workspace, const Consent& consent) {
    auto migrated = MigrateSettings(workspace);
    auto all = readLayers(workspace, consent);
    all.Errors.insert(all.Errors.begin(), migrated.begin(), migrated.end());
    const auto policy = std::make_shared<Policy>(std::move(all.Permissions));
    policy->Follow([workspace, consent, known = stampOf(workspace)]() mutable -> std::optional<Permissions> {
        auto now = stampOf(workspace);
        if (now == known) return std::nullopt;
        known = std::move(now);
        auto given = LoadConsent(workspace);
        given.Add(consent);
        return readLayers(workspace, given).Permissions;
    });
    return {{policy, std::move(all.Errors)}, std::move(all.Waiting)};
}

base::Result<> PersistRule(Policy* policy, const std::string& workspace, const Rule& rule) {
    const auto text = rule.String();
    auto add = [&](Settings& settings) {
        auto& permissions = settings.Permissions;
        auto& list = rule.Behavior == Behavior::Ask    ? permissions.Ask
                     : rule.Behavior == Behavior::Deny ? permissions.Deny
                                                       : permissions.Allow;
        if (std::ranges::find(list, text) != list.end()) return false;
        list.push_back(text);
        return true;
    };
    std::vector<FolderEntry> approved;
    if (rule.Behavior != Behavior::Ask && rule.Behavior != Behavior::Deny)
        approved.push_back(AllowRuleEntry(text));
    if (rule.Source != RuleSource::Session) TRY(UpdateSettings(rule.Source, workspace, add, approved));
    if (policy) policy->Grant({rule});
    return {};
}

}  // namespace assistant
