// What the routes of the system's permissions take and give.
#pragma once
#include <string>
#include <vector>

#include "assistant/screen/ports/permission.h"

namespace ui {

// A run that waits for a permission.
struct PermissionWaiter {
    // Together with the permission's ID this identifies a waiting request; a chat may wait for
    // several permissions at once.
    std::string ChatID;
    std::string Reason;  // in the model's words
    base::Time Since;
};
constexpr auto JsonFields(const PermissionWaiter&) {
    return json::Fields{
        json::Field("chatId", &PermissionWaiter::ChatID),
        json::Field("reason", &PermissionWaiter::Reason),
        json::Field("since", &PermissionWaiter::Since),
    };
}

// One permission's state together with the runs that wait for it. The base holds the state itself,
// so a braced list starts with that.
struct PermissionView : screen::Access {
    bool Required = false;
    std::vector<PermissionWaiter> Requests{};  // the oldest first
};
// The base's fields are listed by its own function and extended here, so a field added there also
// appears in this record.
constexpr auto JsonFields(const PermissionView& view) {
    return JsonFields(static_cast<const screen::Access&>(view))
        .With(json::Field("required", &PermissionView::Required),
              json::Field("requests", &PermissionView::Requests, json::WhenSet));
}

struct PermissionsResponse {
    // Starts as true, so whoever fills the record must clear it when a permission is lacking.
    bool AllGranted = true;
    bool CanRelaunch = false;
    std::string Error{};  // why the settings did not open
    std::vector<PermissionView> Permissions{};
    std::string Platform{};
};
constexpr auto JsonFields(const PermissionsResponse&) {
    return json::Fields{
        json::Field("allGranted", &PermissionsResponse::AllGranted),
        json::Field("canRelaunch", &PermissionsResponse::CanRelaunch),
        json::Field("error", &PermissionsResponse::Error, json::WhenSet),
        json::Field("permissions", &PermissionsResponse::Permissions),
        json::Field("platform", &PermissionsResponse::Platform),
    };
}

struct PermissionChoice {
    // Compared exactly with the ID of a waiting request, so a different spelling finds none.
    std::string ID;
    std::string ChatID, Message;  // of a refusal
};
constexpr auto JsonFields(const PermissionChoice&) {
    return json::Fields{
        json::Field("id", &PermissionChoice::ID),
        json::Field("chatId", &PermissionChoice::ChatID, json::WhenSet),
        json::Field("message", &PermissionChoice::Message, json::WhenSet),
    };
}

// The two are separate: a request can be declined without a message for the run.
struct DeclineResponse {
    bool Declined = false;  // a request was waiting
    bool Replied = false;   // the message has reached the run
};
constexpr auto JsonFields(const DeclineResponse&) {
    return json::Fields{
        json::Field("declined", &DeclineResponse::Declined),
        json::Field("replied", &DeclineResponse::Replied),
    };
}

struct RelaunchResponse {
    // A record made without arguments already says yes.
    bool Relaunching = true;
};
constexpr auto JsonFields(const RelaunchResponse&) {
    return json::Fields{json::Field("relaunching", &RelaunchResponse::Relaunching)};
}

}  // namespace ui
