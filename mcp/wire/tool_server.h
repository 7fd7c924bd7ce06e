// The other side of the protocol: our tools, served to another program.
#pragma once
#include <string>
#include <vector>

#include "mcp/wire/handshake.h"
#include "mcp/wire/offers.h"
#include "mcp/wire/transport.h"

namespace mcp {

// Called from several threads at once.
class ToolBackend {
public:
    virtual ~ToolBackend() = default;
    virtual std::vector<Tool> ListTools() const = 0;
    // A tool's own failure belongs into the result; an error here is one of the protocol.
    virtual base::Result<CallToolResult> CallTool(base::Context& ctx, const std::string& name,
                                                  const json::Object& arguments) const = 0;
};

// Answers each request on a thread of its own, until the input or the Context ends and the last one is
// answered.
base::Result<> ServeTools(base::Context& ctx, const PeerInfo& info, const ToolBackend& backend,
                          Transport& transport);

}  // namespace mcp
