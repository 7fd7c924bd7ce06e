#include "assistant/tools/protocol/consent.h"

namespace tools {

assistant::FolderEntry EntryOf(const mcp::ServerConfig& server) {
    return assistant::ServerEntry(server.Name, server.Record());
}

mcp::Config LoadServers(const std::string& workspace, const assistant::Consent& consent,
                        std::vector<mcp::ServerConfig> account) {
    return mcp::LoadConfig({
        .Project = workspace,
        .Account = std::move(account),
        .Consented = [&](const mcp::ServerConfig& server) { return consent.Covers(EntryOf(server)); },
    });
}

base::Result<> SaveServer(mcp::Scope scope, const std::string& workspace, const mcp::ServerConfig& server) {
    TRY(mcp::WriteServer(scope, workspace, server));
    if (scope == mcp::Scope::User || server.Waiting) return {};
    return assistant::RecordConsent(workspace, {EntryOf(server)});
}

}  // namespace tools
