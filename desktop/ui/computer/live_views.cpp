/*
 * Serves pictures of what a chat's agent works on and passes the person's clicks and keys to its
 * page. For the browser page, a start puts a stream into the table by chat; polls copy its newest
 * picture, and input acts on its page until a stop or another start removes it. The screen and
 * application windows need no stream: each poll captures, shrinks and encodes one picture. Streams
 * are shared, so one that a route is using outlives its removal from the table.
 */
#include "desktop/ui/computer/live_views.h"

#include <thread>

#include "assistant/browser/host.h"
#include "assistant/screen/access/displays.h"
#include "assistant/screen/capture.h"
#include "base/random.h"
#include "base/text.h"
#include "desktop/ui/computer/computer_records.h"
#include "picture/picture.h"

namespace ui {
namespace {

using namespace std::chrono_literals;

// The first is how long a page may cast nothing before screenshots take over, the second how long
// one screenshot may take.
constexpr auto firstFrameWait = 2s, screenshotLimit = 5s;
// The pause comes on top of the time a screenshot takes, so there are fewer than eight a second.
constexpr auto betweenScreenshots = 125ms;
constexpr int widestPreview = 1600, previewQuality = 70;

// The trimmed id is the key of the table of streams. An empty one passes here, so a start checks
// for it, and the input routes find no stream under it.
base::Result<ViewRequest> requestOf(const Call& call) {
    auto asked = call.Body<ViewRequest>();
    if (!asked) return Refusal(400, "that request could not be read");
    asked->ChatID = std::string(text::Trim(asked->ChatID));
    return asked;
}

// The chat's own tab also while the person holds it; one is opened only when there is none.
base::Result<browser::TabPtr> liveTabFor(base::Context& ctx, browser::Host& host, const std::string& chatID) {
    if (auto tab = host.Tab(host.CurrentAgentTab(chatID))) return tab;
    return TRY(host.AgentTab(ctx, chatID)).Tab;
}

base::Result<> deliver(base::Context& ctx, browser::Page& page, const ViewRequest& input) {
    if (input.Kind == "click") return page.ClickAtFraction(ctx, input.X, input.Y);
    if (input.Kind == "scroll") return page.ScrollAtFraction(ctx, input.X, input.Y, input.DeltaY);
    if (input.Kind == "key") return page.PressKey(ctx, input.Key);
    // Other kinds are refused here, so what follows is typing. Empty text counts as delivered
    // without a call to the page.
    if (input.Kind != "type") return base::Error("kind must be click, scroll, type or key");
    if (!input.Text.empty()) TRY(page.Call(ctx, "Input.insertText", {{"text", input.Text}}));
    return {};
}

base::Result<int> windowForApp(screen::DisplayPort& display, std::string_view name) {
    if (name.empty()) return base::Error("name an application to watch");
    auto windows = TRY(display.Windows());
    // Windows without a positive ID are no candidates, even if their name matches.
    std::erase_if(windows, [](const screen::Window& window) { return window.ID <= 0; });
    // A full match goes before a partial one, whatever the order of the windows: "notes" picks
    // Notes although Notes Helper comes first.
    for (const auto& window : windows)
        if (text::EqualFold(window.App, name)) return window.ID;
    // Only now does a part of the name do, so "note" finds Notes. The first such window is taken.
    for (const auto& window : windows)
        if (text::Lower(window.App).contains(text::Lower(name))) return window.ID;
    return base::Error("no window found for " + text::Quote(name));
}

base::Result<std::string> capture(base::Context& ctx, screen::Computer& computer, std::string_view source,
                                  std::string_view app) {
    auto& display = *computer.Ports.Display;
    if (source == "screen") return screen::Capture(ctx, computer, screen::ActiveDisplay(display).Index);
    if (source == "app") return screen::CaptureWindow(ctx, computer, TRY(windowForApp(display, app)));
    if (source == "browser")
        return base::Error(
            "the browser has no window to capture: it runs inside Kovo Wenlo. "
            "Open the Browser panel to watch the page");
    return base::Error("unknown view source " + text::Quote(source));
}

base::Result<ViewFrameResponse> shrinkForPreview(std::string_view png) {
    auto image = TRY(picture::Decode(png));
    if (image.Width > widestPreview) {
        // The product is formed in 64 bits, since height times 1600 may not fit an int. A picture
        // of 4000 by 2 would get height 0, which is raised to 1.
        const auto height = std::int64_t{image.Height} * widestPreview / image.Width;
        image = picture::Scale(image, widestPreview, std::max(1, static_cast<int>(height)));
    }
    const auto jpeg = TRY(picture::EncodeJpeg(image, previewQuality));
    return ViewFrameResponse{true, base::ToBase64(jpeg), image.Width, image.Height};
}

}  // namespace

// The newest picture of a page. None is skipped: the last of a burst is the one that stays on the screen.
class LiveViews::stream {
public:
    explicit stream(browser::TabPtr tab) : tab(std::move(tab)) {}
    // Wakes the screenshot thread, which the jthread member then joins. Without the cancel that
    // join would not end, because the loop watches life and not a stop token.
    ~stream() { life.Cancel(); }

    browser::Page& Page() const { return tab->Page(); }

