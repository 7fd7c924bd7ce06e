/*
 * Keeps one web view behind the application's window: the first call to open or show builds it,
 * and later calls reuse it. Building registers the functions for the page before the navigation
 * begins. A path asked for before the page reports ready waits in `wanted`, and the ready call
 * then opens it. Slow work such as a file chooser runs on `threads` and comes back to the main
 * thread as a script to evaluate. Sizes go the other way: the page's resize calls fill a queue,
 * which one long-running thread empties into the store.
 */
#include "desktop/cmd/app/window.h"

#include <fmt/format.h>

#include <cmath>

#include "base/log.h"
#include "config/application.h"
#include "config/version.h"
#include "desktop/cmd/app/pickers.h"
#include "desktop/cmd/app/scripts.h"
#include "internal/browser/browser.h"

namespace webview {
// Stands in the namespace of ContextItem, where argument-dependent lookup finds it.
constexpr auto JsonFields(const ContextItem&) {
    return json::Fields{
        json::Field("label", &ContextItem::Label),
        json::Field("enabled", &ContextItem::Enabled),
        json::Field("separator", &ContextItem::Separator),
    };
}
}  // namespace webview

namespace app {
namespace {

using webview::Hint;

constexpr webview::Size defaultSize{1360, 960}, smallestSize{900, 660};
// Caps a stored side before it is narrowed to int: a width of 100,000 opens as 16,384.
constexpr std::int64_t longestSide = 16'384;
constexpr double zoomStep = 0.1;
constexpr std::chrono::milliseconds resizePause{100};

void openOutside(const std::string& address) {
    if (auto opened = browser::Open(address, browser::Schemes::WebAndMail); !opened)
        base::log::Warn("failed to open URL in browser", {{"url", address}, {"error", opened.error()}});
}

// Any other text, an empty one included, follows the system.
native::Appearance appearanceOf(std::string_view theme) {
    if (theme == "dark") return native::Appearance::Dark;
    return theme == "light" ? native::Appearance::Light : native::Appearance::System;
}

}  // namespace

void Window::Open(const std::string& path) {
    if (!view) return create(path);
    // The path goes in as a JSON string, so a quote in it cannot end the script's literal. The
    // doubled braces are fmt's way to write a plain {}.
    if (ready)
        view->Eval(fmt::format("history.pushState({{}}, '', {})", json::Write(path)));
    else
        wanted = path;
    // Runs in both cases, so a call made before the page is ready shows the window at once.
    view->Window().Show();
}

void Window::Show() {
    if (!view) return create("/");
    view->Window().Show();
}

void Window::create(const std::string& path) {
    view = std::make_unique<webview::WebView>(ctx, webview::Options{
                                                       .Origin = options.Origin,
                                                       .Title = "Kovo Wenlo",
                                                       .Debug = config::ApplicationDebug(),
                                                       .Menus = options.Menus,
                                                       .OnLocalLink = [this](const auto& to) { Open(to); },
                                                       .OnOutsideLink = openOutside,
                                                       .OnVisibility = [this](bool now) { visible = now; },
                                                   });
    view->Init(fmt::format("window.KOVOWENLO_PLATFORM = '{}';", config::RunningSystem));
    view->Init(scripts::history);
    view->Init(scripts::zoom);
    bindPageFunctions();
    applyStoredSize("failed to get window size");
    view->Navigate(path, {"token", options.Token});
    (void)threads.Start([this] { storeSizes(); });  // else the next start has the old size
}

void Window::bindPageFunctions() {
    // The lambdas capture what this reference refers to, not the local name, so they stay valid
    // after the function returns.
    auto& window = view->Window();
    view->Bind("zoomIn", [this] { view->SetZoom(view->GetZoom() + zoomStep); });
    view->Bind("zoomOut", [this] { view->SetZoom(view->GetZoom() - zoomStep); });
    view->Bind("zoomReset", [this] { view->SetZoom(1); });
    // `ready` is set before Open, which would otherwise put the path back into `wanted`. The
    // exchange empties `wanted`, so a further ready call just shows the window.
    view->Bind("ready", [this, &window] {
        ready = true;
        if (wanted.empty()) return window.Show();
        Open(std::exchange(wanted, ""));
    });
    view->Bind("activateKovoWenlo", [&window] { window.Show(); });
    view->Bind("close", [&window] { window.Hide(); });
    view->Bind<std::string>("setNativeTheme",
                            [](const auto& theme) { native::SetAppearance(appearanceOf(theme)); });
    // The flag changes before the size does, so that resize reports which the fixed size causes
    // are dropped, and those after the onboarding count again.
    view->Bind<bool>("setOnboardingWindow", [this, &window](bool fixed) {
        onboarding = fixed;
        if (fixed) return window.SetSize(smallestSize, Hint::Fixed);
        applyStoredSize("failed to restore window size");
    });
    // The name also picks the callback in the page: this answer goes to
    // window.__selectFilesCallback.
    view->Bind("selectFiles", [this] { pick("selectFiles", SelectFiles); });
    view->Bind<bool>("selectUploadFiles", [this](bool several) {
        pick("selectUploadFiles", [several](auto& picking) { return SelectUploadFiles(picking, several); });
    });
    view->Bind("selectMediaFiles", [this] { pick("selectMediaFiles", SelectMediaFiles); });
    // The dragged paths are fetched here and copied into the picker, since the picker runs on
    // another thread and the window belongs to this one.
    view->Bind("droppedFiles", [this, &window] {
        pick("droppedFiles", [paths = window.DraggedFiles()](auto&) { return ReadDroppedFiles(paths); });
    });
    view->Bind("drag", [&window] { window.Drag(); });
    view->Bind("doubleClick", [&window] { window.DoubleClick(); });
    view->Bind("selectWorkingDirectory", [this] { pick("selectWorkingDirectory", SelectWorkingDirectory); });
    view->Bind<std::vector<webview::ContextItem>>(
        "setContextMenuItems", [this](auto items) { view->SetContextItems(std::move(items)); });
    view->Bind<int, int>("resize", [this](int width, int height) {
        // A window that was never shown measures 0 × 0, and the onboarding's size is not the person's choice.
        // The page counts in its own pixels, which zooming makes larger.
        if (width <= 0 || height <= 0 || onboarding) return;
        // At a zoom of 1.2, a page width of 800 is stored as 960.
        sizes.TryPush({std::lround(width * view->GetZoom()), std::lround(height * view->GetZoom())});
    });
}

// The picker's text becomes part of the script as it stands, so it has to be a script expression,
// such as JSON. A page without the callback ignores the answer.
void Window::pick(const std::string& name, std::function<std::string(base::Context&)> picker) {
    const auto answer = [this, name](const std::string& value) {
        native::Dispatch(
            [this, script = fmt::format("window.__{}Callback?.({})", name, value)] { view->Eval(script); });
    };
    // If no thread starts, the page still gets an answer, null, and does not wait for one that
    // cannot come.
    if (!threads.Start([this, answer, picker] { answer(picker(ctx)); })) answer("null");
}

// A failed read is logged and then handled like a missing size. One bad side discards both: a
// stored 800 × 0 opens at 1360 × 960.
void Window::applyStoredSize(std::string_view failure) {
    const auto stored = store.WindowSize();
    if (!stored) base::log::Error(failure, {{"error", stored.error()}});
    auto size = defaultSize;
    if (stored && stored->Width > 0 && stored->Height > 0)
        size = {static_cast<int>(std::min(stored->Width, longestSide)),
                static_cast<int>(std::min(stored->Height, longestSide))};
    view->Window().SetSize(size, Hint::None);
    view->Window().SetSize(smallestSize, Hint::Minimum);
}

// Of a quick row of them, only the last.
void Window::storeSizes() {
    // Waits here without a time limit. The destructor cancels `ctx`, which ends this loop.
    while (auto size = sizes.Pop(ctx)) {
        while (true) {
            // A new size starts the pause anew: sizes at 0, 60 and 120 ms lead to one write, of
            // the third, at about 220 ms. If `ctx` ends during the pause, the size in hand is
            // still written.
            base::Context pause(ctx, resizePause);
            const auto next = sizes.Pop(pause);
            if (!next) break;
            size = next;
        }
        if (auto stored = store.SetWindowSize(*size); !stored)
            base::log::Error("failed to set window size", {{"error", stored.error()}});
    }
}

}  // namespace app
