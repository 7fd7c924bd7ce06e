// A connection to the X server. It is XCB's, where an error is an answer: Xlib would end the process for a
// window that has just vanished, and its handlers belong to GTK.
#pragma once
#include <xcb/xcb.h>

#include <cstdlib>
#include <map>
#include <span>

#include "assistant/screen/system/linux/session.h"

namespace screen {

struct XFree {
    void operator()(void* answer) const { std::free(answer); }
};
template <typename Answer>
using XAnswer = std::unique_ptr<Answer, XFree>;  // null: the request failed

// Opened for one piece of work, on one thread: that takes under a millisecond, and its end undoes whatever was
// selected or redirected.
class XServer {
public:
    static base::Result<XServer> Open(const Session& session);
    XServer(XServer&& other) noexcept;
    ~XServer();

    operator xcb_connection_t*() const { return connection; }  // NOLINT: so that requests read as XCB's do
    xcb_window_t Root() const { return root; }
    bool Has(xcb_extension_t& extension);  // to use one that is missing breaks the connection

    // x.Await(xcb_get_geometry_reply, xcb_get_geometry(x, window))
    template <typename Answer, typename Cookie>
    XAnswer<Answer> Await(Answer* (*reply)(xcb_connection_t*, Cookie, xcb_generic_error_t**), Cookie cookie) {
        xcb_generic_error_t* failure = nullptr;
        XAnswer<Answer> answer(reply(connection, cookie, &failure));
        std::free(failure);
        return answer;
    }
    base::Result<> Sync();  // until the server has done all that was asked
    // Null once the Context or the server has ended.
    XAnswer<xcb_generic_event_t> NextEvent(base::Context& ctx);

    // Those that our own input comes from; `kind` is "keyboard" or "pointer".
    std::vector<int> TestDevices(const std::string& kind = "");

    xcb_atom_t Atom(const std::string& name);
    xcb_get_property_cookie_t AskProperty(xcb_window_t window, const std::string& name);
    std::string Text(xcb_get_property_cookie_t property);
    std::vector<std::uint32_t> Numbers(xcb_get_property_cookie_t property);

    // To the window manager, about that window; with `direct`, to the window's own program.
    void Send(xcb_window_t window, const std::string& type, std::initializer_list<std::uint32_t> data,
              bool direct = false);

private:
    XServer(xcb_connection_t* connection, xcb_window_t root) : connection(connection), root(root) {}

    xcb_connection_t* connection;
    xcb_window_t root;
    std::map<std::string, xcb_atom_t> atoms;
};

}  // namespace screen
