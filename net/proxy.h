// Which proxy a request goes through.
#pragma once
#include <optional>

#include "net/url.h"

namespace net {

// By http_proxy, https_proxy and no_proxy, in either spelling; always with a port. Loopback hosts are
// reached directly: what goes there is meant for this machine, tokens included. An address that cannot be
// read is an error, so that nothing goes around a proxy unnoticed.
base::Result<std::optional<Url>> ProxyFor(const Url& url);

}  // namespace net
