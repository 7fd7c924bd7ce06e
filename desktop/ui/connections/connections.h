// The connections page: the tool servers that a folder's runs get. A check connects anew, and never touches the
// connections of a run.
#pragma once
#include "desktop/ui/connections/account_servers.h"
#include "desktop/ui/connections/records.h"
#include "mcp/config/scopes.h"

namespace mcp {
class ManifestSource;
class Tokens;
}  // namespace mcp

namespace ui {

class Connections {
public:
    Connections(AccountServers& account, mcp::Tokens& signIns, mcp::ManifestSource& manifest)
        : account(account), signIns(signIns), manifest(manifest) {}

    // connections.cpp
    base::Result<> McpListRoute(Call& call);
    base::Result<> McpInstallRoute(Call& call);
    base::Result<> McpImportRoute(Call& call);
    base::Result<> McpToggleRoute(Call& call);
    base::Result<> McpRemoveRoute(Call& call);
    base::Result<> McpApproveRoute(Call& call);

    // checks.cpp
    base::Result<> McpStatusRoute(Call& call);
    base::Result<> McpTestRoute(Call& call);
    base::Result<> McpAuthorizeRoute(Call& call);  // answers when the person has signed in

private:
    mcp::Config load(base::Context& ctx, std::string_view workspace);
    base::Result<mcp::ServerConfig> find(base::Context& ctx, const McpServerRequest& asked);
    base::Result<> save(base::Context& ctx, mcp::Scope scope, std::string_view workspace,
                        const mcp::ServerConfig& server);
    base::Result<> remove(base::Context& ctx, mcp::Scope scope, std::string_view workspace,
                          const std::string& name);
    base::Result<> refuseTakenName(base::Context& ctx, mcp::Scope scope, const std::string& name);
    std::vector<McpServerStatus> check(base::Context& ctx, const std::vector<mcp::ServerConfig>& servers,
                                       std::chrono::seconds limit);

    AccountServers& account;
    mcp::Tokens& signIns;
    mcp::ManifestSource& manifest;
    std::mutex installing;  // held from seeing that a name is free until it is taken
};

}  // namespace ui
