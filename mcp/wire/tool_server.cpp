/*
 * Reads messages from a Transport one after the other and answers the requests among them from a
 * ToolBackend. The reading loop only decodes and hands over; working out and sending an answer
 * happens on another thread, so a slow tool call does not hold up a ping behind it. Answers may
 * therefore leave in another order than the requests came, and only the id ties them together. An
 * error on the way to an answer is sent as the reply and does not end the loop.
 */
#include "mcp/wire/tool_server.h"

#include <fmt/format.h>

#include "base/log.h"
#include "base/text.h"
#include "base/threads.h"
#include "mcp/wire/message.h"

namespace mcp {
namespace {

std::string negotiatedVersion(const Message& request) {
    const auto params = json::Read<InitializeParams>(request.Params.Text);
    // A version that we know is given back as it was asked for. An unknown one, or parameters that
    // can't be read, get the newest.
    if (params && text::IsOneOf(params->ProtocolVersion, ProtocolVersions)) return params->ProtocolVersion;
    return std::string(NewestVersion);
}

base::Result<json::Raw> answer(base::Context& ctx, const PeerInfo& info, const ToolBackend& backend,
                               const Message& request) {
    if (request.Method == "ping") return Encode(Empty{});
    if (request.Method == "initialize")
        return Encode(InitializeResult{.ProtocolVersion = negotiatedVersion(request),
                                       .Capabilities = {.Tools = ListCapability{}},
                                       .ServerInfo = info});
    if (request.Method == "tools/list") return Encode(Listing{.Tools = backend.ListTools()});
    if (request.Method == "tools/call") {
        // Parameters that don't decode become the reply here, before the backend is asked.
        const auto params = TRY(DecodeParams<CallToolParams>(request, "tool call"));
        return Encode(TRY(backend.CallTool(ctx, params.Name, params.Arguments)));
    }
    return Refusal(CodeMethodNotFound, fmt::format("method {} is not supported", text::Quote(request.Method)));
}

void reply(base::Context& ctx, Transport& transport, const json::Raw& id,
           const base::Result<json::Raw>& outcome) {
    if (const auto sent = transport.Send(ctx, EncodeAnswer(id, outcome)); !sent)
        base::log::Debug("mcp server: could not send a reply", {{"error", sent.error()}});
}

}  // namespace

base::Result<> ServeTools(base::Context& ctx, const PeerInfo& info, const ToolBackend& backend,
                          Transport& transport) {
    base::Threads answering;
    while (true) {
        const auto line = transport.Receive(ctx);
        // A cancelled Context and the end of the input are the normal ways to stop, so they count
        // as success. Any other failure goes to the caller.
        if (!line && (ctx.Cancelled() || line.error().Is(ErrEndOfInput))) return {};
        if (!line) return line.error();

        const auto message = DecodeMessage(*line);
        if (!message)
            base::log::Debug("mcp server: ignoring an unparseable message", {{"error", message.error()}});
        // Without an id there is nothing to address a reply to, so notifications and unreadable
        // lines are passed over.
        if (!message || !message->HasId()) continue;

        // The request is copied because `message` ends with this turn of the loop. All else is
        // borrowed and must outlive the thread.
        const auto started = answering.Start([&, request = *message] {
            reply(ctx, transport, request.Id, answer(ctx, info, backend, request));
        });
        // With no thread to be had, the reading thread sends the failure itself, so that the other
        // side does not wait for nothing.
        if (!started) reply(ctx, transport, message->Id, started.error());
    }
}

}  // namespace mcp
