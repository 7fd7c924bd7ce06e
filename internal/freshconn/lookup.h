// Name lookups for when the system's own fails.
#pragma once
#include <functional>
#include <string>
#include <vector>

#include "net/client.h"

namespace freshconn {

using resolver =
    std::function<base::Result<std::vector<net::IpAddress>>(base::Context& ctx, const std::string& host)>;

// Asked for the maker's hosts when the name servers of the system's configuration do not answer either.
inline constexpr std::string_view publicServers[] = {"1.1.1.1:53", "8.8.8.8:53"};

resolver systemResolver();                         // the configured name servers, asked directly
resolver publicResolver(std::string_view server);  // always the one at "address:port"
std::vector<resolver> systemAndPublicResolvers();  // in the order in which they are asked

// The same options, with connections to hosts that the system cannot look up.
net::TransportOptions withDNSFallback(net::TransportOptions options, std::vector<resolver> resolvers);

// The first resolver's answer, IPv4 addresses first; kept for two minutes for the whole process. Empty when
// none answers.
std::vector<net::IpAddress> lookupDirect(
    base::Context& ctx, const std::string& host, const std::vector<resolver>& resolvers,
    const std::string& systemError,
    const std::function<base::Context::Clock::time_point()>& now = base::Context::Clock::now);

}  // namespace freshconn
