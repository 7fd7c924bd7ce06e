// The application's own settings, and the person who is signed in.
#pragma once
#include <optional>
#include <string>

#include "base/json/json.h"

namespace store {

struct Settings {
    std::string SelectedModel;
    // The store trims this and puts it in lower case, so " Console " reads back as "console".
    // Before anything is saved it reads as "chat", not as empty.
    std::string LastHomeView;
    // Importing an old settings file whose first run was done gives 1 here.
    std::int64_t OnboardingVersion = 0;
    bool AutoUpdateEnabled = false;
    std::string CloudWorkspaceID;
    std::string CloudWorkspaceName;
    // It may read back differently from what was set: in the tests "nightly" comes back as
    // "stable".
    std::string UpdateChannel;
};
// The text is the JSON key, separate from the member's name, and the keys are written in this
// order.
constexpr auto JsonFields(const Settings&) {
    return json::Fields{
        json::Field("SelectedModel", &Settings::SelectedModel),
        json::Field("LastHomeView", &Settings::LastHomeView),
        json::Field("OnboardingVersion", &Settings::OnboardingVersion),
        json::Field("AutoUpdateEnabled", &Settings::AutoUpdateEnabled),
        json::Field("CloudWorkspaceID", &Settings::CloudWorkspaceID),
        json::Field("CloudWorkspaceName", &Settings::CloudWorkspaceName),
        json::Field("UpdateChannel", &Settings::UpdateChannel),
    };
}

// What it does not name stays as it is.
struct SettingsChange {
    // Unset and empty differ: a string that is set to "" names a change, while nullopt names none.
    std::optional<std::string> SelectedModel;
    std::optional<std::string> LastHomeView;
    std::optional<std::int64_t> OnboardingVersion;
    std::optional<bool> AutoUpdateEnabled;
    std::optional<std::string> CloudWorkspaceID;
    std::optional<std::string> CloudWorkspaceName;
    std::optional<std::string> UpdateChannel;
};
// WhenSet keeps a field out of the JSON while its optional is empty, so a change of one setting
// writes one key.
constexpr auto JsonFields(const SettingsChange&) {
    return json::Fields{
        json::Field("SelectedModel", &SettingsChange::SelectedModel, json::WhenSet),
        json::Field("LastHomeView", &SettingsChange::LastHomeView, json::WhenSet),
        json::Field("OnboardingVersion", &SettingsChange::OnboardingVersion, json::WhenSet),
        json::Field("AutoUpdateEnabled", &SettingsChange::AutoUpdateEnabled, json::WhenSet),
        json::Field("CloudWorkspaceID", &SettingsChange::CloudWorkspaceID, json::WhenSet),
        json::Field("CloudWorkspaceName", &SettingsChange::CloudWorkspaceName, json::WhenSet),
        json::Field("UpdateChannel", &SettingsChange::UpdateChannel, json::WhenSet),
    };
}

struct User {
    std::string Name;
    std::string Email;
    std::string Plan;
    base::Time CachedAt;
};
// These keys are in camel case, unlike those of Settings, so they don't follow from the member
// names.
constexpr auto JsonFields(const User&) {
    return json::Fields{
        json::Field("name", &User::Name),
        json::Field("email", &User::Email),
        json::Field("plan", &User::Plan),
        json::Field("cachedAt", &User::CachedAt),
    };
}

struct WindowSize {
    std::int64_t Width = 0, Height = 0;  // 0 until it is saved
};

struct CloudStatus {
    bool Disabled = false;
    std::string Reason;  // "env" or "none"
};

}  // namespace store
