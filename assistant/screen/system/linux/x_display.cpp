// Monitors, the window list and pictures of both.
#include <fmt/format.h>
#include <xcb/composite.h>
#include <xcb/randr.h>

#include <algorithm>

#include "assistant/screen/system/linux/programs.h"
#include "picture/picture.h"

namespace screen {
namespace {

constexpr std::chrono::milliseconds repaintWait{200};

std::vector<Rect> monitors(XServer& x) {
    std::vector<Rect> all;
    const bool known =
        x.Has(xcb_randr_id) && x.Await(xcb_randr_query_version_reply, xcb_randr_query_version(x, 1, 5));
    if (auto list = known ? x.Await(xcb_randr_get_monitors_reply, xcb_randr_get_monitors(x, x.Root(), true))
                          : nullptr) {
        for (auto at = xcb_randr_get_monitors_monitors_iterator(list.get()); at.rem;
             xcb_randr_monitor_info_next(&at))
            all.insert(
                at.data->primary ? all.begin() : all.end(),
                Rect{double(at.data->x), double(at.data->y), double(at.data->width), double(at.data->height)});
    }
    if (!all.empty()) return all;
    if (auto whole = x.Await(xcb_get_geometry_reply, xcb_get_geometry(x, x.Root())))
        all.push_back({0, 0, double(whole->width), double(whole->height)});
    return all;
}

base::Result<std::string> pictureOf(XServer& x, xcb_drawable_t source, const Rect& area) {
    const auto answer = x.Await(xcb_get_image_reply, xcb_get_image(x, XCB_IMAGE_FORMAT_Z_PIXMAP, source, area.X,
                                                                   area.Y, area.Width, area.Height, ~0u));
    if (!answer) return "";
    picture::Image image{int(area.Width), int(area.Height)};
    const std::span bytes(xcb_get_image_data(answer.get()), xcb_get_image_data_length(answer.get()));
    if ((answer->depth != 24 && answer->depth != 32) ||
        bytes.size() != std::size_t(image.Width) * image.Height * 4)
        return base::Error(fmt::format("a display with {} bits of colour cannot be captured", answer->depth));
    image.Pixels.assign(bytes.begin(), bytes.end());
    for (std::size_t at = 0; at < bytes.size(); at += 4) {  // blue, green, red and nothing
        std::swap(image.Pixels[at], image.Pixels[at + 2]);
        image.Pixels[at + 3] = 0xff;
    }
    return picture::EncodePng(image);
}

// The server keeps nothing of a covered window: it has to paint itself into a picture of its own first.
base::Result<std::string> pictureOfCovered(base::Context& ctx, XServer& x, const XWindow& window) {
    if (!x.Has(xcb_composite_id) ||
        !x.Await(xcb_composite_query_version_reply, xcb_composite_query_version(x, 0, 2)))
        return base::Error("this display cannot capture a covered window; raise it first with raise_window");
    xcb_composite_redirect_window(x, window.Top, XCB_COMPOSITE_REDIRECT_AUTOMATIC);
    AwaitProgram(x, window.ID);
    TRY(ctx.Sleep(repaintWait));
    const auto pixmap = xcb_generate_id(x);
    xcb_composite_name_window_pixmap(x, window.Top, pixmap);
    return pictureOf(x, pixmap, {0, 0, window.Frame.Width, window.Frame.Height});
}

class display : public DisplayPort {
public:
    explicit display(const Session& session) : session(session), programs(session) {}

    std::vector<Rect> Displays() override {
        auto x = XServer::Open(session);
        return x ? monitors(*x) : std::vector<Rect>{};
    }

    Point Pointer() override {
        auto x = XServer::Open(session);
        const auto at = x ? x->Await(xcb_query_pointer_reply, xcb_query_pointer(*x, x->Root())) : nullptr;
        return at ? Point{at->root_x, at->root_y} : Point{};
    }

    base::Result<std::vector<Window>> Windows() override {
        auto x = TRY(XServer::Open(session), "the window list could not be read");
        const auto all = ListWindows(x);
        std::vector<Window> shown;
        for (const auto& window : all) {
            const auto [left, top, width, height] = window.Frame;
            const Window listed{window.Title,   programs.OwnerOf(window, all).App.Name,
                                int(window.ID), window.PID,
                                int(left),      int(top),
                                int(width),     int(height),
                                window.Active};
            if (window.OnScreen && WorthListing(listed)) shown.push_back(listed);
        }
        return shown;
    }

    std::optional<std::string> MissingTool() override { return std::nullopt; }

    base::Result<std::string> Capture(base::Context&, int number) override {
        auto x = TRY(XServer::Open(session));
        const auto all = monitors(x);
        const std::size_t index = std::max(number, 1) - 1;
        if (index >= all.size())
            return base::Error(fmt::format("there is no display {}; this computer has {}", number, all.size()));
        return pictureOf(x, x.Root(), all[index]);
    }

    base::Result<std::string> CaptureWindow(base::Context& ctx, int id) override {
        auto x = TRY(XServer::Open(session));
        const auto all = ListWindows(x);
        const auto window = std::ranges::find(all, xcb_window_t(id), &XWindow::ID);
        if (window == all.end() || !window->OnScreen) return "";
        return IsCovered(x, *window) ? pictureOfCovered(ctx, x, *window)
                                     : pictureOf(x, x.Root(), window->Frame);
    }

private:
    const Session session;
    Programs programs;
};

}  // namespace

std::shared_ptr<DisplayPort> NewDisplay(const Session& session) { return std::make_shared<display>(session); }

}  // namespace screen
