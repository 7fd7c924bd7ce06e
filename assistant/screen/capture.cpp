/*
 * Takes screenshots of a display or one window as PNG strings and turns failures into sentences
 * that can be shown. Both captures ask Available first, then run the platform call under a context
 * limited to ten seconds, and pass its outcome through pictureOf. A window capture is also checked
 * on both sides: its id must be in the current window list beforehand, and the picture must be big
 * enough afterwards.
 */
#include "assistant/screen/capture.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "picture/picture.h"

namespace screen {
namespace {

using namespace std::chrono_literals;

constexpr auto probeLimit = 8s;
constexpr auto captureLimit = 10s;
constexpr int smallestSide = 80;
constexpr std::size_t hintedWindows = 8;

std::string availableWindowIDs(const std::vector<Window>& windows) {
    if (windows.empty()) return "No windows are currently listed.";
    std::vector<std::string> items;
    for (const auto& window : windows) {
        // The ellipsis goes in only when a ninth window turns up, so exactly eight are listed
        // without one.
        if (items.size() == hintedWindows) {
            items.push_back("…");
            break;
        }
        items.push_back(fmt::format("{} ({})", window.ID, window.App));
        if (!window.Title.empty()) items.back() += ": " + window.Title;
    }
    return "Available ids: " + text::Join(items, ", ") + ". Use list_windows for the full list.";
}

base::Result<std::string> pictureOf(base::Context& ctx, base::Result<std::string> taken,
                                    std::string_view whenEmpty) {
    // The context given here is the limited one, so a failure after the ten seconds reads as a
    // timeout and not as whatever the stopped capture reported. A picture that did arrive is kept
    // even if the time is up by then.
    if (!taken && ctx.Cancelled()) return ctx.Cause()->WithText("the screenshot timed out");
    if (taken && taken->empty()) return base::Error(std::string(whenEmpty));
    return taken;
}

}  // namespace

base::Result<> Available(Computer& computer) {
    if (const auto missing = computer.Ports.Display->MissingTool()) return base::Error(*missing);
    // Not the caller's: a probe that it cut short would read as a missing permission.
    base::Context background;
    base::Context probing(background, probeLimit);
    const auto state = computer.Probes.ProbeScreenRecording(probing);
    if (state.Granted) return {};

    const auto reason =
        state.Detail.empty() ? "Screen Recording permission has not been granted" : state.Detail;
    const auto advice = state.NeedsRestart
                            ? "The permission is on but macOS only picks it up at launch — restart the app"
                            : state.HowTo;
    if (advice.empty()) return base::Error(reason);
    // The detail may or may not end with a full stop: "Not granted" and "Not granted." both give
    // "Not granted. " before the advice.
    return base::Error(reason + (reason.ends_with('.') ? " " : ". ") + advice);
}

base::Result<std::string> Capture(base::Context& ctx, Computer& computer, int display) {
    TRY(Available(computer));
    base::Context limited(ctx, captureLimit);
    return pictureOf(limited, computer.Ports.Display->Capture(limited, display),
                     "the screenshot could not be read; the screen-capture permission may have been denied");
}

base::Result<std::string> CaptureWindow(base::Context& ctx, Computer& computer, int id) {
    if (id <= 0) return base::Error("no window id given");
    TRY(Available(computer));
    base::Context limited(ctx, captureLimit);
    auto& display = *computer.Ports.Display;
    const auto windows = display.Windows();
    // When the windows cannot be listed, this check is skipped and the capture itself decides.
    if (windows && std::ranges::find(*windows, id, &Window::ID) == windows->end())
        return base::Error(fmt::format("no window has id {}. {}", id, availableWindowIDs(*windows)));

    auto png = TRY(pictureOf(limited, display.CaptureWindow(limited, id),
                             "that window could not be captured; it may have closed"));
    const auto size = picture::Measure(png);
    // The shorter side decides: 300x79 is refused and 80x80 passes. A picture that cannot be
    // measured is returned as it is.
    if (size && std::min(size->Width, size->Height) < smallestSide)
        return base::Error(
            fmt::format("window {} captured only {}x{} pixels, which is too small to read — it may be "
                        "minimised or offscreen. Raise it first with raise_window, or take a full screenshot",
                        id, size->Width, size->Height));
    return png;
}

}  // namespace screen
