// The layers that every request passes before its endpoint, and that see how it ended.
#pragma once
#include <string>

#include "net/server/server.h"

namespace wenloconfig {
class Cache;
}
namespace telemetry {
class Reporter;
}

namespace orchestrator {

class Server;

// Keeps out web pages (their requests name an Origin) and, when there is a token, whoever does not know it.
net::Layer privateGateway(std::string token);
void writePrivateGatewayError(net::ResponseWriter& writer, int status);

// A line for each request on standard output.
net::Layer accessLog();

// Refuses requests that reached this machine's loopback address under a foreign name: a web page can make its
// own name lead here.
net::Layer allowedHostsMiddleware(std::string listening);
bool allowedHost(std::string_view host);

// Counts requests by route.
net::Layer apiUsageMiddleware(telemetry::Reporter& reporter);
// Records an inference that began and was not completed.
net::Layer inferenceOutcomeMiddleware(Server& server);
// Refuses model calls while the administrator's `document` demands a newer version.
net::Layer updateRequiredMiddleware(wenloconfig::Cache& document);

}  // namespace orchestrator
