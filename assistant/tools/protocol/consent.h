// Tool servers that come with a folder wait for the person's consent, like all else that its files loosen.
#pragma once
#include <string>
#include <vector>

#include "assistant/settings/consent.h"
#include "mcp/config/scopes.h"

namespace tools {

// What is shown to the person, and recorded when they agree to it.
assistant::FolderEntry EntryOf(const mcp::ServerConfig& server);

// The servers of a run in this workspace.
mcp::Config LoadServers(const std::string& workspace, const assistant::Consent& consent,
                        std::vector<mcp::ServerConfig> account = {});
// Writes a server that the person has added or changed. In a folder's file, that is their consent to it; but to
// switch a waiting server on or off is none.
base::Result<> SaveServer(mcp::Scope scope, const std::string& workspace, const mcp::ServerConfig& server);

}  // namespace tools
