// Looks names up at name servers themselves, without the system's lookup service.
#pragma once
#include <string>
#include <vector>

#include "base/context.h"
#include "net/url.h"

namespace net {

// The host's addresses in the order given. `server` is "address:port"; empty: the name servers of the
// system's configuration.
base::Result<std::vector<IpAddress>> LookupAt(base::Context& ctx, const std::string& server,
                                              const std::string& host);

}  // namespace net
