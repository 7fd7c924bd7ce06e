// Rules of HTTP that clients, servers and whoever stands between them all follow.
#pragma once
#include <string>
#include <string_view>

#include "base/time.h"
#include "net/headers.h"

namespace net {

bool IsRedirect(int status);  // one that names the next address in Location
// "localhost" in any letter case, or a loopback address. No name is looked up.
bool IsLoopbackHost(std::string_view host);
// "Sun, 06 Nov 1994 08:49:37 GMT", in English whatever the locale.
std::string HttpDate(base::Time time);
// What a proxy hands on: without the fields that hold for one connection only.
Headers WithoutHopByHop(const Headers& headers);

}  // namespace net
