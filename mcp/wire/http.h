// The two ways to a remote server. `headers` go with every request.
#pragma once
#include <memory>
#include <string_view>

#include "mcp/wire/transport.h"
#include "net/headers.h"

namespace mcp {

// Each message is a POST, answered by JSON or by a stream of events. Asks nothing before the first one.
base::Result<std::unique_ptr<Transport>> NewStreamableTransport(std::string_view url, net::Headers headers);

// The older way: all that the server says comes on one stream, which is opened here and names the address for
// our POSTs.
base::Result<std::unique_ptr<Transport>> NewSSETransport(base::Context& ctx, std::string_view url,
                                                         net::Headers headers);

}  // namespace mcp
