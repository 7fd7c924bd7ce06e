// One request of the page, as a route's handler sees it. A handler reads like this:
//
//   base::Result<> Groups::CreateChatGroup(Call& call) {
//       auto asked = call.Body<GroupRequest>({.Limit = 4096});
//       if (!asked) return Refusal(400, "Send the group as JSON.");
//       return call.Answer(TRY(create(*asked)), 201);
//   }
#pragma once
#include <functional>
#include <string>
#include <string_view>

#include "base/json/json.h"
#include "net/server/server.h"

namespace ui {

struct BodyOptions {
    std::size_t Limit = SIZE_MAX;  // the value has to end within so many bytes
    bool OnlyKnownKeys = false;    // of the record itself, not of those within it
};

struct Call {
    base::Context& Ctx;  // ends when the client leaves, the server closes, or the device is revoked
    net::Request& Request;
    net::ResponseWriter& Writer;
    std::string PathValue;  // decoded: the route's {segment}, or all that follows its last "/"

    std::string Query(std::string_view key) const;  // the first value, decoded; empty when there is none
    std::string TrimmedQuery(std::string_view key) const;

    // The first JSON value of the body.
    template <typename Record>
    base::Result<Record> Body(BodyOptions options = {}) const;

    // Each is a handler's last word: `return call.Answer(record);`
    template <typename Record>
    base::Result<> Answer(const Record& record, int status = 200) {
        return AnswerBytes("application/json", json::Write(record, {.EscapeHtml = true}) + '\n', status);
    }
    base::Result<> AnswerBytes(std::string_view contentType, std::string_view body, int status = 200);
    base::Result<> AnswerEmpty(int status = 204);
    // For files: honours "Range", without which WebKit plays no sound or video.
    base::Result<> AnswerContent(std::string_view contentType, std::string_view content);
};

// Returns an error in place of an answer, never after one. The page gets 500 {"error": its text}, unless it is
// one of the refusals below; those may travel through TRY.
using Handler = std::function<base::Result<>(Call&)>;

base::Error Refusal(int status, std::string text);       // {"error": text}
base::Error PlainRefusal(int status, std::string text);  // the text and a line feed

// What the two carry: error.As<Refused>().
struct Refused {
    int Status = 400;
    std::string Words;
    bool Plain = false;
    std::string Text() const { return Words; }
};

struct ErrorResponse {
    std::string Error;
};
constexpr auto JsonFields(const ErrorResponse&) {
    return json::Fields{json::Field("error", &ErrorResponse::Error)};
}

template <typename Record>
base::Result<Record> Call::Body(BodyOptions options) const {
    json::Reader in(std::string_view(Request.Body).substr(0, options.Limit));
    Record record{};
    if constexpr (json::internal::HasFields<Record>) {
        if (options.OnlyKnownKeys) {
            const auto known = [&](std::string_view key) {
                const auto found = json::internal::readMember(in, record, key, true);
                if (found == json::internal::Found::No) return in.Fail("unknown field " + json::Write(key));
                return found == json::internal::Found::Read;
            };
            if (!in.Members(known)) return in.Failure();
            return record;
        }
    }
    if (!json::ReadValue(in, record)) return in.Failure();
    return record;
}

}  // namespace ui
