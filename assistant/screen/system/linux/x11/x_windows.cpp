#include "assistant/screen/system/linux/x11/x_windows.h"

#include <xcb/res.h>

#include <algorithm>
#include <ranges>
#include <thread>

#include "base/text.h"

namespace screen {
namespace {

using namespace std::chrono_literals;

constexpr std::uint32_t fromPager = 2;  // a request that stands for the person's own, and is not second-guessed
constexpr std::uint32_t iconicState = 3;
constexpr int deepestFrame = 8;
constexpr auto activationWait = 500ms, answerWait = 2000ms;
constexpr auto guessedAnswer = 100ms;  // for programs that cannot be asked

bool has(XServer& x, const std::vector<std::uint32_t>& atoms, const std::string& name) {
    return std::ranges::count(atoms, x.Atom(name)) > 0;
}

std::uint32_t first(const std::vector<std::uint32_t>& numbers) { return numbers.empty() ? 0 : numbers.front(); }

xcb_window_t topOf(XServer& x, xcb_window_t window) {
    for (int depth = 0; depth < deepestFrame; depth++) {
        const auto tree = x.Await(xcb_query_tree_reply, xcb_query_tree(x, window));
        if (!tree || tree->parent == x.Root()) break;
        window = tree->parent;
    }
    return window;
}

std::optional<Rect> frameOf(XServer& x, xcb_window_t top) {
    const auto shape = x.Await(xcb_get_geometry_reply, xcb_get_geometry(x, top));
    if (!shape) return std::nullopt;
    const double borders = 2 * shape->border_width;
    return Rect{double(shape->x), double(shape->y), shape->width + borders, shape->height + borders};
}

bool isViewable(XServer& x, xcb_window_t window) {
    const auto attributes = x.Await(xcb_get_window_attributes_reply, xcb_get_window_attributes(x, window));
    return attributes && attributes->map_state == XCB_MAP_STATE_VIEWABLE;
}

// None for what has vanished meanwhile, and for the desktop's own furniture.
std::optional<XWindow> describe(XServer& x, xcb_window_t id) {
    const auto pid = x.AskProperty(id, "_NET_WM_PID"), title = x.AskProperty(id, "_NET_WM_NAME");
    const auto oldTitle = x.AskProperty(id, "WM_NAME"), classes = x.AskProperty(id, "WM_CLASS");
    const auto state = x.AskProperty(id, "_NET_WM_STATE"), kind = x.AskProperty(id, "_NET_WM_WINDOW_TYPE");
    const auto owner = x.AskProperty(id, "WM_TRANSIENT_FOR");
    const auto active = x.AskProperty(x.Root(), "_NET_ACTIVE_WINDOW");

    XWindow window{.ID = id, .Top = topOf(x, id), .PID = int(first(x.Numbers(pid))), .Title = x.Text(title)};
    if (window.PID == 0) window.PID = OwnerOf(x, id);
    if (auto old = x.Text(oldTitle); window.Title.empty()) window.Title = std::move(old);
    window.Title = text::ToUtf8(text::CutBytes(window.Title, 511));
    const auto both = text::ToUtf8(text::CutBytes(x.Text(classes), 511));
    const auto names = text::Split(both, std::string_view("\0", 1));
    if (names.size() >= 2) std::tie(window.Instance, window.Class) = std::pair(names[0], names[1]);
    window.Minimized = has(x, x.Numbers(state), "_NET_WM_STATE_HIDDEN");
    window.OnScreen = !window.Minimized && isViewable(x, id);
    window.Active = first(x.Numbers(active)) == id;
    window.Dialog = first(x.Numbers(owner)) != 0;

    const auto kinds = x.Numbers(kind);
    for (const char* furniture : {"_NET_WM_WINDOW_TYPE_DESKTOP", "_NET_WM_WINDOW_TYPE_DOCK",
                                  "_NET_WM_WINDOW_TYPE_SPLASH", "_NET_WM_WINDOW_TYPE_NOTIFICATION"})
        if (has(x, kinds, furniture)) return std::nullopt;
    const auto frame = frameOf(x, window.Top);
    if (!frame) return std::nullopt;
    window.Frame = *frame;
    return window;
}

std::vector<std::uint32_t> frontToBack(XServer& x) {
    auto ids = x.Numbers(x.AskProperty(x.Root(), "_NET_CLIENT_LIST_STACKING"));
    std::ranges::reverse(ids);
    return ids;
}

}  // namespace

std::vector<XWindow> ListWindows(XServer& x) {
    std::vector<XWindow> windows;
    for (auto id : frontToBack(x))
        if (auto window = describe(x, id)) windows.push_back(std::move(*window));
    return windows;
}

std::vector<XWindow> WindowsOf(XServer& x, int pid) {
    std::vector<XWindow> windows;
    for (auto id : frontToBack(x))
        if (auto window = OwnerOf(x, id) == pid ? describe(x, id) : std::nullopt)
            windows.push_back(std::move(*window));
    std::ranges::stable_partition(windows, &XWindow::OnScreen);
    // A palette may stay above the window that one works in.
    std::ranges::stable_partition(windows, &XWindow::Active);
    return windows;
}

std::optional<XWindow> WindowAt(XServer& x, Point at) {
    const auto found =
        x.Await(xcb_translate_coordinates_reply, xcb_translate_coordinates(x, x.Root(), x.Root(), at.X, at.Y));
    if (!found || !found->child) return std::nullopt;
    for (auto id : frontToBack(x))
        if (topOf(x, id) == found->child) return describe(x, id);
    return describe(x, found->child);
}

bool IsCovered(XServer& x, const XWindow& window) {
    const auto whole = frameOf(x, x.Root());
    const auto tree = x.Await(xcb_query_tree_reply, xcb_query_tree(x, x.Root()));
    if (!whole || !tree || whole->Intersect(window.Frame) != window.Frame) return true;
    const std::span bottomUp(xcb_query_tree_children(tree.get()), tree->children_len);
    return std::any_of(std::ranges::find(bottomUp, window.Top), bottomUp.end(), [&](xcb_window_t other) {
        return other != window.Top && isViewable(x, other) &&
               frameOf(x, other).value_or(Rect{}).Overlaps(window.Frame);
    });
}

xcb_window_t ActiveWindow(XServer& x) {
    return first(x.Numbers(x.AskProperty(x.Root(), "_NET_ACTIVE_WINDOW")));
}

int OwnerOf(XServer& x, xcb_window_t window) {
    if (const auto told = first(x.Numbers(x.AskProperty(window, "_NET_WM_PID")))) return int(told);
    // Tk and others don't tell it, but the server knows whose connection a window came by.
    if (window == 0 || !x.Has(xcb_res_id)) return 0;
    const xcb_res_client_id_spec_t wanted{window, XCB_RES_CLIENT_ID_MASK_LOCAL_CLIENT_PID};
    const auto known = x.Await(xcb_res_query_client_ids_reply, xcb_res_query_client_ids(x, 1, &wanted));
    if (!known) return 0;
    const auto at = xcb_res_query_client_ids_ids_iterator(known.get());
    return at.rem && at.data->length >= 4 ? int(*xcb_res_client_id_value_value(at.data)) : 0;
}

void Activate(XServer& x, xcb_window_t window) {
    const auto before = ActiveWindow(x);
    x.Send(window, "_NET_ACTIVE_WINDOW", {fromPager, XCB_CURRENT_TIME});
    // Another one may come in its place: its modal dialog.
    base::Context root, waiting(root, activationWait);
    while (before != window && ActiveWindow(x) == before && waiting.Sleep(5ms)) continue;
}

bool ActivateProgram(XServer& x, int pid) {
    const auto windows = WindowsOf(x, pid);
    if (windows.empty()) return false;
    Activate(x, windows.front().ID);
    return true;
}

void PutAbove(XServer& x, xcb_window_t window, xcb_window_t other) {
    x.Send(window, "_NET_RESTACK_WINDOW", {fromPager, other, XCB_STACK_MODE_ABOVE});
}

void Minimize(XServer& x, xcb_window_t window) { x.Send(window, "WM_CHANGE_STATE", {iconicState}); }

// Not by the window manager, which kills a program that does not know this request, or is slow.
void AskToClose(XServer& x, xcb_window_t window) {
    x.Send(window, "WM_PROTOCOLS", {x.Atom("WM_DELETE_WINDOW"), XCB_CURRENT_TIME}, true);
}

void AwaitProgram(XServer& x, xcb_window_t window) {
    if (!has(x, x.Numbers(x.AskProperty(window, "WM_PROTOCOLS")), "_NET_WM_PING"))
        return std::this_thread::sleep_for(guessedAnswer);

    // The answer goes to the root: GTK's under the one mask, Qt's under the other.
    const std::uint32_t mask = XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY | XCB_EVENT_MASK_STRUCTURE_NOTIFY;
    xcb_change_window_attributes(x, x.Root(), XCB_CW_EVENT_MASK, &mask);
    const auto ping = x.Atom("_NET_WM_PING");
    x.Send(window, "WM_PROTOCOLS", {ping, XCB_CURRENT_TIME, window}, true);
    base::Context root, waiting(root, answerWait);
    while (auto event = x.NextEvent(waiting)) {
        if ((event->response_type & 0x7f) != XCB_CLIENT_MESSAGE) continue;
        const auto& data = reinterpret_cast<xcb_client_message_event_t*>(event.get())->data.data32;
        if (data[0] == ping && data[1] == XCB_CURRENT_TIME && data[2] == window) return;
    }
}

}  // namespace screen
