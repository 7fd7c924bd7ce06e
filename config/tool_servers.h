// What the environment says about the servers of the Model Context Protocol.
#pragma once
#include <string>

namespace config {

std::string ServerPolicyFile();  // KOVOWENLO_MCP_POLICY: the administrator's servers; empty: there are none
bool WantsPlainTokenFile();      // KOVOWENLO_MCP_TOKEN_FILE is exactly "1": sign-ins stay out of the keychain

}  // namespace config
