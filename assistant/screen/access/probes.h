// Finds out whether the screen may be seen and worked, and words it.
#pragma once
#include <atomic>
#include <mutex>

#include "assistant/screen/ports/permission.h"
#include "assistant/screen/ports/ports.h"

namespace screen {

// One for the process. Safe to use from several threads.
class Probes {
public:
    explicit Probes(Ports ports) : ports(std::move(ports)) {}

    std::vector<Access> ProbeAccess(base::Context& ctx);  // screen recording, then accessibility
    void RequestAccess(std::string_view id);              // returns at once
    base::Result<> OpenSettingsPane(std::string_view url);

    PermissionState ProbeScreenRecording(base::Context& ctx);
    PermissionState ProbeAccessibility();
    PermissionReport Preflight(base::Context& ctx, std::string_view scope);

    // The gates; they fail with a PermissionError.
    base::Result<> InputAccess();  // before clicks and keys
    base::Result<> AXAccess();     // before another application is read

    // Other programs can be read and pressed, and nobody can allow pictures, clicks and keys: Wayland.
    bool ControlsOnly();

private:
    struct status {
        std::string_view Word;
        std::string Detail{};
    };
    status screenRecordingStatus(base::Context& ctx);
    status accessibilityStatus();
    bool capturedLately();

    const Ports ports;
    std::atomic<bool> captureRequested = false;

    // Guarded by mutex.
    std::mutex mutex;
    std::optional<base::Context::Clock::time_point> lastCapture;
};

}  // namespace screen
