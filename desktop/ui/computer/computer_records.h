// What the routes of computer use and of the live view take and give.
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "assistant/screen/ports/permission.h"

namespace ui {

struct ComputerUseRequest {
    std::string ChatID;
    std::string Scope;  // "none", "browser", "screen" or "full"; for the route that sets it
};
constexpr auto JsonFields(const ComputerUseRequest&) {
    return json::Fields{
        json::Field("chatId", &ComputerUseRequest::ChatID),
        json::Field("scope", &ComputerUseRequest::Scope, json::WhenSet),
    };
}

struct ComputerUseState {
    std::string Scope;
    bool Browsing = false, CanBrowse = true;
    bool Held = false;
    std::string Platform;
    screen::PermissionReport Permissions;
    bool CanWatch = false, CanControl = false;
    std::vector<screen::PermissionState> MissingForWatch, MissingForFull;
    bool CaptureSupported = false;
    std::string CaptureReason;
    bool InputSupported = false;
    std::string InputReason;
    bool VisionModel = false, NeedsVision = false;
    std::string VisionReason;
};
constexpr auto JsonFields(const ComputerUseState&) {
    using json::Field;
    using State = ComputerUseState;
    return json::Fields{
        Field("browsing", &State::Browsing),
        Field("canBrowse", &State::CanBrowse),
        Field("canControl", &State::CanControl),
        Field("canWatch", &State::CanWatch),
        Field("captureReason", &State::CaptureReason),
        Field("captureSupported", &State::CaptureSupported),
        Field("held", &State::Held),
        Field("inputReason", &State::InputReason),
        Field("inputSupported", &State::InputSupported),
        Field("missingForFull", &State::MissingForFull),
        Field("missingForWatch", &State::MissingForWatch),
        Field("needsVision", &State::NeedsVision),
        Field("permissions", &State::Permissions),
        Field("platform", &State::Platform),
        Field("scope", &State::Scope),
        Field("visionModel", &State::VisionModel),
        Field("visionReason", &State::VisionReason),
    };
}

struct ScopeResponse {
    bool Browsing = false;
    std::string Scope;
    std::optional<bool> Stopped{};  // of the route that stops
};
constexpr auto JsonFields(const ScopeResponse&) {
    return json::Fields{
        json::Field("browsing", &ScopeResponse::Browsing),
        json::Field("scope", &ScopeResponse::Scope),
        json::Field("stopped", &ScopeResponse::Stopped, json::WhenSet),
    };
}

struct PermissionRequiredResponse {
    std::string Error = "permission required";
    std::vector<screen::PermissionState> Missing;
    std::string Platform;
    std::string Scope;  // as it stays
};
constexpr auto JsonFields(const PermissionRequiredResponse&) {
    return json::Fields{
        json::Field("error", &PermissionRequiredResponse::Error),
        json::Field("missing", &PermissionRequiredResponse::Missing),
        json::Field("platform", &PermissionRequiredResponse::Platform),
        json::Field("scope", &PermissionRequiredResponse::Scope),
    };
}

struct HeldResponse {
    bool Held = false;
};
constexpr auto JsonFields(const HeldResponse&) {
    return json::Fields{json::Field("held", &HeldResponse::Held)};
}

// Each route of the live view reads what it needs.
struct ViewRequest {
    std::string ChatID;
    int Width = 0, Height = 0;  // the largest picture wanted
    std::string Kind;           // "click", "scroll", "type" or "key"
    double X = 0, Y = 0;        // as fractions of the page
    double DeltaY = 0;
    std::string Text, Key;
};
constexpr auto JsonFields(const ViewRequest&) {
    using json::Field, json::WhenSet;
    return json::Fields{
        Field("chatId", &ViewRequest::ChatID),          Field("width", &ViewRequest::Width, WhenSet),
        Field("height", &ViewRequest::Height, WhenSet), Field("kind", &ViewRequest::Kind, WhenSet),
        Field("x", &ViewRequest::X, WhenSet),           Field("y", &ViewRequest::Y, WhenSet),
        Field("deltaY", &ViewRequest::DeltaY, WhenSet), Field("text", &ViewRequest::Text, WhenSet),
        Field("key", &ViewRequest::Key, WhenSet),
    };
}

struct ViewFrameResponse {
    bool Streaming = false;
    std::optional<std::string> Frame{};  // a JPEG in Base64; empty until there is one
    std::optional<int> Width{}, Height{};
    std::string Error{};
};
constexpr auto JsonFields(const ViewFrameResponse&) {
    return json::Fields{
        json::Field("error", &ViewFrameResponse::Error, json::WhenSet),
        json::Field("frame", &ViewFrameResponse::Frame, json::WhenSet),
        json::Field("height", &ViewFrameResponse::Height, json::WhenSet),
        json::Field("streaming", &ViewFrameResponse::Streaming),
        json::Field("width", &ViewFrameResponse::Width, json::WhenSet),
    };
}

struct ViewInputResponse {
    bool Clicked = false, Delivered = false;
};
constexpr auto JsonFields(const ViewInputResponse&) {
    return json::Fields{
        json::Field("clicked", &ViewInputResponse::Clicked, json::WhenSet),
        json::Field("delivered", &ViewInputResponse::Delivered, json::WhenSet),
    };
}

}  // namespace ui
