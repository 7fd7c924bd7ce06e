// One WebSocket connection, on either side.
#pragma once
#include <memory>
#include <string>
#include <string_view>

#include "base/context.h"
#include "net/headers.h"

namespace net {

// Reading and writing may happen on different threads. Its end closes the connection.
class WebSocket {
public:
    virtual ~WebSocket() = default;
    virtual base::Result<std::string> Read(
        base::Context& ctx) = 0;  // a whole message; an error when it is closed
    virtual base::Result<> Write(base::Context& ctx, std::string_view text) = 0;
};

}  // namespace net
