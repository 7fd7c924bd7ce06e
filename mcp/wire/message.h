// JSON-RPC 2.0: the envelope of everything that a client and a server say to each other.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/json/json.h"

namespace mcp {

inline constexpr std::int64_t CodeDropped = -32000;
inline constexpr std::int64_t CodeSessionExpired = -32001;
inline constexpr std::int64_t CodeMethodNotFound = -32601;
inline constexpr std::int64_t CodeInvalidParams = -32602;
inline constexpr std::int64_t CodeInternal = -32603;

// Found in a failure with Error::As<RPCError>().
struct RPCError {
    std::int64_t Code = 0;
    std::string Message;
    json::Raw Data;

    std::string Text() const;
};
constexpr auto JsonFields(const RPCError&) {
    return json::Fields{
        json::Field("code", &RPCError::Code),
        json::Field("message", &RPCError::Message),
        json::Field("data", &RPCError::Data, json::WhenSet),
    };
}

// A request, a notification or an answer.
struct Message {
    std::string Version = "2.0";
    json::Raw Id;  // an integer or a text, as it was written
    std::string Method;
    json::Raw Params;
    json::Raw Result;
    std::optional<RPCError> Error;

    bool HasId() const { return !Id.Text.empty(); }
    bool IsRequest() const { return HasId() && !Method.empty(); }
    bool IsAnswer() const { return HasId() && Method.empty() && (!Result.Text.empty() || Error); }
};
constexpr auto JsonFields(const Message&) {
    return json::Fields{
        json::Field("jsonrpc", &Message::Version),
        json::Field("id", &Message::Id, json::WhenSet),
        json::Field("method", &Message::Method, json::WhenSet),
        json::Field("params", &Message::Params, json::WhenSet),
        json::Field("result", &Message::Result, json::WhenSet),
        json::Field("error", &Message::Error, json::WhenSet),
    };
}

// Only the first JSON value counts. An id of null is none.
base::Result<Message> DecodeMessage(std::string_view text);

template <typename T>
json::Raw Encode(const T& value) {
    return {json::Write(value)};
}

// A failure that is answered with this code.
base::Error Refusal(std::int64_t code, std::string message);
// The answer to a request. A failure that is no Refusal is an internal error.
std::string EncodeAnswer(const json::Raw& id, const base::Result<json::Raw>& outcome);

// Refuses with "invalid `what` params: …".
template <typename T>
base::Result<T> DecodeParams(const Message& request, const std::string& what) {
    auto params = json::Read<T>(request.Params.Text);
    if (!params) return Refusal(CodeInvalidParams, "invalid " + what + " params: " + params.error().Text());
    return params;
}

// A text as it is, any other value as its JSON.
std::string PlainText(const json::Value& value);

}  // namespace mcp
