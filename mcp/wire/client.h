// Speaks the Model Context Protocol with one server. Make a transport (stdio.h, http.h), then a Client, then
// Initialize.
#pragma once
#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "mcp/wire/connection.h"
#include "mcp/wire/handshake.h"
#include "mcp/wire/requests.h"

namespace mcp {

// What the server may ask for; the handshake offers those that are set. Each call has a thread of its own.
struct ClientHooks {
    std::function<std::vector<Root>()> RootsProvider;
    std::function<base::Result<CreateMessageResult>(base::Context&, const CreateMessageParams&)>
        SamplingHandler;
    std::function<base::Result<ElicitResult>(base::Context&, const ElicitParams&)> ElicitationHandler;
    std::function<void(const std::string& token, double progress, double total, const std::string& message)>
        OnProgress;
    std::chrono::milliseconds Patience = std::chrono::minutes(10);  // with a tool that shows no progress
};

// Safe to use from several threads. A call whose Context has no deadline gets a minute, a tool ten, counted
// from the server's last sign of progress. Once the connection has ended there is no way back: make a new
// Client.
class Client {
public:
    Client(std::string name, std::unique_ptr<Transport> transport, ClientHooks hooks = {});

    const std::string& Name() const { return name; }
    base::Result<InitializeResult> Initialize(base::Context& ctx);
    // What the server said there; empty before.
    ServerCapabilities Capabilities() const;
    PeerInfo ServerInfo() const;
    std::string Instructions() const;

    base::Result<> Ping(base::Context& ctx);
    // A list that the server does not offer is empty.
    base::Result<std::vector<Tool>> ListTools(base::Context& ctx);
    base::Result<std::vector<Resource>> ListResources(base::Context& ctx);
    base::Result<std::vector<Prompt>> ListPrompts(base::Context& ctx);
    base::Result<CallToolResult> CallTool(base::Context& ctx, const std::string& tool,
                                          const json::Object& arguments);
    base::Result<std::vector<ResourceContent>> ReadResource(base::Context& ctx, const std::string& uri);
    base::Result<GetPromptResult> GetPrompt(base::Context& ctx, const std::string& prompt,
                                            const std::map<std::string, std::string>& arguments);

    // Calls `changed` whenever the server says that its tools have, one call at a time, with a Context that
    // ends with Close. A notice that came since ListTools began is not lost. Once only.
    void OnToolsChanged(std::function<void(base::Context&)> changed);

    bool HasEnded() { return connection.HasEnded(); }
    // Waits for the hooks, so none of them may call it.
    void Close() { connection.Close(); }
    std::string LastWords() const { return connection.LastWords(); }  // of a server's program, after Close

private:
    using Clock = base::Context::Clock;

    template <typename Answer, typename Params>
    base::Result<Answer> call(base::Context& ctx, std::string_view method, const Params& params,
                              Clock::duration limit = std::chrono::seconds(60));
    template <typename Item>
    base::Result<std::vector<Item>> list(base::Context& ctx, std::string_view method,
                                         std::vector<Item> Listing::*items, int pages);
    base::Result<json::Raw> answer(base::Context& ctx, const Message& request) const;
    void notice(const Message& notification);

    // Fixed once constructed.
    const std::string name;
    const ClientHooks hooks;

    base::Queue<bool> toolsChanged{1};              // many notices are as good as one
    std::atomic<Clock::time_point> lastProgress{};  // of any call
    std::atomic<std::int64_t> lastToken = 0;

    // Guarded by mutex.
    mutable std::mutex mutex;
    InitializeResult server;
    bool watchingTools = false;

    Connection connection;  // last: its threads use the fields above
};

}  // namespace mcp
