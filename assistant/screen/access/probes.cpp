#include "assistant/screen/access/probes.h"

#include "base/text.h"

namespace screen {
namespace {

constexpr std::chrono::seconds captureTrust{15};  // a real capture costs a process and a file
constexpr std::chrono::seconds captureLimit{8};

struct permission {
    std::string_view ID, Name, Enables, SettingsURL, Why, HowTo;
};
constexpr permission screenRecording{
    .ID = ScreenRecordingID,
    .Name = "Screen Recording",
    .Enables = "See your screen and other apps' windows, for screenshots and the live Screen view.",
    .SettingsURL = "x-apple.systempreferences:com.apple.preference.security?Privacy_ScreenCapture",
    .Why = "Needed to see your screen.",
    .HowTo =
        "Open System Settings → Privacy & Security → Screen & System Audio Recording, and switch KovoWenlo on. "
        "macOS may ask you to quit and reopen the app.",
};
constexpr permission accessibility{
    .ID = AccessibilityID,
    .Name = "Accessibility",
    .Enables = "Click, type and use the keyboard in other apps, and read their buttons and fields.",
    .SettingsURL = "x-apple.systempreferences:com.apple.preference.security?Privacy_Accessibility",
    .Why = "Needed to move the mouse and type on your keyboard.",
    .HowTo = "Open System Settings → Privacy & Security → Accessibility, and switch KovoWenlo on.",
};
constexpr std::string_view howToRestart =
    "If KovoWenlo is already switched on in System Settings → Privacy & Security → Screen & System Audio "
    "Recording, macOS is still holding the old answer: quit and reopen KovoWenlo. If it keeps asking after a "
    "restart, remove KovoWenlo from that list with the − button and add it again.";

// Only a Mac has a switch to send the person to.
std::string onMac(const Ports& ports, std::string_view words) {
    return std::string(ports.System == System::Mac ? words : "");
}

Access accessOf(const Ports& ports, const permission& which, std::string_view status, std::string detail) {
    return {.ID = std::string(which.ID),
            .Name = std::string(which.Name),
            .Enables = std::string(which.Enables),
            .Status = std::string(status),
            .SettingsURL = onMac(ports, which.SettingsURL),
            .Detail = std::move(detail),
            .Grantable = ports.System == System::Mac};
}

PermissionState stateOf(const Ports& ports, const permission& which, std::string_view status,
                        std::string detail) {
    return {.Name = std::string(which.Name),
            .Granted = status == StatusGranted,
            .Why = std::string(which.Why),
            .Detail = std::move(detail),
            .HowTo = onMac(ports, which.HowTo),
            .SettingsURL = onMac(ports, which.SettingsURL),
            .NeedsRestart = status == StatusNeedsRestart};
}

std::string whyNoControls(PermissionsPort& port) {
    auto obstacle = port.Obstacle(Ability::ReadControls);
    return obstacle.empty() ? "Kovo Wenlo is not switched on in Privacy & Security → Accessibility." : obstacle;
}

base::Error lacksAccessibility(const Ports& ports, std::string detail) {
    return base::Error::Of(PermissionError{.ID = onMac(ports, accessibility.ID),
                                           .Name = std::string(accessibility.Name),
                                           .Detail = std::move(detail)});
}

}  // namespace

bool Probes::capturedLately() {
    std::lock_guard lock(mutex);
    return lastCapture && base::Context::Clock::now() - *lastCapture < captureTrust;
}

Probes::status Probes::screenRecordingStatus(base::Context& ctx) {
    auto& port = *ports.Permissions;
    if (!port.Allowed(Ability::Capture)) {
        if (auto obstacle = port.Obstacle(Ability::Capture); !obstacle.empty())
            return {StatusNotGranted, obstacle};
        return {StatusNotGranted,
                captureRequested
                    ? "Switched on already? Quit and reopen Kovo Wenlo: macOS may apply it only then."
                    : "Kovo Wenlo is not switched on in Privacy & Security → Screen & System Audio Recording."};
    }
    if (capturedLately()) return {StatusGranted};

    base::Context trying(ctx, captureLimit);
    if (auto tried = port.TryCapture(trying); !tried) {
        const auto& why = tried.error().Text();
        if (ports.System != System::Mac)
            return {StatusNotGranted, "The screen cannot be captured (" + why + ")."};
        return {StatusNeedsRestart, "It is switched on, but macOS still refuses the capture (" + why +
                                        "). Quit and reopen Kovo Wenlo."};
    }
    std::lock_guard lock(mutex);
    lastCapture = base::Context::Clock::now();
    return {StatusGranted};
}

Probes::status Probes::accessibilityStatus() {
    auto& port = *ports.Permissions;
    // Elsewhere the two have nothing to do with each other: a desktop without trees still takes clicks.
    if (ports.System == System::Mac && !port.Allowed(Ability::ReadControls))
        return {StatusNotGranted, whyNoControls(port)};
    if (port.Allowed(Ability::PostInput)) return {StatusGranted};
    if (auto obstacle = port.Obstacle(Ability::PostInput); !obstacle.empty())
        return {StatusNotGranted, obstacle};
    return {
        StatusNeedsRestart,
        "It is switched on, but macOS still refuses Kovo Wenlo's clicks and keys. Quit and reopen Kovo Wenlo."};
}

std::vector<Access> Probes::ProbeAccess(base::Context& ctx) {
    auto seeing = screenRecordingStatus(ctx), working = accessibilityStatus();
    auto capture = accessOf(ports, screenRecording, seeing.Word, seeing.Detail);
    capture.RestartMayHelp = seeing.Word == StatusNotGranted && captureRequested;
    return {capture, accessOf(ports, accessibility, working.Word, working.Detail)};
}

void Probes::RequestAccess(std::string_view id) {
    if (ports.System != System::Mac) return;
    if (id == AccessibilityID) ports.Permissions->Request(Ability::ReadControls);
    if (id != ScreenRecordingID) return;
    captureRequested = true;
    ports.Permissions->Request(Ability::Capture);
}

base::Result<> Probes::OpenSettingsPane(std::string_view url) {
    if (text::Trim(url).empty()) return {};
    return ports.Permissions->OpenSettings(std::string(url));
}

PermissionState Probes::ProbeScreenRecording(base::Context& ctx) {
    auto now = screenRecordingStatus(ctx);
    auto state = stateOf(ports, screenRecording, now.Word, now.Detail);
    if (state.NeedsRestart) state.HowTo = howToRestart;
    return state;
}

PermissionState Probes::ProbeAccessibility() {
    auto now = accessibilityStatus();
    return stateOf(ports, accessibility, now.Word, now.Detail);
}

PermissionReport Probes::Preflight(base::Context& ctx, std::string_view scope) {
    const PermissionState unneeded{
        .Name = std::string(accessibility.Name), .Granted = true, .NotRequired = true};
    return {.Platform = ports.System == System::Mac ? "macOS" : "Linux",
            .Capture = ProbeScreenRecording(ctx),
            .Input = scope == "full" ? ProbeAccessibility() : unneeded};
}

base::Result<> Probes::InputAccess() {
    auto now = accessibilityStatus();
    if (now.Word != StatusGranted) return lacksAccessibility(ports, now.Detail);
    return {};
}

bool Probes::ControlsOnly() { return !ports.Permissions->Obstacle(Ability::Capture).empty() && AXAccess(); }

base::Result<> Probes::AXAccess() {
    if (!ports.Permissions->Allowed(Ability::ReadControls))
        return lacksAccessibility(ports, whyNoControls(*ports.Permissions));
    return {};
}

}  // namespace screen
