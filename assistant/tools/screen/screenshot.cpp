/*
 * Captures a display or a single window and tells the model how to turn a position in the picture
 * into click coordinates. Execute first asks the controller whether looking is allowed; a positive
 * window id then wins over a display number. A display's picture is resized so that one pixel is
 * one point where the size limit permits, and a window's picture skips that step. Either way the
 * picture is measured as it will be sent, and the notes give the factor and offset that remain.
 */
#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "assistant/screen/access/displays.h"
#include "assistant/screen/capture.h"
#include "assistant/screen/words/lines.h"
#include "assistant/tools/formats/image_result.h"
#include "assistant/tools/screen/core/tool.h"
#include "assistant/tools/screen/tools.h"
#include "picture/picture.h"

namespace tools {
namespace {

constexpr int longestSide = 2000;  // what a model takes
constexpr int jpegQuality = 82;

// The one of that number, else the one under the pointer. Of no size when none is known.
screen::Display displayNumbered(screen::DisplayPort& port, int number) {
    // Zero and below mean that no particular display was asked for.
    if (number <= 0) return screen::ActiveDisplay(port);
    const auto all = port.Displays();
    // Without a size the picture can still be sent: resizeForClicks fails, captureDisplay falls
    // back to the PNG, and clickNote adds nothing.
    if (all.empty()) return {.Index = number};
    // Numbers count from 1, so 2 reads all[1]. cmp_less_equal compares the signed number with the
    // unsigned size without converting either.
    const auto& bounds = std::cmp_less_equal(number, all.size()) ? all[number - 1] : all.front();
    return {number, int(bounds.X), int(bounds.Y), int(bounds.Width), int(bounds.Height)};
}

// One pixel for each point of the display, as far as a model takes that.
base::Result<std::string> resizeForClicks(const std::string& png, const screen::Display& display) {
    if (display.Width <= 0 || display.Height <= 0)
        return base::Error(fmt::format("invalid target size {}x{}", display.Width, display.Height));
    // The factor never drops below 1, so a small display is not enlarged past its points. A
    // 2560x64 display gives 2560 / 2000 = 1.28 and becomes 2000x50, while a 320x200 one stays
    // 320x200 even if it was captured at 640x400.
    const double factor = std::max(1.0, double(std::max(display.Width, display.Height)) / longestSide);
    const int width = std::max(1, int(std::lround(display.Width / factor)));
    // A very thin display could round to nothing: 8000x1 has factor 4 and height 0.25, which
    // rounds to 0 and is lifted to 1.
    const int height = std::max(1, int(std::lround(display.Height / factor)));
    auto image = TRY(picture::Decode(png));
    if (image.Width != width || image.Height != height) image = picture::Scale(image, width, height);
    return picture::EncodeJpeg(image, jpegQuality);
}

// What to do with a position in the picture as it is sent; none when its pixels are points already.
std::optional<std::string> scalingNote(const ToolResult& shot, std::string_view shows, int width, int height) {
    // Measures the bytes that are really sent, not the size intended, so the factor fits whatever
    // was done to the picture before.
    const auto sent = picture::Measure(shot.Images.front().Bytes);
    if (!sent || width <= 0 || height <= 0 || sent->Width == width) return std::nullopt;
    // Divides the longer sides, where rounding weighs least, and turns sent pixels back into
    // points. The factor can be below 1: a window 200 wide captured at 400 gives 0.5. The sentence
    // is left open, for the callers to close with "first." or "before passing it…".
    const double factor = double(std::max(width, height)) / std::max(sent->Width, sent->Height);
    return fmt::format(
        " This image is {}x{} but the {} is {}x{}: MULTIPLY every x and y read off this image by {:.4g}",
        sent->Width, sent->Height, shows, width, height, factor);
}

std::string clickNote(const ToolResult& shot, const screen::Display& display) {
    if (display.Width <= 0 || display.Height <= 0) return {};
    const auto scaling = scalingNote(shot, "screen", display.Width, display.Height);
    // Scaling has to come first because the offset is already in points. On a display at 2560,10
    // with factor 1.5, y = 100 in the picture is 100 * 1.5 + 10 = 160 on the screen.
    if (display.X != 0 || display.Y != 0)
        return (scaling ? *scaling + " first." : "") +
               fmt::format(
                   " This is display {} ({}x{}), which sits at {},{} in the screen coordinate space. "
                   "ADD {} to every x and {} to every y read off this image before passing it to "
                   "computer_click or computer_move.",
                   display.Index, display.Width, display.Height, display.X, display.Y, display.X, display.Y);
    // A display at 0,0 has no offset to add, so the factor alone is enough.
    if (scaling) return *scaling + " before passing it to computer_click or computer_move.";
    return fmt::format(
        " This image is {}x{} and its pixel positions ARE the click coordinates: read a position straight off "
        "the image and pass it to computer_click or computer_move unchanged, with no scaling.",
        display.Width, display.Height);
}

// The controller in the options goes to the base class, which the methods reach as control. The
// rest of the options are kept for the warning and for the callback on each shot.
class screenshotTool : public ScreenTool {
public:
    explicit screenshotTool(const ScreenCaptureOptions& options)
        : ScreenTool(options.Control, "screenshot",
                     "Capture the screen and look at it. Use this to see something that is not in a file: a "
                     "running application, a dialog, a rendered page, an error the user is looking at. Prefer "
                     "reading files when the answer is in a file — a screenshot costs far more context than "
                     "the text does.",
                     {},
                     {
                         {"display", schema::Integer("Which display to capture, 1-based. Omit for the one "
                                                     "the pointer is on.")},
                         {"window", schema::Integer("Capture ONE window by its id from list_windows, instead "
                                                    "of the whole screen. Prefer this when working in a "
                                                    "specific application: it shows only that window, so "
                                                    "nothing else on the user's screen is captured.")},
                     }),
          options(options) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        // The same test as in Execute, so that a call giving both window and display is classified
        // as the capture that will run.
        if (const int window = SmallInt(arguments, "window"); window > 0) return classifyWindow(window);
        const int display = SmallInt(arguments, "display");
        const auto scope = display > 0 ? fmt::format("display {}", display) : "screen";
        return {.Risk = Risk::Write,
                .Summary = "capture the " + scope,
                .Warning = warning("Everything currently visible is captured",
                                   ", including any other window on screen"),
                .Scope = scope};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        // Has to come before either capture: once the person has stopped computer control, no
        // picture may be taken.
        TRY(control->AllowView());
        if (const int window = SmallInt(arguments, "window"); window > 0) return captureWindow(ctx, window);
        return captureDisplay(ctx, SmallInt(arguments, "display"));
    }

private:
    // For a local model the text is what plus more. For a cloud model, where the picture goes
    // takes the place of more, as in "… is captured and SENT to far, off this machine."
    std::string warning(std::string_view what, std::string_view more) const {
        if (!options.CloudModel) return fmt::format("{}{}.", what, more);
        return fmt::format("{} and SENT to {}, off this machine.", what,
                           options.ModelName.empty() ? "a remote model" : options.ModelName);
    }

