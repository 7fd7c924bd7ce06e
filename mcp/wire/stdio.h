// Messages as lines on a program's standard input and output.
#pragma once
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "mcp/wire/transport.h"

namespace mcp {

// Starts a server. It has our environment with `environment` over it, but our secrets only where that names
// them. Close ends it and its children, by force after 3 s.
base::Result<std::unique_ptr<Transport>> NewStdioTransport(
    const std::string& command, const std::vector<std::string>& arguments,
    const std::map<std::string, std::string>& environment, const std::string& folder = {});

// The server's side, over two descriptors that stay the caller's.
std::unique_ptr<Transport> NewIOTransport(int input, int output);

}  // namespace mcp
