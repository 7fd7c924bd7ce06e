// What the client's calls have in common: sending a request, and telling a refusal. Only for client.cpp.
#pragma once
#include <chrono>
#include <memory>
#include <string>
#include <string_view>

#include "sdk/client.h"

namespace sdk {

// The answer once its headers are there, whatever its status.
base::Result<std::unique_ptr<net::Response>> send(base::Context& ctx, const Client& client,
                                                  std::string_view method, std::string_view path,
                                                  std::string_view accept, std::string body);

// The wait that an answer asks for; 0 when none.
std::chrono::nanoseconds retryAfter(const net::Headers& headers, base::Time now = base::Time::Now());

}  // namespace sdk
