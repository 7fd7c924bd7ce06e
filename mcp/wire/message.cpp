/*
 * Turns the text on the wire into a Message, and the outcome of a request into the text of its
 * answer. A Refusal carries its RPCError inside a base::Error, so EncodeAnswer can find it there
 * and send its own code, while a failure without one goes out as CodeInternal.
 */
#include "mcp/wire/message.h"

#include <fmt/format.h>

#include "base/text.h"

namespace mcp {

std::string RPCError::Text() const { return fmt::format("mcp error {}: {}", Code, Message); }

base::Result<Message> DecodeMessage(std::string_view text) {
    json::Reader in(text);
    Message message;
    if (!json::ReadValue(in, message)) return in.Failure();
    auto& id = message.Id.Text;
    // The id is kept as written, so null arrives as four letters; cleared, it makes HasId() false.
    if (id == "null") id.clear();
    // A text still has its opening quote here, so "7" passes like 7, while true or {} fail.
    if (!id.empty() && !id.starts_with('"') && !text::Parse<std::int64_t>(id))
        return base::Error("the id is neither an integer nor a text");
    return message;
}

base::Error Refusal(std::int64_t code, std::string message) {
    return base::Error::Of(RPCError{code, std::move(message)});
}

std::string EncodeAnswer(const json::Raw& id, const base::Result<json::Raw>& outcome) {
    if (outcome) return json::Write(Message{.Id = id, .Result = *outcome});
    const auto* refusal = outcome.error().As<RPCError>();
    return json::Write(
        Message{.Id = id, .Error = refusal ? *refusal : RPCError{CodeInternal, outcome.error().Text()}});
}

std::string PlainText(const json::Value& value) {
    return value.is_string() ? std::string(json::Text(&value)) : json::Write(value);
}

}  // namespace mcp
