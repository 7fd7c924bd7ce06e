#include "testing/tool_server.h"

#include <fmt/format.h>

#include "base/json/json.h"
#include "base/random.h"

namespace test {

std::string RpcAnswer(const std::string& id, const std::string& result) {
    return fmt::format(R"({{"jsonrpc":"2.0","id":{},"result":{}}})", id, result);
}

void SendEvent(net::ResponseWriter& writer, const std::string& data, const std::string& name) {
    if (!writer.Flushed()) writer.Headers().Set("Content-Type", "text/event-stream");
    writer.Write("event: " + name + "\ndata: " + data + "\n\n");
    (void)writer.Flush();  // the client may have left
}

ToolServer::ToolServer() {
    Answer("initialize", R"({"capabilities":{"tools":{},"resources":{},"prompts":{}}})");
    Answer("tools/list", R"({"tools":[{"name":"echo"}]})");
    Answer("tools/call", R"({"content":[{"type":"text","text":"echoed"}]})");
    Http.On("POST", "/mcp", std::bind_front(&ToolServer::serve, this));
}

void ToolServer::On(const std::string& method, Handler handler) {
    std::lock_guard lock(mutex);
    handlers[method] = std::move(handler);
}

void ToolServer::Answer(const std::string& method, const std::string& result) {
    On(method,
       [result](const std::string& id, net::ResponseWriter& writer) { writer.Write(RpcAnswer(id, result)); });
}

void ToolServer::Refuse(const std::string& method, int code) {
    On(method, [code](const std::string& id, net::ResponseWriter& writer) {
        writer.Write(
            fmt::format(R"({{"jsonrpc":"2.0","id":{},"error":{{"code":{},"message":"no"}}}})", id, code));
    });
}

void ToolServer::ForgetSession() {
    std::lock_guard lock(mutex);
    session = "forgotten";
}

std::vector<std::string> ToolServer::Asked(const std::string& method) const {
    std::lock_guard lock(mutex);
    std::vector<std::string> params;
    for (auto [at, end] = asked.equal_range(method); at != end; ++at) params.push_back(at->second);
    return params;
}

void ToolServer::serve(net::Request& request, net::ResponseWriter& writer) {
    auto message = json::Read<std::map<std::string, json::Raw>>(request.Body).value();
    const auto method = json::Read<std::string>(message["method"].Text).value_or("");

    std::unique_lock lock(mutex);
    if (method == "initialize") {
        session = base::NewUuid();
        writer.Headers().Set("Mcp-Session-Id", session);
    } else if (request.Headers.Get("Mcp-Session-Id") != session) {
        return writer.Status(404);
    }
    asked.emplace(method, message["params"].Text);
    const auto handler = handlers[method];
    lock.unlock();

    if (handler) return handler(message["id"].Text, writer);
    if (method.empty() || !message.contains("id")) return writer.Status(202);
    writer.Write(
        fmt::format(R"({{"id":{},"error":{{"code":-32601,"message":"unknown"}}}})", message["id"].Text));
}

}  // namespace test
