// The settings files: the person's, a project's shared one, its private one, and the administrator's. Begin
// with LoadPolicy; PersistRule saves what the person wants remembered.
#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "assistant/permissions/policy.h"
#include "assistant/settings/loaded.h"
#include "base/json.h"

namespace assistant {

// A shell command that runs at one point of a run (hooks.h).
struct Hook {
    std::string Event;    // "PreToolUse", …
    std::string Matcher;  // of tool names; empty: all
    std::string Command;
    std::int64_t TimeoutSeconds = 0;  // 0 or less: 30
    RuleSource Source = RuleSource::UserSettings;
    json::Unlisted Others;

    // Those that come with a project run only after the person has approved them.
    bool Trusted() const { return Source != RuleSource::ProjectSettings; }
};
constexpr auto JsonFields(const Hook&) {
    return std::tuple{
        json::Field("event", &Hook::Event),
        json::Field("matcher", &Hook::Matcher, json::WhenSet),
        json::Field("command", &Hook::Command),
        json::Field("timeout", &Hook::TimeoutSeconds, json::WhenSet),
        json::Rest(&Hook::Others),
    };
}

struct PermissionSettings {
    std::vector<std::string> Allow, Deny, Ask;  // as ParseRule reads them
    std::vector<std::string> AdditionalDirectories;
    json::Unlisted Others;
};
constexpr auto JsonFields(const PermissionSettings&) {
    return std::tuple{
        json::Field("allow", &PermissionSettings::Allow, json::WhenSet),
        json::Field("deny", &PermissionSettings::Deny, json::WhenSet),
        json::Field("ask", &PermissionSettings::Ask, json::WhenSet),
        json::Field("additionalDirectories", &PermissionSettings::AdditionalDirectories, json::WhenSet),
        json::Rest(&PermissionSettings::Others),
    };
}

// One file. What it doesn't know is kept when it is written back.
struct Settings {
    std::string DefaultMode;
    std::string OutputStyle;
    std::string ComputerUseScope;
    std::optional<bool> ComputerUseBrowsing;
    PermissionSettings Permissions;
    std::vector<Hook> Hooks;
    json::Unlisted Others;

    Loaded<std::vector<Rule>> Rules(RuleSource source) const;
};
constexpr auto JsonFields(const Settings&) {
    return std::tuple{
        json::Field("defaultMode", &Settings::DefaultMode, json::WhenSet),
        json::Field("outputStyle", &Settings::OutputStyle, json::WhenSet),
        json::Field("computerUseScope", &Settings::ComputerUseScope, json::WhenSet),
        json::Field("computerUseBrowsing", &Settings::ComputerUseBrowsing, json::WhenSet),
        json::Field("permissions", &Settings::Permissions),
        json::Field("hooks", &Settings::Hooks, json::WhenSet),
        json::Rest(&Settings::Others),
    };
}

// $XDG_CONFIG_HOME/kovowenlo or ~/.kovowenlo: the person's settings, plugins, commands, styles and agents.
base::Result<std::string> UserConfigDir();
// The scope's file. Empty: the administrator has none. An error: this scope has none here.
base::Result<std::string> SettingsPath(RuleSource scope, const std::string& workspace);

struct SettingsFile {
    RuleSource Scope;
    std::string Path;
};
// The files that count in this workspace, in the order in which later ones win.
std::vector<SettingsFile> SettingsFilesFor(const std::string& workspace);
// Whether the file may be written when its project says so: not when a link in the project leads elsewhere, to
// the person's own settings or to another program's.
bool StaysInPlace(RuleSource scope, const std::string& workspace, const std::string& path);

base::Result<Settings> ReadSettings(const std::string& path);  // no such file: empty settings
base::Result<> WriteSettings(const std::string& path, const Settings& settings);
// Reads, changes and writes the file while no other thread or program does. Nothing is written when `change`
// answers false.
base::Result<> UpdateSettings(const std::string& path, const std::function<bool(Settings&)>& change);

// The permissions for a run in this workspace, from all the files that can be read.
Loaded<std::shared_ptr<Policy>> LoadPolicy(const std::string& workspace);
// Writes the rule into the file of its source, then grants it to the policy (if there is one).
base::Result<> PersistRule(Policy* policy, const std::string& workspace, const Rule& rule);

// Rewrites old spellings. Gives the names of the migrations that changed the file.
base::Result<std::vector<std::string>> MigrateSettingsFile(const std::string& path);
std::vector<base::Error> MigrateSettings(const std::string& workspace);

}  // namespace assistant
