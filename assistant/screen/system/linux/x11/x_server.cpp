/*
 * Holds one connection to the X server and wraps its requests, properties, messages and events.
 * Open is the way in and refuses sessions where X would be of no use. Property requests are only
 * queued by AskProperty; Text or Numbers then waits for the answer, so several can be under way at
 * once. The object owns the connection, which moves with it and is closed by the destructor.
 */
#include "assistant/screen/system/linux/x11/x_server.h"

#include <xcb/xinput.h>

#include <algorithm>

#include "base/process/child.h"

namespace screen {
namespace {

// That is 16384 bytes; what a property holds beyond them is not read.
constexpr std::uint32_t longestProperty = 4096;  // in words of four bytes

}  // namespace

base::Result<XServer> XServer::Open(const Session& session) {
    // Comes before the look at DISPLAY, which is often set under Wayland too.
    if (session.Wayland)
        return base::Error(
            "clicks, keys and screenshots are not available under Wayland: they need an X11 session");
    if (session.Display.empty())
        return base::Error("there is no display: clicks, keys and screenshots need an X11 session");
    int number = 0;
    // xcb_connect gives back an object even when it fails, so the error is asked for separately,
    // and the destructor frees it in that case too. It also sets the number to the screen in the
    // name: 1 for ":0.1".
    XServer server(xcb_connect(session.Display.c_str(), &number), 0);
    if (xcb_connection_has_error(server))
        return base::Error("the display " + session.Display + " cannot be opened");
    auto screens = xcb_setup_roots_iterator(xcb_get_setup(server));
    for (; number > 0; number--) xcb_screen_next(&screens);
    server.root = screens.data->root;
    return server;
}

// The other one is left without a connection, so its destructor does nothing.
XServer::XServer(XServer&& other) noexcept
    : connection(std::exchange(other.connection, nullptr)), root(other.root), atoms(std::move(other.atoms)) {}

XServer::~XServer() {
    if (!connection) return;
    (void)Sync();  // the server drops what it has not read of a client that is gone
    xcb_disconnect(connection);
}

bool XServer::Has(xcb_extension_t& extension) {
    const auto* found = xcb_get_extension_data(connection, &extension);
    return found && found->present;
}

// The focus itself does not matter. The server handles a client's requests in order, so this
// answer shows that it has taken in the earlier ones.
base::Result<> XServer::Sync() {
    if (Await(xcb_get_input_focus_reply, xcb_get_input_focus(connection))) return {};
    return base::Error("the display has closed the connection");
}

// Returns null when the context is cancelled, the connection is lost or no pipe can be made. The
// flush sends queued requests first, as the events waited for may depend on them.
XAnswer<xcb_generic_event_t> XServer::NextEvent(base::Context& ctx) {
    xcb_flush(connection);
    // xcb may have read an event into its own queue already, and then the descriptor would not
    // wake the poll below.
    if (XAnswer<xcb_generic_event_t> waiting{xcb_poll_for_event(connection)}) return waiting;
    auto pipe = base::NewPipe();
    if (!pipe) return nullptr;
    // Its end of the pipe is watched next to the connection, so that a cancellation ends the wait.
    base::CancelSignal cancelled(ctx, std::move(*pipe));
    while (!ctx.Cancelled() && !xcb_connection_has_error(connection)) {
        pollfd watched[] = {{xcb_get_file_descriptor(connection), POLLIN}, {cancelled.Number(), POLLIN}};
        base::Poll(watched, ctx.Deadline());
        if (XAnswer<xcb_generic_event_t> event{xcb_poll_for_event(connection)}) return event;
    }
    return nullptr;
}

std::vector<int> XServer::TestDevices(const std::string& kind) {
    std::vector<int> found;
    if (!Has(xcb_input_id)) return found;
    const auto all =
        Await(xcb_input_xi_query_device_reply, xcb_input_xi_query_device(connection, XCB_INPUT_DEVICE_ALL));
    if (!all) return found;
    // The server names these devices like "Virtual core XTEST keyboard", so a part of the name is
    // compared. The name has no closing zero, hence the explicit length.
    for (auto at = xcb_input_xi_query_device_infos_iterator(all.get()); at.rem;
         xcb_input_xi_device_info_next(&at))
        if (std::string_view(xcb_input_xi_device_info_name(at.data), at.data->name_len)
                .contains("XTEST " + kind))
            found.push_back(at.data->deviceid);
    return found;
}

xcb_atom_t XServer::Atom(const std::string& name) {
    // A new entry starts at 0, which stands for not known; after a failed request it stays 0 and
    // the next call asks again.
    auto& atom = atoms[name];
    if (atom) return atom;
    if (auto answer =
            Await(xcb_intern_atom_reply, xcb_intern_atom(connection, false, name.size(), name.data())))
        atom = answer->atom;
    return atom;
}

xcb_get_property_cookie_t XServer::AskProperty(xcb_window_t window, const std::string& name) {
    return xcb_get_property(connection, false, window, Atom(name), XCB_GET_PROPERTY_TYPE_ANY, 0,
                            longestProperty);
}

std::string XServer::Text(xcb_get_property_cookie_t property) {
    const auto answer = Await(xcb_get_property_reply, property);
    // The length counts units of the property's format, so it is a number of bytes only for format
    // 8. Zeros inside, as between the two parts of WM_CLASS, stay in the string.
    if (!answer || answer->format != 8) return "";
    return {static_cast<const char*>(xcb_get_property_value(answer.get())), answer->value_len};
}

std::vector<std::uint32_t> XServer::Numbers(xcb_get_property_cookie_t property) {
    const auto answer = Await(xcb_get_property_reply, property);
    // Format 32 arrives as four bytes a number, so the value can be read as it lies.
    if (!answer || answer->format != 32) return {};
    const auto* first = static_cast<const std::uint32_t*>(xcb_get_property_value(answer.get()));
    return {first, first + answer->value_len};
}

// A message has room for five numbers, so data must not be longer; those not given are 0. It is
// queued here and leaves with the next flush.
void XServer::Send(xcb_window_t window, const std::string& type, std::initializer_list<std::uint32_t> data,
                   bool direct) {
    xcb_client_message_event_t message{
        .response_type = XCB_CLIENT_MESSAGE, .format = 32, .window = window, .type = Atom(type)};
    std::ranges::copy(data, message.data.data32);
    // Window managers listen on the root window with these masks. With a mask of 0 the event goes
    // to the client that created the window.
    const std::uint32_t mask =
        direct ? 0 : XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY | XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT;
    xcb_send_event(connection, false, direct ? window : root, mask, reinterpret_cast<const char*>(&message));
}

}  // namespace screen
