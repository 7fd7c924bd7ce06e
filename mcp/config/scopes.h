// The files that configure servers: the person's, a project's shared one, its private one, and the
// administrator's. Begin with LoadConfig.
#pragma once
#include <functional>
#include <string>
#include <vector>

#include "mcp/config/server_config.h"

namespace mcp {

struct Config {
    // One for each name, sorted. A waiting one is here only where no other has its name.
    std::vector<ServerConfig> Servers;
    // Those that would run if the person agreed to them, also where another one has the name now. Sorted.
    std::vector<ServerConfig> NeedsApproval;
    std::vector<base::Error> Diagnostics;  // of files and entries that were left out
};

struct ConfigSources {
    std::string Project;                // its folder; empty: there is none
    std::vector<ServerConfig> Account;  // from the person's account, with their names
    // Whether the person has agreed to this server of the project's files. None: to none.
    std::function<bool(const ServerConfig&)> Consented;
};
Config LoadConfig(const ConfigSources& sources);

// What one file holds, by name: not validated, and also what another scope hides or nobody can read.
base::Result<WrittenServers> ReadServers(Scope scope, const std::string& project);

// The scope's file. Empty: the administrator has none.
base::Result<std::string> ConfigPath(Scope scope, const std::string& project);

// Both leave the rest of the file as it is, and record no consent. Safe from several threads and programs.
base::Result<> WriteServer(Scope scope, const std::string& project, const ServerConfig& server);
base::Result<> RemoveServer(Scope scope, const std::string& project, const std::string& name);

}  // namespace mcp
