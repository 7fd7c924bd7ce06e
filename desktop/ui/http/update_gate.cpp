/*
 * Holds back requests that could start something while an update is required, and gives the same
 * verdict as an error to callers without a request. The gate wraps the next handler, asks the
 * check for each request and either passes it on or answers 426 itself.
 */
#include "desktop/ui/http/update_gate.h"

#include "base/text.h"
#include "desktop/ui/http/route.h"

namespace ui {
namespace {

bool allowedWhileUpdateRequired(const net::Request& request) {
    if (request.Method == "OPTIONS") return true;
    // Before the test for GET, as a WebSocket handshake is a GET too.
    if (text::EqualFold(request.Headers.Get("Upgrade"), "websocket")) return false;
    if (request.Method == "GET" || request.Method == "HEAD") return true;

    static constexpr std::string_view open[] = {"/api/v1/update", "/api/v1/settings", "/api/signout",
                                                "/api/me"};
    // Decoded as the routes decode it, so "/%61pi/chat" counts as "/api/chat".
    const auto path = DecodedPath(request.Path);
    return !path.starts_with("/api/") || path.starts_with("/api/v1/update/") || text::IsOneOf(path, open);
}

}  // namespace

net::Handler UpdateGate(UpdateCheck required, net::Handler next) {
    if (!required) return next;
    return [required, next](net::Request& request, net::ResponseWriter& writer) {
        const auto update = required();
        if (!update || allowedWhileUpdateRequired(request)) return next(request, writer);
        Call call{request.Ctx, request, writer};
        (void)call.Answer(UpdateRequiredResponse{update->Message, update->MinimumVersion}, 426);  // never fails
    };
}

base::Result<> CheckNoUpdateRequired(const UpdateCheck& required) {
    const auto update = required ? required() : std::nullopt;
    if (!update) return {};
    return base::Error(ErrUpdateRequired, std::string(ErrUpdateRequired.Text) + ": " + update->Message);
}

}  // namespace ui
