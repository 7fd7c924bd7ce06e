// The two permissions that only the person can give, as the window and the model are told of them.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"

namespace screen {

// Permissions::Open finds a permission by this exact word, blanks around it aside, so a new
// spelling here must reach whoever passes the id.
inline constexpr std::string_view ScreenRecordingID = "screen-recording";
inline constexpr std::string_view AccessibilityID = "accessibility";

// Access::Granted compares with this word, so a status of "needs-restart" counts as not granted.
inline constexpr std::string_view StatusGranted = "granted";
inline constexpr std::string_view StatusNotGranted = "not-granted";
inline constexpr std::string_view StatusNeedsRestart = "needs-restart";  // switched on, but not yet in force

// One permission with its state as text, in the form that Permissions lists and FindPermission
// searches by ID.
struct Access {
    std::string ID{};
    std::string Name{};
    std::string Enables{};
    std::string Status{};
    // When empty, Permissions::Open shows no pane; it probes again and succeeds only if the
    // permission is granted by then.
    std::string SettingsURL{};
    // Ends the error of Permissions::Open where there is no pane, as in "Accessibility has no
    // settings to open here: It needs an X11 session."
    std::string Detail{};
    bool RestartMayHelp = false;
    bool Requestable = false;
    bool Grantable = true;  // false: this system has no switch for it

    bool Granted() const { return Status == StatusGranted; }
};
// Grantable has no field here, so whoever reads the JSON does not learn of it.
constexpr auto JsonFields(const Access&) {
    return json::Fields{
        json::Field("id", &Access::ID),
        json::Field("name", &Access::Name),
        json::Field("enables", &Access::Enables),
        json::Field("status", &Access::Status),
        json::Field("settingsUrl", &Access::SettingsURL, json::WhenSet),
        json::Field("detail", &Access::Detail, json::WhenSet),
        json::Field("restartMayHelp", &Access::RestartMayHelp, json::WhenSet),
        json::Field("requestable", &Access::Requestable, json::WhenSet),
    };
}

// Travels in a base::Error.
struct PermissionError {
    // Empty when no switch exists. Text then leaves out Name and the advice to use
    // request_permission, and gives Detail as the reason.
    std::string ID{};
    std::string Name{};
    // Stands as a sentence of its own within Text, so it should bring its own full stop.
    std::string Detail{};

    std::string Text() const;
};

// Capture or input within a PermissionReport, with the state in flags where Access has a Status
// word.
struct PermissionState {
    std::string Name{};
    bool Granted = false;
    // Set apart from Granted, so that a system which asks for no permission need not claim that
    // one was given.
    bool NotRequired = false;
    std::string Why{};
    std::string Detail{};
    std::string HowTo{};
    std::string SettingsURL{};
    // For the reader only: OKFor and Missing do not look at it.
    bool NeedsRestart = false;
};
constexpr auto JsonFields(const PermissionState&) {
    return json::Fields{
        json::Field("name", &PermissionState::Name),
        json::Field("granted", &PermissionState::Granted),
        json::Field("notRequired", &PermissionState::NotRequired, json::WhenSet),
        json::Field("why", &PermissionState::Why, json::WhenSet),
        json::Field("detail", &PermissionState::Detail, json::WhenSet),
        json::Field("howTo", &PermissionState::HowTo, json::WhenSet),
        json::Field("settingsUrl", &PermissionState::SettingsURL, json::WhenSet),
        json::Field("needsRestart", &PermissionState::NeedsRestart, json::WhenSet),
    };
}

// The scopes build on each other: "none" needs neither state, "screen" needs Capture, and "full"
// needs Input as well.
struct PermissionReport {
    std::string Platform{};
    PermissionState Capture{};
    PermissionState Input{};

    // A scope is "none", "screen" or "full".
    bool OKFor(std::string_view scope) const;
    // Returns copies, Capture before Input, so the list may outlive the report.
    std::vector<PermissionState> Missing(std::string_view scope) const;
};
constexpr auto JsonFields(const PermissionReport&) {
    return json::Fields{
        json::Field("platform", &PermissionReport::Platform),
        json::Field("capture", &PermissionReport::Capture),
        json::Field("input", &PermissionReport::Input),
    };
}

}  // namespace screen
