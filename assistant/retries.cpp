#include "assistant/retries.h"

#include <algorithm>

#include "base/json/json.h"
#include "base/text.h"
#include "net/client.h"
#include "sdk/error.h"

namespace assistant {
namespace {

using namespace std::chrono_literals;

// For a failure that may pass, but mostly stays.
constexpr std::int64_t fewRetries = 10;
constexpr std::chrono::nanoseconds longestWait = 60s;

bool mentions(std::string_view said, std::initializer_list<std::string_view> phrases) {
    const auto lower = text::Lower(said);
    return std::ranges::any_of(phrases, [&](std::string_view phrase) { return lower.contains(phrase); });
}

int statusOf(const base::Error& error) {
    const auto* status = error.As<sdk::StatusError>();
    return status ? status->StatusCode : 0;
}

bool bodyNotReceived(std::string_view said) {
    return mentions(said, {"could not read request body", "did not receive the whole request"});
}

bool hasConnectionMarker(std::string_view said) {
    const auto lower = text::Lower(said);
    if (lower == "eof" || lower.ends_with(": eof")) return true;
    return mentions(lower, {"dial tcp",
                            "dial udp",
                            "no such host",
                            "server misbehaving",
                            "connection refused",
                            "actively refused",
                            "connection reset",
                            "forcibly closed",
                            "network is unreachable",
                            "network is down",
                            "no route to host",
                            "host is down",
                            "can't assign requested address",
                            "cannot assign requested address",
                            "connection timed out",
                            "i/o timeout",
                            "tls handshake timeout",
                            "timeout awaiting response headers",
                            "client.timeout exceeded",
                            "broken pipe",
                            "unexpected eof",
                            "client connection lost",
                            "use of closed network connection",
                            "dropped while sending",
                            "did not receive the whole request"});
}

bool refusesTools(const base::Error& error) {
    return statusOf(error) == 400 && mentions(error.Text(), {"does not support tool calling"});
}

}  // namespace

bool IsContextCanceledError(const base::Context& ctx, const base::Error& error) {
    if (error.Is(base::ErrCancelled)) return true;
    const auto cause = ctx.Cause();
    return cause && cause->Is(base::ErrCancelled) && error.Text().contains("context canceled");
}

bool ConnectionFailure(const base::Error& error) {
    if (error.Is(base::ErrCancelled)) return false;
    if (const auto* status = error.As<sdk::StatusError>()) {
        const auto code = status->StatusCode;
        if (code == 400) return bodyNotReceived(status->ErrorMessage);
        return (code == 408 || code == 502 || code == 504) && hasConnectionMarker(status->ErrorMessage);
    }
    if (error.As<sdk::AuthorizationError>()) return false;
    if (error.Is(net::ErrNetwork)) return true;
    return !error.Is(base::ErrDeadline) && hasConnectionMarker(error.Text());
}

bool RetryableModelError(const base::Error& error) {
    if (error.Is(base::ErrCancelled)) return false;
    if (ConnectionFailure(error)) return true;
    if (error.Is(base::ErrDeadline) || error.As<sdk::AuthorizationError>()) return false;
    if (error.As<sdk::StatusError>())
        return statusOf(error) == 429 || ServerError(error) || refusesTools(error);
    return error.Text().contains("EOF");
}

bool ContextOverflow(const base::Error& error) {
    auto said = error.Text();
    if (const auto* status = error.As<sdk::StatusError>()) {
        if (status->StatusCode != 400 && status->StatusCode != 413 && status->StatusCode != 422) return false;
        said += "\n" + status->ErrorMessage;  // the text of a refused upload is our own by now
    }
    return mentions(said, {"context_length_exceeded", "context length", "maximum context", "context window",
                           "prompt is too long", "input is too long", "too many tokens", "reduce the length",
                           "exceeds the model's maximum", "token limit", "context size",
                           "maximum number of tokens", "maximum prompt length"});
}

bool UploadTooLarge(const base::Error& error) {
    if (error.Is(base::ErrCancelled)) return false;
    return statusOf(error) == 413 || statusOf(error) == 408 || bodyNotReceived(error.Text()) ||
           mentions(error.Text(), {"the request to the model was too large for"});
}

bool ResponseCutOff(const base::Error& error) {
    if (error.Is(base::ErrCancelled) || error.Is(base::ErrDeadline)) return false;
    return mentions(error.Text(),
                    {"cut off", "stream ended early", "invalid tool call arguments", "not valid json"});
}

bool StreamBroken(const base::Error& error) {
    return error.Is(json::ErrEndsEarly) || mentions(error.Text(), {"unexpected eof"});
}

bool ServerError(const base::Error& error) { return statusOf(error) >= 500; }

std::int64_t MaxRetriesFor(const base::Error& error, std::int64_t configured) {
    const auto most = RetryableModelError(error) && !refusesTools(error) ? EndlessRetries : fewRetries;
    return configured == 0 ? most : std::clamp<std::int64_t>(configured, 0, most);
}

std::string_view RetryKind(const base::Error& error) {
    const auto* status = error.As<sdk::StatusError>();
    if (status && (status->StatusCode == 429 || status->RetryAfter > 0s)) return "rate_limit";
    return ConnectionFailure(error) ? "connection" : "server";
}

std::chrono::nanoseconds RetryDelay(std::int64_t attempt, const base::Error& error) {
    const auto* status = error.As<sdk::StatusError>();
    if (status && status->RetryAfter > 0s) return std::min(status->RetryAfter, longestWait);

    std::chrono::nanoseconds wait = 250ms, cap = attempt <= 10 ? 2s : longestWait;
    if (statusOf(error) == 429) {
        wait = 5s;
        cap = longestWait;
    } else if (ConnectionFailure(error)) {
        cap = 15s;
    }
    for (; attempt > 1 && wait < cap; attempt--) wait *= 2;
    wait = std::min(wait, cap);
    return wait + std::chrono::system_clock::now().time_since_epoch() % (wait / 4 + 1ns);
}

bool WaitForRetry(base::Context& ctx, std::chrono::nanoseconds time) { return ctx.Sleep(time).has_value(); }

}  // namespace assistant