    base::Result<> Start(base::Context& ctx, int maxWidth, int maxHeight) {
        // The callback keeps a pointer to this stream, so the stream must stay where it is until
        // the cast has ended. If the cast cannot start, no thread is started either.
        cast = TRY(Page().StartScreencast(ctx, maxWidth, maxHeight, [this](const browser::CastFrame& frame) {
            std::lock_guard lock(mutex);
            jpeg = frame.JPEG;
            width = static_cast<int>(frame.Width);
            height = static_cast<int>(frame.Height);
        }));
        fallback = std::jthread([this] { takeScreenshots(); });
        return {};
    }

    ViewFrameResponse Frame() {
        // Only the copy is made under the lock; encoding a large picture there would hold up the
        // next frame. The picture is empty until the first one arrives.
        std::unique_lock lock(mutex);
        ViewFrameResponse newest{true, jpeg, width, height};
        lock.unlock();
        newest.Frame = base::ToBase64(*newest.Frame);
        return newest;
    }

private:
    // For a page that casts nothing.
    void takeScreenshots() {
        // One cast frame within the first two seconds ends this thread for good.
        if (!life.Sleep(firstFrameWait) || !Frame().Frame->empty()) return;
        while (life.Sleep(betweenScreenshots)) {
            // Made from life, so the end of the stream also cuts short a screenshot under way.
            base::Context limited(life, screenshotLimit);
            auto shot = Page().Screenshot(limited);
            std::lock_guard lock(mutex);
            // A failed screenshot leaves the last picture in place, and the loop tries again.
            if (shot) jpeg = *std::move(shot);
        }
    }

    const browser::TabPtr tab;
    base::Context life;

    // Guarded by mutex.
    std::mutex mutex;
    std::string jpeg;
    int width = 0, height = 0;

    // Last: they use the rest.
    base::Hold cast;
    std::jthread fallback;
};

void LiveViews::StopBrowserView(std::string_view chatID) {
    std::unique_lock lock(mutex);
    // The entry is taken out under the lock but destroyed after it is released. Ending a stream
    // joins a thread, and other chats' routes would wait for that.
    const auto ending = streams.extract(std::string(text::Trim(chatID)));
    lock.unlock();
}

base::Result<> LiveViews::BrowserViewStartRoute(Call& call) {
    const auto asked = TRY(requestOf(call));
    if (asked.ChatID.empty()) return Refusal(400, "a chat id is required");
    if (!scopes.BrowsingFor(asked.ChatID))
        return Refusal(403, "turn on Browser for this chat before opening the live view");
    const auto tab = liveTabFor(call.Ctx, host, asked.ChatID);
    if (!tab) return Refusal(503, tab.error().Text());

    // The earlier stream ends before the new one begins, so a start that then fails leaves the
    // chat without a live view.
    StopBrowserView(asked.ChatID);
    auto begun = std::make_shared<stream>(*tab);
    if (const auto started = begun->Start(call.Ctx, asked.Width, asked.Height); !started)
        return Refusal(503, "the live view could not start: " + started.error().Text());
    {
        std::lock_guard lock(mutex);
        std::swap(streams[asked.ChatID], begun);  // that of a start at the same time ends outside the lock
    }
    return call.Answer(ViewFrameResponse{.Streaming = true});
}

base::Result<> LiveViews::BrowserViewFrameRoute(Call& call) {
    const auto chatID = call.TrimmedQuery("chatId");
    if (chatID.empty()) return Refusal(400, "a chat id is required");
    const auto source = call.TrimmedQuery("source");
    if (source.empty() || source == "page") {
        // No stream is an ordinary answer here, with Streaming false, whereas the input routes
        // pass on the 404.
        const auto found = streamOf(chatID);
        return call.Answer(found ? (*found)->Frame() : ViewFrameResponse());
    }
    const auto png = capture(call.Ctx, computer, source, call.TrimmedQuery("app"));
    const auto preview = png ? shrinkForPreview(*png) : png.error();
    // No refusal: the page shows the reason, and goes on polling.
    return call.Answer(preview ? *preview
                               : ViewFrameResponse{.Streaming = true, .Error = preview.error().Text()});
}

base::Result<> LiveViews::BrowserViewClickRoute(Call& call) {
    const auto asked = TRY(requestOf(call));
    // The shared pointer keeps the stream and its page through the click, even if a stop comes
    // meanwhile.
    const auto found = TRY(streamOf(asked.ChatID));
    if (const auto done = found->Page().ClickAtFraction(call.Ctx, asked.X, asked.Y); !done)
        return Refusal(400, done.error().Text());
    return call.Answer(ViewInputResponse{.Clicked = true});
}

base::Result<> LiveViews::BrowserViewInputRoute(Call& call) {
    const auto asked = TRY(requestOf(call));
    const auto found = TRY(streamOf(asked.ChatID));
    if (const auto done = deliver(call.Ctx, found->Page(), asked); !done)
        return Refusal(400, done.error().Text());
    return call.Answer(ViewInputResponse{.Delivered = true});
}

base::Result<> LiveViews::BrowserViewStopRoute(Call& call) {
    // An unreadable request becomes an empty id, which matches no stream, so a stop gives the same
    // answer whether or not one was running.
    StopBrowserView(requestOf(call).value_or(ViewRequest()).ChatID);
    return call.Answer(ViewFrameResponse());
}

base::Result<std::shared_ptr<LiveViews::stream>> LiveViews::streamOf(std::string_view chatID) {
    std::lock_guard lock(mutex);
    const auto found = streams.find(std::string(chatID));
    if (found == streams.end()) return Refusal(404, "no live view is running for this chat");
    return found->second;
}

}  // namespace ui
