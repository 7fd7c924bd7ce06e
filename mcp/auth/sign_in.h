// Signs the person in to a remote server, in their own browser.
#pragma once
#include <functional>
#include <string>
#include <string_view>

#include "mcp/auth/tokens.h"

namespace mcp {

using OpenPage = std::function<base::Result<>(const std::string& address)>;

// Waits for the person, 5 minutes at most. On success `tokens` has the sign-in.
base::Result<> Authorize(base::Context& ctx, Tokens& tokens, std::string_view serverURL, const OpenPage& open);

}  // namespace mcp