    // Who allows pictures of one program's windows has not allowed those of the screen.
    Classification classifyWindow(int id) const {
        // These stand when the id is not among the open windows, so the call can be classified
        // even then.
        auto summary = fmt::format("capture window {}", id), scope = fmt::format("window {}", id);
        // A listing that fails counts as an empty one, since a classification cannot report an
        // error.
        for (const auto& window :
             control->Computer.Ports.Display->Windows().value_or(std::vector<screen::Window>{}))
            if (window.ID == id) {
                summary = "capture the window " + screen::WindowName(window);
                // Two windows of one program share this scope, whatever their ids.
                scope = "windows of " + window.App;
            }
        return {.Risk = Risk::Write,
                .Summary = summary,
                .Warning = warning("That window alone is captured", ""),
                .Scope = scope};
    }

    // Runs straight after a successful capture, before any resizing, so OnShot sees the PNG at its
    // captured size even if a later step fails. The callback is optional.
    void taken(const std::string& png) {
        control->NoteScreen();
        if (options.OnShot) options.OnShot(png);
    }

    base::Result<ToolResult> captureDisplay(base::Context& ctx, int number) {
        // Settles the display first, so the capture, the resizing and the note all speak of the
        // same one.
        const auto display = displayNumbered(*control->Computer.Ports.Display, number);
        const auto png = TRY(screen::Capture(ctx, control->Computer, display.Index));
        taken(png);
        // A failure here does not end the call: the PNG is sent in place of the JPEG, and the file
        // name is chosen by the same result so that it matches the bytes.
        const auto jpeg = resizeForClicks(png, display);
        auto shot = TRY(ReadImageResult(jpeg.value_or(png), jpeg ? "screenshot.jpg" : "screenshot.png"));
        shot.Content = "Captured the screen. " + shot.Content + clickNote(shot, display);
        return shot;
    }

    base::Result<ToolResult> captureWindow(base::Context& ctx, int id) {
        const auto png = TRY(screen::CaptureWindow(ctx, control->Computer, id));
        taken(png);
        auto shot = TRY(ReadImageResult(png, "window.png"));
        // The window's size in points comes from the windows the controller has noted. If the id
        // is not among them, no factor is given.
        for (const auto& window : control->NotedWindows()) {
            if (window.ID != id) continue;
            if (const auto scaling = scalingNote(shot, "window", window.Width, window.Height))
                shot.Content += *scaling + " first.";
        }
        // The factor already in Content lands before the advice to add the window's x,y, which is
        // the order the sums need.
        shot.Content = fmt::format(
            "Captured window {} only. {} Positions in THIS image are relative to the window, so use "
            "list_windows to get its x,y and add them before clicking — or take a full screenshot when you "
            "need to click.",
            id, shot.Content);
        return shot;
    }

    const ScreenCaptureOptions options;
};

}  // namespace

std::shared_ptr<Tool> NewScreenshotTool(const ScreenCaptureOptions& options) {
    return std::make_shared<screenshotTool>(options);
}

}  // namespace tools
