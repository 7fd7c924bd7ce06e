#include "config/tool_servers.h"

#include <cstdlib>

#include "config/environment.h"

namespace config {

std::string ServerPolicyFile() { return QuotedVar("KOVOWENLO_MCP_POLICY"); }

bool WantsPlainTokenFile() {
    const char* value = std::getenv("KOVOWENLO_MCP_TOKEN_FILE");
    return value && std::string_view(value) == "1";
}

}  // namespace config
