// A line of the table of routes, and how a request finds its line.
#pragma once
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "desktop/ui/http/call.h"

namespace ui {

// Who gets through. Under each of them, another site's page may only read, and opens no socket. A name that
// merely leads here is refused: whoever owns it could make our pages part of their site.
enum class Guard {
    Window,   // the window's cookie; the request is logged, and its answer may not be framed
    Session,  // the window's cookie and nothing more: the answer is the engine's
    Socket,   // the window's cookie, or a paired device's token, also under a name that leads here
    Pairing,  // everybody, also under such a name
    None,     // everybody
};

struct Route {
    std::string_view Method;  // GET answers HEAD too
    std::string_view Path;    // "{name}" stands for one segment, once at most; a last "/" for all below it
    ui::Guard Guard;
    ui::Handler Handler;
};

struct Match {
    const ui::Route* Route = nullptr;  // null: there is none for this method
    std::string PathValue;
};

// The most specific route, whatever their order. `path` is still encoded.
Match FindRoute(std::span<const Route> routes, std::string_view method, std::string_view path);

// The path as the routes see it; what cannot be decoded stays as it is.
std::string DecodedPath(std::string_view path);

}  // namespace ui
