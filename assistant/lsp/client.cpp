/*
 * Speaks JSON-RPC with one language server through its pipes. Callers write requests and then
 * wait, while a reader thread cuts what arrives into messages and hands each to the waiting
 * caller, to the listener, or back to the server as an answer. The mutex guards what joins the two
 * sides: the table of waiting callers and the closed flag. When reading fails, those who still
 * wait get the reader's error and need not sit out their time limit.
 */
#include "assistant/lsp/client.h"

#include <fmt/format.h>

#include "base/text.h"

namespace lsp {
namespace {

constexpr std::chrono::seconds callLimit{30};
constexpr std::size_t maxHeader = 64 << 10, maxBody = 128 << 20;

struct rpcError {
    std::string Message;
};
constexpr auto JsonFields(const rpcError&) { return json::Fields{json::Field("message", &rpcError::Message)}; }

struct rpcMessage {
    json::Value ID;  // a server's own requests may have a text
    std::string Method;
    json::Raw Params, Result;
    std::optional<rpcError> Error;
};
constexpr auto JsonFields(const rpcMessage&) {
    return json::Fields{
        json::Field("id", &rpcMessage::ID),         json::Field("method", &rpcMessage::Method),
        json::Field("params", &rpcMessage::Params), json::Field("result", &rpcMessage::Result),
        json::Field("error", &rpcMessage::Error),
    };
}

// We have no settings for a server, and nothing else to say either.
json::Value answerTo(const rpcMessage& request) {
    if (request.Method != "workspace/configuration") return nullptr;
    const auto params = json::Parse(request.Params.Text).value_or(nullptr);
    const auto* items = json::Find(params, "items");
    return json::Array(items && items->is_array() ? items->get_array().size() : 0);
}

}  // namespace

// Works on a view and leaves the buffer alone until a message is whole, so the call can be
// repeated once more bytes are there. If the header says 3 and only "{}" has come, the result is
// none and nothing is removed.
base::Result<std::optional<std::string>> ReadFramedMessage(std::string& arrived) {
    constexpr std::string_view lengthHeader = "Content-Length: ";
    std::int64_t length = 0;
    std::string_view rest = arrived;
    for (;;) {
        const auto cut = text::Cut(rest, "\n");
        // Measures from the start of the buffer to the end of this line, or the whole buffer while
        // the line has no end. Without it, a header that never ends would be collected forever.
        if (arrived.size() - (cut ? cut->second.size() : 0) > maxHeader) return base::Error("header too long");
        if (!cut) return std::nullopt;
        rest = cut->second;
        const auto line = text::TrimAny(cut->first, "\r");
        if (line.empty()) break;
        if (!line.starts_with(lengthHeader)) continue;
        const auto value = text::Trim(line.substr(lengthHeader.size()));
        const auto number = text::Parse<std::int64_t>(value);
        if (!number) return base::Error(fmt::format("bad Content-Length: {} is no number", text::Quote(value)));
        length = *number;
    }
    if (length <= 0) return base::Error("missing Content-Length header");
    const auto size = static_cast<std::size_t>(length);
    if (size > maxBody) return base::Error(fmt::format("bad Content-Length: more than {} bytes", maxBody));
    if (rest.size() < size) return std::nullopt;
    std::string body(rest.substr(0, size));
    // Removes header and body, and keeps the start of the next message. For a 21-byte header
    // before "{}more", 27 - 6 + 2 = 23 bytes go and "more" stays.
    arrived.erase(0, arrived.size() - rest.size() + size);
    return body;
}

Client::Client(base::PipedProgram& server, Listener onNotification)
    : server(server),
      onNotification(std::move(onNotification)),
      reader([this] { failAllPending(readLoop().error().Wrap("the language server connection ended")); }) {}

base::Result<std::string> Client::Call(base::Context& ctx, std::string_view method, const json::Value& params) {
    reply answer(1);
    std::int64_t id = 0;
    {
        std::lock_guard lock(mutex);
        if (closed) return base::Error("the language server is not running");
        id = ++nextID;
        // Entered before the request is written, because the answer may arrive before writeMessage
        // returns.
        pending[id] = &answer;
    }
    base::Context limited(ctx, callLimit);
    const auto sent = writeMessage(limited, {{"id", id}, {"method", method}, {"params", params}});
    auto answered = sent ? answer.Pop(limited) : sent.error();
    {
        // The table points to a local of this call. Once the entry is gone, the reader, which
        // looks it up under the same lock, can no longer reach the queue that is about to die.
        std::lock_guard lock(mutex);
        pending.erase(id);
    }
    if (answered) return TRY(*std::move(answered), fmt::format("{} failed", method));
    // The timeout text is for our own 30 s limit. If the caller's context ended, or the write
    // failed before the limit, the error is passed on as it is.
    if (ctx.Cancelled() || !limited.Cancelled()) return answered.error();
    return base::Error(fmt::format("{} timed out after {} (the server may still be indexing; try again)",
                                   method, base::DurationText(callLimit)));
}

base::Result<> Client::Notify(base::Context& ctx, std::string_view method, const json::Value& params) {
    return writeMessage(ctx, {{"method", method}, {"params", params}});
}

bool Client::Closed() const {
    std::lock_guard lock(mutex);
    return closed;
}

base::Result<> Client::writeMessage(base::Context& ctx, const json::Object& message) {
    auto whole = message;
    whole["jsonrpc"] = "2.0";
    const auto body = json::Write(whole);
    base::Context limited(ctx, callLimit);
    return server.Write(limited, fmt::format("Content-Length: {}\r\n\r\n{}", body.size(), body));
}

// Ends only with an error.
base::Result<> Client::readLoop() {
    for (std::string arrived;;) {
        while (const auto body = TRY(ReadFramedMessage(arrived))) TRY(take(*body));
        const auto more = TRY(server.Read(life));
        if (more.empty()) return base::Error("EOF");
        arrived += more;
    }
}

base::Result<> Client::take(std::string_view body) {
    const auto message = TRY(json::Read<rpcMessage>(body), "bad JSON-RPC payload");
    // No method means an answer, a method without an ID a notification, and both together a
    // request by the server.
    if (message.Method.empty()) {
        std::lock_guard lock(mutex);
        const auto caller = message.ID.is_int64() ? pending.find(message.ID.get_int64()) : pending.end();
        if (caller == pending.end()) return {};  // too late
        if (message.Error)
            caller->second->TryPush(base::Error(message.Error->Message));
        else
            caller->second->TryPush(message.Result.Text.empty() ? "null" : message.Result.Text);
    } else if (message.ID.is_null()) {
        onNotification(message.Method, message.Params);
    } else {
        // A server that takes no answer is gone, which the next read tells.
        (void)writeMessage(life, {{"id", message.ID}, {"result", answerTo(message)}});
    }
    return {};
}

void Client::failAllPending(const base::Error& why) {
    // Under one lock, so that a new Call is either in the table and gets this error, or sees the
    // flag and does not begin to wait.
    std::lock_guard lock(mutex);
    closed = true;
    for (const auto& [id, caller] : pending) caller->TryPush(why);
}

}  // namespace lsp
