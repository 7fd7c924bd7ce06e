// How endpoints read a JSON body and answer in JSON.
#pragma once
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "base/json/json.h"
#include "net/server/server.h"

namespace orchestrator {

inline void answerText(net::ResponseWriter& writer, int status, std::string_view json) {
    writer.Headers().Set("Content-Type", "application/json; charset=utf-8");
    writer.Status(status);
    writer.Write(json);
}

template <typename T>
void answerJson(net::ResponseWriter& writer, int status, const T& value) {
    answerText(writer, status, json::Write(value, {.EscapeHtml = true}));
}

// {"error": text}, the engine's one form of refusal.
inline void answerError(net::ResponseWriter& writer, int status, std::string_view text) {
    answerJson(writer, status, std::map<std::string, std::string_view>{{"error", text}});
}

// The body as a T. None: it was refused with 400, and the endpoint is done.
template <typename T>
std::optional<T> readBody(const net::Request& request, net::ResponseWriter& writer) {
    if (request.Body.empty()) {
        answerError(writer, 400, "missing request body");
        return std::nullopt;
    }
    auto body = json::Read<T>(request.Body);
    if (!body) {
        answerError(writer, 400, body.error().Text());
        return std::nullopt;
    }
    return *std::move(body);
}

}  // namespace orchestrator
