#include "assistant/screen/system/mac/sides.h"
#include "base/files/files.h"
#include "base/hold.h"
#include "base/process/process.h"

namespace screen {
namespace {

constexpr std::uint32_t mostDisplays = 16;

Rect rectOf(CGRect bounds) { return {bounds.origin.x, bounds.origin.y, bounds.size.width, bounds.size.height}; }

class display : public DisplayPort {
public:
    std::vector<Rect> Displays() override {
        CGDirectDisplayID ids[mostDisplays];
        std::uint32_t count = 0;
        if (CGGetActiveDisplayList(mostDisplays, ids, &count) != kCGErrorSuccess || count == 0)
            return {rectOf(CGDisplayBounds(CGMainDisplayID()))};
        std::vector<Rect> all;
        for (std::uint32_t i = 0; i < count; i++) all.push_back(rectOf(CGDisplayBounds(ids[i])));
        return all;
    }

    Point Pointer() override {
        CGEventRef event = CGEventCreate(nullptr);
        if (!event) return {};
        const CGPoint at = CGEventGetLocation(event);
        CFRelease(event);
        return {int(at.x), int(at.y)};
    }

    base::Result<std::vector<Window>> Windows() override {
        @autoreleasepool {
            NSArray<NSDictionary*>* listed = OnScreenWindows();
            if (!listed) return base::Error("the window list could not be read");
            std::vector<Window> all;
            for (NSDictionary* each in listed) {
                CGRect bounds;
                NSDictionary* place = each[(id)kCGWindowBounds];
                if ([each[(id)kCGWindowLayer] intValue] != 0 || !place ||
                    !CGRectMakeWithDictionaryRepresentation((__bridge CFDictionaryRef)place, &bounds))
                    continue;
                const Window window{FromCocoa(each[(id)kCGWindowName]),
                                    FromCocoa(each[(id)kCGWindowOwnerName]),
                                    [each[(id)kCGWindowNumber] intValue],
                                    [each[(id)kCGWindowOwnerPID] intValue],
                                    int(bounds.origin.x),
                                    int(bounds.origin.y),
                                    int(bounds.size.width),
                                    int(bounds.size.height)};
                if (WorthListing(window)) all.push_back(window);
            }
            return all;
        }
    }

    std::optional<std::string> MissingTool() override {
        if (base::FindProgram("screencapture")) return std::nullopt;
        return "screencapture is missing from this macOS install, so the screen cannot be captured";
    }

    base::Result<std::string> Capture(base::Context& ctx, int number) override {
        if (number < 1) return ScreenCapture(ctx, {"-x", "-o"});
        return ScreenCapture(ctx, {"-x", "-o", "-D", std::to_string(number)});
    }

    base::Result<std::string> CaptureWindow(base::Context& ctx, int window) override {
        return ScreenCapture(ctx, {"-x", "-o", "-l", std::to_string(window)});
    }
};

}  // namespace

NSArray<NSDictionary*>* OnScreenWindows() {
    return CFBridgingRelease(CGWindowListCopyWindowInfo(
        kCGWindowListOptionOnScreenOnly | kCGWindowListExcludeDesktopElements, kCGNullWindowID));
}

base::Result<std::string> ScreenCapture(base::Context& ctx, std::vector<std::string> options) {
    const auto folder = TRY(files::MakeTemporaryFolder("kovowenlo-screen-*"));
    const base::Hold removal([&] { (void)files::RemoveAll(folder); });  // the system clears what stays
    const auto path = files::Join(folder, "screen.png");
    options.insert(options.begin(), "screencapture");
    options.push_back(path);
    TRY(RunTool(ctx, std::move(options)));
    return files::Read(path).value_or("");
}

std::shared_ptr<DisplayPort> NewDisplay() { return std::make_shared<display>(); }

}  // namespace screen
