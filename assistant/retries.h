// What a failed request to the model means: whether it is worth another try, and when. More of its kinds stand
// in sdk/chat_failure.h.
#pragma once
#include <chrono>
#include <cstdint>
#include <functional>
#include <string_view>

#include "base/context.h"

namespace assistant {

inline constexpr std::int64_t EndlessRetries = 1 << 30;

bool ConnectionFailure(const base::Error& error);
bool RetryableModelError(const base::Error& error);
bool UploadTooLarge(const base::Error& error);  // the request did not get through whole
bool ServerError(const base::Error& error);     // a status of 500 or more
// The request had arrived, so the model may have been at work, and its answer was lost on the way.
bool AnswerLost(const base::Error& error);

// How often a request is sent again after such failures. `configured`: 0 for the default, negative for never.
std::int64_t MaxRetriesFor(const base::Error& error, std::int64_t configured);
std::string_view RetryKind(const base::Error& error);  // for the log: "rate_limit", "connection", "server"
// `attempt` counts the failures of this kind, from 1. Up to a quarter is added, so that clients which failed
// together don't come back together.
std::chrono::nanoseconds RetryDelay(std::int64_t attempt, const base::Error& error);

// False when the Context ended before the time had passed.
using WaitFunction = std::function<bool(base::Context& ctx, std::chrono::nanoseconds time)>;
bool WaitForRetry(base::Context& ctx, std::chrono::nanoseconds time);

}  // namespace assistant
