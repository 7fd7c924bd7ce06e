// Whether an address that a model or a page names may be visited: the web may, the machines behind the person's
// router may not.
#pragma once
#include <string_view>
#include <vector>

#include "base/context.h"
#include "net/url.h"

namespace net {

struct TargetRule {
    bool AllowLoopback = false;
    std::string_view Reason{};  // in refusals: "web_fetch reaches the public web only"
    std::string_view Hint{};    // after it, where this machine is refused; may be empty
};

// The host's addresses, when the rule allows every one of them. A name may lead elsewhere the next time it is
// looked up: where you can, connect to these (ClientRequest::Addresses).
base::Result<std::vector<IpAddress>> CheckTarget(base::Context& ctx, const Url& url, const TargetRule& rule);

}  // namespace net
