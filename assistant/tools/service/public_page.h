// Fetches a page from this machine, for when the engine can't. Whoever chose the address, or one of its
// redirects, must not reach what lies behind the person's router that way.
#pragma once
#include <string>

#include "base/context.h"
#include "net/url.h"

namespace tools {

struct PublicPage {
    std::string Title{};
    std::string Text{};  // trimmed
};
base::Result<PublicPage> FetchPublicPage(base::Context& ctx, const net::Url& url);

// Models and servers leave blanks in a path or a query as they are, and browsers put up with it.
std::string WithEscapedBlanks(std::string_view address);

}  // namespace tools
