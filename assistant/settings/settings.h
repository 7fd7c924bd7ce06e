// The settings files: the person's, a project's shared one, its private one, and the administrator's. Begin
// with LoadPolicy; PersistRule saves what the person wants remembered.
#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "assistant/permissions/policy.h"
#include "assistant/settings/consent.h"
#include "assistant/settings/loaded.h"
#include "base/json/entry.h"

namespace assistant {

// Whether the scope's file lies in the workspace, and so may have come from anybody.
inline bool IsOfFolder(RuleSource scope) {
    return scope == RuleSource::ProjectSettings || scope == RuleSource::LocalSettings;
}

// A shell command that runs at one point of a run (hooks.h).
struct Hook {
    std::string Event;    // "PreToolUse", …
    std::string Matcher;  // of tool names; empty: all
    std::string Command;
    std::int64_t TimeoutSeconds = 0;  // 0 or less: 30
    RuleSource Source = RuleSource::UserSettings;
    json::Unlisted Others;

    // Those that come with a folder run only with the person's consent.
    bool Trusted() const { return !IsOfFolder(Source); }
};
constexpr auto JsonFields(const Hook&) {
    return json::Fields{
        json::Field("event", &Hook::Event),
        json::Field("matcher", &Hook::Matcher, json::WhenSet),
        json::Field("command", &Hook::Command),
        json::Field("timeout", &Hook::TimeoutSeconds, json::WhenSet),
        json::Rest(&Hook::Others),
    };
}
FolderEntry HookEntry(const Hook& hook);
base::Error UnreadableHook(std::string_view where, const json::Entry<Hook>& hook);

struct PermissionSettings {
    json::Entries<std::string> Allow, Deny, Ask;  // as ParseRule reads them
    json::Entries<std::string> AdditionalDirectories;
    json::Unlisted Others;
};
constexpr auto JsonFields(const PermissionSettings&) {
    return json::Fields{
        json::Field("allow", &PermissionSettings::Allow, json::WhenSet),
        json::Field("deny", &PermissionSettings::Deny, json::WhenSet),
        json::Field("ask", &PermissionSettings::Ask, json::WhenSet),
        json::Field("additionalDirectories", &PermissionSettings::AdditionalDirectories, json::WhenSet),
        json::Rest(&PermissionSettings::Others),
    };
}

struct LoadedRules : Loaded<std::vector<Rule>> {
    std::string Unclear;  // why nobody knows all that these rules forbid; empty: they are all read
};

// One file. What it doesn't know is kept when it is written back, and so is what can't be read.
struct Settings {
    json::Entry<std::string> DefaultMode;
    json::Entry<std::string> OutputStyle;
    json::Entry<std::string> ComputerUseScope;
    json::Entry<bool> ComputerUseBrowsing;
    PermissionSettings Permissions;
    json::Entries<Hook> Hooks;
    json::Unlisted Others;

    LoadedRules Rules(RuleSource source) const;
};
constexpr auto JsonFields(const Settings&) {
    return json::Fields{
        json::Field("defaultMode", &Settings::DefaultMode, json::WhenSet),
        json::Field("outputStyle", &Settings::OutputStyle, json::WhenSet),
        json::Field("computerUseScope", &Settings::ComputerUseScope, json::WhenSet),
        json::Field("computerUseBrowsing", &Settings::ComputerUseBrowsing, json::WhenSet),
        json::Field("permissions", &Settings::Permissions),
        json::Field("hooks", &Settings::Hooks, json::WhenSet),
        json::Rest(&Settings::Others),
    };
}

// The scope's file. Empty: the administrator has none. An error: this scope has none here, or a link leads it
// out of the workspace (files::ErrLeadsOut).
base::Result<std::string> SettingsPath(RuleSource scope, const std::string& workspace);

struct SettingsFile {
    RuleSource Scope;
    std::string Path;
};
// The files that count in this workspace, in the order in which later ones win.
Loaded<std::vector<SettingsFile>> SettingsFilesFor(const std::string& workspace);

base::Result<Settings> ReadSettings(const std::string& path);  // no such file: empty settings
base::Result<> WriteSettings(const std::string& path, const Settings& settings);
// Reads, changes and writes the scope's file while no other thread or program does. Nothing is written when
// `change` answers false. `approved`: the loosening entries that the person asked for with this change; in a
// folder's file they get consent, also when they stood there already.
base::Result<> UpdateSettings(RuleSource scope, const std::string& workspace,
                              const std::function<bool(Settings&)>& change,
                              const std::vector<FolderEntry>& approved = {});

struct LoadedPolicy : Loaded<std::shared_ptr<Policy>> {
    std::vector<FolderEntry> Waiting;  // for consent; they were ignored
};
// The permissions for a run in this workspace, from all the files that can be read.
LoadedPolicy LoadPolicy(const std::string& workspace, const Consent& consent);
LoadedPolicy LoadPolicy(const std::string& workspace);  // with the recorded consent
// Writes the rule into the file of its source, then grants it to the policy (if there is one).
base::Result<> PersistRule(Policy* policy, const std::string& workspace, const Rule& rule);

// Rewrites old spellings. Gives the names of the migrations that changed the file.
base::Result<std::vector<std::string>> MigrateSettingsFile(const std::string& path);
std::vector<base::Error> MigrateSettings(const std::string& workspace);

}  // namespace assistant
