#include "assistant/screen/system/system.h"

#include <algorithm>

#include "assistant/screen/system/mac/sides.h"
#include "base/process/process.h"
#include "base/text.h"

namespace screen {
namespace {

class idle : public IdlePort {
public:
    std::optional<Duration> SinceAnyInput() override { return since(kCGAnyInputEventType); }
    Duration SinceClick() override {
        return std::min(
            {since(kCGEventLeftMouseDown), since(kCGEventRightMouseDown), since(kCGEventOtherMouseDown)});
    }
    Duration SinceClickOrKey() override { return std::min(SinceClick(), since(kCGEventKeyDown)); }

private:
    static Duration since(CGEventType type) {
        const std::chrono::duration<double> time(
            CGEventSourceSecondsSinceLastEventType(kCGEventSourceStateHIDSystemState, type));
        return time < Never ? std::chrono::duration_cast<Duration>(time) : Never;
    }
};

class permissions : public PermissionsPort {
public:
    bool Allowed(Ability ability) override {
        if (ability == Ability::Capture) return CGPreflightScreenCaptureAccess();
        return ability == Ability::ReadControls ? AXIsProcessTrusted() : CGPreflightPostEventAccess();
    }

    base::Result<> TryCapture(base::Context& ctx) override {
        if (!base::FindProgram("screencapture"))
            return base::Error("screencapture is missing from this macOS install");
        if (TRY(ScreenCapture(ctx, {"-x", "-R", "0,0,2,2"})).empty())
            return base::Error("macOS produced an empty image");
        return {};
    }

    // The system's prompt may keep the call waiting.
    void Request(Ability ability) override {
        dispatch_async(dispatch_get_global_queue(QOS_CLASS_USER_INITIATED, 0), ^{
          if (ability == Ability::Capture) return (void)CGRequestScreenCaptureAccess();
          AXIsProcessTrustedWithOptions((__bridge CFDictionaryRef)
                                            @{(__bridge NSString*)kAXTrustedCheckOptionPrompt : @YES});
        });
    }

    base::Result<> OpenSettings(const std::string& url) override {
        return base::StartDetached({.Arguments = {"open", url}});
    }
};

}  // namespace

base::Result<> RunTool(base::Context& ctx, std::vector<std::string> arguments) {
    const auto step = arguments.front() + " failed";
    const auto ended = TRY(base::Run(ctx, {.Arguments = std::move(arguments), .OutputLimit = 1 << 16}), step);
    if (ended.Status == 0) return {};
    const std::string said(text::Trim(ended.Errors));
    return base::Error(said.empty() ? "exit status " + std::to_string(ended.Status) : said).Wrap(step);
}

Ports SystemPorts() {
    return {.System = System::Mac,
            .Accessibility = NewAccessibility(),
            .Applications = NewApplications(),
            .Input = NewInput(),
            .Display = NewDisplay(),
            .Idle = std::make_shared<idle>(),
            .Permissions = std::make_shared<permissions>()};
}

}  // namespace screen
