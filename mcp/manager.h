// Tool servers: the Model Context Protocol. Begin here: a Manager connects what LoadConfig (config/scopes.h)
// has found, and calls go through it. wire/ speaks the protocol, auth/ signs the person in.
#pragma once
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/threads.h"
#include "base/turn.h"
#include "mcp/config/server_config.h"
#include "mcp/wire/requests.h"

namespace mcp {

class Client;          // wire/client.h
class ManifestSource;  // config/manifest.h
class Tokens;          // auth/tokens.h

enum class State { Connected, Failed, Disabled, NeedsApproval };
std::string_view String(State state);  // "connected", "failed", "disabled", "needs-approval"

// One server at one moment. A change makes a new record, so one that is held stays true to itself.
struct Server {
    ServerConfig Config;
    mcp::State State = State::Failed;
    std::optional<base::Error> Err;       // why it has failed
    std::shared_ptr<mcp::Client> Client;  // only when connected
    std::vector<Tool> Tools;
};
using ServerRecord = std::shared_ptr<const Server>;

// What servers may ask for. Each call has a thread of its own, and must end with its Context.
struct ManagerHooks {
    std::function<std::vector<Root>()> RootsProvider;
    // Only for servers whose configuration allows it.
    std::function<base::Result<CreateMessageResult>(base::Context&, const std::string& server,
                                                    const CreateMessageParams&)>
        SamplingHandler;
    std::function<base::Result<ElicitResult>(base::Context&, const std::string& server, const ElicitParams&)>
        ElicitationHandler;
};

// The servers of one run. One server's failure is only its own. Safe to use from several threads.
class Manager {
public:
    Manager(Tokens& tokens, ManifestSource& manifest, ManagerHooks hooks = {})
        : tokens(tokens), manifest(manifest), hooks(std::move(hooks)) {}
    ~Manager() { Close(); }

    // Starts those that may run and ends all others. What still fits stays connected, what has failed or ended
    // is started again. Each server connects by itself and has 45 s, also when the Context, which only limits
    // the waiting, has ended: OnToolsChanged tells who comes later. False when there was nothing to do.
    bool Reconcile(base::Context& ctx, const std::vector<ServerConfig>& configured);
    // With a new sign-in, say.
    void ConnectAgain(base::Context& ctx, const ServerConfig& config);
    // Called from any thread when a server or its tools have changed. It may read the Manager, but neither
    // change nor close it: that would wait for the call.
    void OnToolsChanged(std::function<void()> changed);
    void Close();  // ends every server's program

    std::vector<ServerRecord> Servers() const;  // sorted by name
    std::vector<ServerRecord> Connected() const;
    std::vector<std::string> Starting() const;         // the names of those that have no record yet
    ServerRecord Find(const std::string& name) const;  // null when there is none
    std::string Summary() const;                       // "2 server(s) connected, 12 tool(s), 1 disabled"
    Tokens& SignIns() const { return tokens; }

    // By server. Those that have none, or can't tell, are left out.
    std::map<std::string, std::vector<Resource>> Resources(base::Context& ctx) const;
    std::map<std::string, std::vector<Prompt>> Prompts(base::Context& ctx) const;
    std::map<std::string, std::string> Instructions() const;

    // When the server's connection is lost, or its program has ended, connects again, once. The call is sent
    // again only when it can't have run.
    base::Result<CallToolResult> CallTool(base::Context& ctx, const std::string& server,
                                          const std::string& tool, const json::Object& arguments);

private:
    bool dropAllBut(const std::vector<ServerConfig>& configured);
    bool start(const ServerConfig& config, const std::shared_ptr<base::Queue<bool>>& done);
    void attempt(const ServerConfig& config);
    void forgetAttempts(const std::function<bool(const std::string& name)>& matches);
    Server connectOne(const ServerConfig& config);
    base::Result<std::shared_ptr<Client>> reconnect(base::Context& ctx, const std::string& name,
                                                    const Client& lost);
    void replace(Server server);
    bool update(const std::string& name, const Client& client, const std::function<void(Server&)>& change);
    void refreshTools(base::Context& ctx, Client& client);
    void announceChange() const;

    // Fixed once constructed.
    Tokens& tokens;
    ManifestSource& manifest;
    const ManagerHooks hooks;

    base::Context life;
    base::Turn reconciling;

    // Guarded by mutex.
    mutable std::mutex mutex;
    std::map<std::string, ServerRecord> servers;
    std::map<std::string, ServerConfig> attempts;    // the newest for each name, while it goes on
    std::map<std::string, base::Turn> reconnecting;  // held by the call that does so for all
    std::function<void()> toolsChanged;

    base::Threads connecting;  // last: they use the rest
};

}  // namespace mcp
