// Usage reports and request events, as the engine sends them to the account service.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json/json.h"
#include "base/time.h"

namespace sdk {

// Defines the plain structs that carry usage figures to the account service and its answers back,
// each paired with a JsonFields overload that ties members to wire names. Counters for a time
// window travel together in WenloTelemetryRequest, single inference requests in
// WenloRequestEventsRequest. The quoted keys, not the member names, are what gets written. The
// event spool stores WenloRequestEvent on disk through the same overload, so a changed key there
// affects saved lines as well as traffic.
struct WenloMachineProfile {
    std::string OS{};
    std::string Arch{};
    // MachineProfile() sets this and the two strings above by designated initialisers, which C++
    // accepts only in declaration order. The members below keep their defaults there.
    std::int64_t CPUCores = 0;
    std::int64_t TotalMemoryMB = 0;
    std::string Accelerator{};
    std::string AcceleratorName{};
    std::int64_t AcceleratorMemoryMB = 0;
};
// The argument has no name because only its type matters: it selects the overload for this struct.
// The list holds member pointers, not values, so one list serves any instance.
constexpr auto JsonFields(const WenloMachineProfile&) {
    return json::Fields{
        json::Field("os", &WenloMachineProfile::OS),
        json::Field("arch", &WenloMachineProfile::Arch),
        json::Field("cpu_cores", &WenloMachineProfile::CPUCores, json::WhenSet),
        json::Field("total_memory_mb", &WenloMachineProfile::TotalMemoryMB, json::WhenSet),
        json::Field("accelerator", &WenloMachineProfile::Accelerator, json::WhenSet),
        json::Field("accelerator_name", &WenloMachineProfile::AcceleratorName, json::WhenSet),
        json::Field("accelerator_memory_mb", &WenloMachineProfile::AcceleratorMemoryMB, json::WhenSet),
    };
}

// One model's counters for one report window.
struct WenloUsageReport {
    // Written even when empty, whereas an empty UserID is left out through WhenSet.
    std::string InstallID{};
    std::string DeviceOS{};
    std::string AppVersion{};
    std::string UserID{};
    std::string Model{};
    std::string ModelDigest{};
    std::string Engine{};
    std::string Source{};
    std::int64_t Requests = 0;
    // Marked WhenSet below, while Requests is not: a report states its number of requests even at
    // zero.
    std::int64_t Failures = 0;
    std::int64_t PromptTokens = 0;
    std::int64_t EvalTokens = 0;
    std::int64_t EvalDurationMS = 0;
    // A plain number, so zero can't be told from "not measured". WenloRequestEvent uses an
    // optional for that reason.
    std::int64_t TTFTMillis = 0;  // until the first token
    // Only the counts are sent, not the bounds of the buckets. A bucket is known by its position
    // alone, so both sides have to agree on number and order.
    std::vector<std::uint64_t> LatencyBuckets{};
    // Optional, so that a report without a profile differs from one whose profile holds only
    // defaults.
    std::optional<WenloMachineProfile> Machine{};
    base::Time WindowStart{};
    base::Time WindowEnd{};
};
// A new member reaches the service only when it is listed here too; nothing ties the struct and
// this list together.
constexpr auto JsonFields(const WenloUsageReport&) {
    return json::Fields{
        json::Field("install_id", &WenloUsageReport::InstallID),
        json::Field("device_os", &WenloUsageReport::DeviceOS),
        json::Field("app_version", &WenloUsageReport::AppVersion),
        json::Field("user_id", &WenloUsageReport::UserID, json::WhenSet),
        json::Field("model", &WenloUsageReport::Model),
        json::Field("model_digest", &WenloUsageReport::ModelDigest, json::WhenSet),
        json::Field("engine", &WenloUsageReport::Engine, json::WhenSet),
        json::Field("source", &WenloUsageReport::Source, json::WhenSet),
        json::Field("requests", &WenloUsageReport::Requests),
        json::Field("failures", &WenloUsageReport::Failures, json::WhenSet),
        json::Field("prompt_tokens", &WenloUsageReport::PromptTokens),
        json::Field("eval_tokens", &WenloUsageReport::EvalTokens),
        json::Field("eval_duration_ms", &WenloUsageReport::EvalDurationMS),
        json::Field("ttft_ms", &WenloUsageReport::TTFTMillis, json::WhenSet),
        json::Field("latency_buckets", &WenloUsageReport::LatencyBuckets, json::WhenSet),
        json::Field("machine", &WenloUsageReport::Machine, json::WhenSet),
        json::Field("window_start", &WenloUsageReport::WindowStart),
        json::Field("window_end", &WenloUsageReport::WindowEnd),
    };
}

// Requests and errors of one engine route for one window.
struct WenloAPIUsageReport {
    std::string InstallID{};
    std::string UserID{};
    std::string Endpoint{};
    // The same pair of counters that telemetry::APICounter keeps for each route.
    std::int64_t Requests = 0;
    std::int64_t Errors = 0;
    base::Time WindowStart{};
    base::Time WindowEnd{};
};
// errors has no WhenSet, unlike failures in the report by model, so a route without errors says so
// with an explicit zero.
constexpr auto JsonFields(const WenloAPIUsageReport&) {
    return json::Fields{
        json::Field("install_id", &WenloAPIUsageReport::InstallID),
        json::Field("user_id", &WenloAPIUsageReport::UserID, json::WhenSet),
        json::Field("endpoint", &WenloAPIUsageReport::Endpoint),
        json::Field("requests", &WenloAPIUsageReport::Requests),
        json::Field("errors", &WenloAPIUsageReport::Errors),
        json::Field("window_start", &WenloAPIUsageReport::WindowStart),
        json::Field("window_end", &WenloAPIUsageReport::WindowEnd),
    };
}

// Reports by model and reports by route share one request, and either list may be empty.
struct WenloTelemetryRequest {
    std::vector<WenloUsageReport> Reports{};
    std::vector<WenloAPIUsageReport> APIReports{};
};
// The two lists are marked differently for the empty case: NullWhenEmpty for reports, WhenSet for
// api_reports. A request with route counts only depends on this, so swapping the marks would
// change its form on the wire.
constexpr auto JsonFields(const WenloTelemetryRequest&) {
    return json::Fields{
        json::Field("reports", &WenloTelemetryRequest::Reports, json::NullWhenEmpty),
        json::Field("api_reports", &WenloTelemetryRequest::APIReports, json::WhenSet),
    };
}

struct WenloTelemetryResponse {
    std::int64_t Accepted = 0;
    bool Disabled = false;
    // In seconds, while the durations in the reports are in milliseconds.
    std::int64_t RetryAfterSeconds = 0;
};
constexpr auto JsonFields(const WenloTelemetryResponse&) {
    return json::Fields{
        json::Field("accepted", &WenloTelemetryResponse::Accepted),
        json::Field("disabled", &WenloTelemetryResponse::Disabled, json::WhenSet),
        json::Field("retry_after_seconds", &WenloTelemetryResponse::RetryAfterSeconds, json::WhenSet),
    };
}

// One inference request.
struct WenloRequestEvent {
    // Nothing here makes up an id. Whoever creates the event has to set it, or an empty one is
    // written.
    std::string EventID{};
    std::string InstallID{};
    std::string UserID{};
    std::string DeviceOS{};
    std::string AppVersion{};
    std::string Model{};
    std::string ModelDigest{};
    std::string Engine{};
    std::string Source{};
    std::string Endpoint{};
    bool Streaming = false;
    // False by default, so the maker of the event has to set it for a request that went well.
    bool Success = false;
    std::string ErrorKind{};
    std::int64_t PromptTokens = 0;
    std::int64_t EvalTokens = 0;
    std::int64_t LoadDurationMS = 0;
    std::int64_t PromptEvalDurationMS = 0;
    std::int64_t EvalDurationMS = 0;
    std::int64_t TotalDurationMS = 0;
    // An optional keeps a measured 0 ms apart from no token at all.
    std::optional<std::int64_t> TTFTMillis{};  // none: no token came
    base::Time StartedAt{};
    // Free-form, but it counts towards the length of the event's line. The spool passes over lines
    // longer than 1 MiB when loading, so this has to stay well below that.
    json::Object Extra{};
};
// Used in both directions: the spool writes a line with this list and later reads it back. After a
// key is renamed, segments already on disk still hold the old one. streaming and success have no
// WhenSet, so a false value is written out.
constexpr auto JsonFields(const WenloRequestEvent&) {
    return json::Fields{
        json::Field("event_id", &WenloRequestEvent::EventID),
        json::Field("install_id", &WenloRequestEvent::InstallID, json::WhenSet),
        json::Field("user_id", &WenloRequestEvent::UserID, json::WhenSet),
        json::Field("device_os", &WenloRequestEvent::DeviceOS, json::WhenSet),
        json::Field("app_version", &WenloRequestEvent::AppVersion, json::WhenSet),
        json::Field("model", &WenloRequestEvent::Model),
        json::Field("model_digest", &WenloRequestEvent::ModelDigest, json::WhenSet),
        json::Field("engine", &WenloRequestEvent::Engine, json::WhenSet),
        json::Field("source", &WenloRequestEvent::Source, json::WhenSet),
        json::Field("endpoint", &WenloRequestEvent::Endpoint, json::WhenSet),
        json::Field("streaming", &WenloRequestEvent::Streaming),
        json::Field("success", &WenloRequestEvent::Success),
        json::Field("error_kind", &WenloRequestEvent::ErrorKind, json::WhenSet),
        json::Field("prompt_tokens", &WenloRequestEvent::PromptTokens),
        json::Field("eval_tokens", &WenloRequestEvent::EvalTokens),
        json::Field("load_duration_ms", &WenloRequestEvent::LoadDurationMS, json::WhenSet),
        json::Field("prompt_eval_duration_ms", &WenloRequestEvent::PromptEvalDurationMS, json::WhenSet),
        json::Field("eval_duration_ms", &WenloRequestEvent::EvalDurationMS, json::WhenSet),
        json::Field("total_duration_ms", &WenloRequestEvent::TotalDurationMS),
        json::Field("ttft_ms", &WenloRequestEvent::TTFTMillis, json::WhenSet),
        json::Field("started_at", &WenloRequestEvent::StartedAt),
        json::Field("extra", &WenloRequestEvent::Extra, json::WhenSet),
    };
}

struct WenloRequestEventsRequest {
    // Has no WhenSet, so the sender must set it: a forgotten version goes out as 0.
    std::int64_t SchemaVersion = 0;
    std::vector<WenloRequestEvent> Events{};
};
// events carries no mark for the empty case, unlike both lists of WenloTelemetryRequest.
constexpr auto JsonFields(const WenloRequestEventsRequest&) {
    return json::Fields{
        json::Field("schema_version", &WenloRequestEventsRequest::SchemaVersion),
        json::Field("events", &WenloRequestEventsRequest::Events),
    };
}

// Like WenloTelemetryResponse, but without a time to wait before the next try.
struct WenloRequestEventsResponse {
    std::int64_t Accepted = 0;
    bool Disabled = false;
};
constexpr auto JsonFields(const WenloRequestEventsResponse&) {
    return json::Fields{
        json::Field("accepted", &WenloRequestEventsResponse::Accepted),
        json::Field("disabled", &WenloRequestEventsResponse::Disabled, json::WhenSet),
    };
}

}  // namespace sdk
