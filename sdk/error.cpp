/*
 * Gives a failed answer its text: "404 Not Found: no such model" from status and message, one of
 * them alone, or noWords without either.
 */
#include "sdk/error.h"

namespace sdk {
namespace {

constexpr auto noWords = "something went wrong, please see the kovowenlo server logs for details";

}  // namespace

std::string StatusError::Text() const {
    if (!Status.empty() && !ErrorMessage.empty()) return Status + ": " + ErrorMessage;
    if (!Status.empty()) return Status;
    return ErrorMessage.empty() ? noWords : ErrorMessage;
}

std::string AuthorizationError::Text() const { return Status.empty() ? noWords : Status; }

}  // namespace sdk
