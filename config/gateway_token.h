// The secret that shows the engine a request comes from this installation. Clients call AddGatewayToken;
// who starts the engine calls EnsureGatewayToken.
#pragma once
#include <string>
#include <string_view>

#include "base/error.h"
#include "net/client.h"

namespace config {

inline constexpr std::string_view GatewayTokenHeader = "X-Kovo-Wenlo-Token";

base::Result<std::string> GatewayTokenPath();  // ~/.kovowenlo/gateway.token
// KOVOWENLO_GATEWAY_TOKEN, else what the file holds, else empty. Changes nothing on disk.
std::string GatewayToken();
// The same, making the file when there is none with a proper token. From one task at a time.
base::Result<std::string> EnsureGatewayToken();

// Whether a host name or address (without its port) is this machine.
bool IsLocalHost(std::string_view host);
// Puts the token on a request to the engine, and on no other: one that the person has set goes wherever
// KOVOWENLO_HOST leads, the file's stays on this machine. Reads the file each time, so that a new token holds
// at once.
void AddGatewayToken(net::ClientRequest& request);

}  // namespace config
