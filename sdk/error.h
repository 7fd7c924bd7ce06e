// How calls of the engine and of the account service fail: error.As<sdk::StatusError>().
#pragma once
#include <chrono>
#include <string>

#include "base/json/json.h"

namespace sdk {

// The engine does not take this program's token. Its status is 401, but no sign-in mends that.
inline constexpr base::ErrorKind ErrGatewayToken{
    "the running engine refused this program's gateway token; set KOVOWENLO_GATEWAY_TOKEN to the one that the "
    "engine was started with, or restart the engine"};

// An answer with a status of 400 or more, other than 401.
struct StatusError {
    int StatusCode = 0;
    std::string Status{};                    // "503 Service Unavailable"; may be empty
    std::string ErrorMessage{};              // what the other side said; may be empty
    std::chrono::nanoseconds RetryAfter{0};  // when it asked to wait before the next try

    std::string Text() const;
};
// What a body may tell. The code and the wait are the answer's own.
constexpr auto JsonFields(const StatusError&) {
    return json::Fields{json::Field("Status", &StatusError::Status),
                        json::Field("error", &StatusError::ErrorMessage)};
}

// An answer with the status 401: this device has to be signed in first.
struct AuthorizationError {
    int StatusCode = 401;
    std::string Status{};
    std::string SigninURL{};  // where the person can do that

    std::string Text() const;
};
constexpr auto JsonFields(const AuthorizationError&) {
    return json::Fields{json::Field("Status", &AuthorizationError::Status),
                        json::Field("signin_url", &AuthorizationError::SigninURL)};
}

}  // namespace sdk
