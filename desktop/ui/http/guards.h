// What a request passes on its way to its handler: the update gate, then the guard of its route.
#pragma once
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "base/hold.h"
#include "desktop/ui/http/route.h"
#include "desktop/ui/http/update_gate.h"

namespace ui {

struct GuardOptions {
    std::string Token;  // that the cookie "token" must carry; an empty one lets nobody in
    bool Dev = false;   // lets everybody in, but no other site's page to a socket
    UpdateCheck UpdateRequired;
    // None unless the request is a paired device's. While it is held, revoking the device ends the request.
    std::function<std::optional<base::Hold>(net::Request&)> AdmitDevice = [](net::Request&) {
        return std::nullopt;
    };
};

bool IsFromWindow(const net::Headers& headers, const GuardOptions& options);

net::Handler Guarded(std::vector<Route> routes, GuardOptions options);

}  // namespace ui
