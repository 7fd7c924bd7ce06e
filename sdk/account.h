// The signed-in account and what its organisation says about usage reports.
#pragma once
#include <cstdint>
#include <optional>
#include <string>

#include "base/json/json.h"

namespace sdk {

// Holds the signed-in account as its JSON describes it, with the reporting policy that may come
// along. Each JsonFields ties the keys of a document to the members of a type, and UserResponse
// nests the two other types. The three functions on the policy also settle the case where there is
// none. Two IDs are compared by their text as it stands, which relies on ReadJson turning the
// letters to lower case.
struct Uuid {
    std::string Text = "00000000-0000-0000-0000-000000000000";  // canonical, lower case
    bool operator==(const Uuid&) const = default;
};
bool ReadJson(json::Reader& in, Uuid& out);  // fails for anything but a UUID
void WriteJson(json::Writer& out, const Uuid& value);

struct TelemetryPolicy {
    bool Required = false;
    bool Enabled = false;
    bool CanDisable = false;
    std::int64_t GraceHours = 0;
    bool Blocked = false;
    std::string BlockedReason{};
};
// The parameter only selects the overload by its type; its value is not used. The quoted keys are
// the format of the document, so a member can be renamed as long as its key stays.
constexpr auto JsonFields(const TelemetryPolicy&) {
    return json::Fields{
        json::Field("required", &TelemetryPolicy::Required),
        json::Field("enabled", &TelemetryPolicy::Enabled),
        json::Field("can_disable", &TelemetryPolicy::CanDisable),
        json::Field("grace_hours", &TelemetryPolicy::GraceHours, json::WhenSet),
        json::Field("blocked", &TelemetryPolicy::Blocked, json::WhenSet),
        json::Field("blocked_reason", &TelemetryPolicy::BlockedReason, json::WhenSet),
    };
}

// Each also answers for an account without a policy: it is not refused, reports, and may not stop that.
bool Refused(const std::optional<TelemetryPolicy>& policy);
bool ReportingRequired(const std::optional<TelemetryPolicy>& policy);
bool MayDisable(const std::optional<TelemetryPolicy>& policy);

struct UserResponse {
    Uuid ID{};
    std::string Email{};
    std::string Name{};
    std::string Bio{};
    std::string AvatarURL{};
    std::string FirstName{};
    std::string LastName{};
    std::string Plan{};
    // An absent policy differs from a default one: ReportingRequired says yes without a policy,
    // but no for one whose flags are all false.
    std::optional<TelemetryPolicy> Telemetry{};
};
constexpr auto JsonFields(const UserResponse&) {
    return json::Fields{
        json::Field("id", &UserResponse::ID),
        json::Field("email", &UserResponse::Email),
        json::Field("name", &UserResponse::Name),
        json::Field("bio", &UserResponse::Bio, json::WhenSet),
        json::Field("avatarurl", &UserResponse::AvatarURL, json::WhenSet),
        json::Field("firstname", &UserResponse::FirstName, json::WhenSet),
        json::Field("lastname", &UserResponse::LastName, json::WhenSet),
        json::Field("plan", &UserResponse::Plan, json::WhenSet),
        json::Field("telemetry", &UserResponse::Telemetry, json::WhenSet),
    };
}

}  // namespace sdk
