// The folder in which both programs keep their files, ~/.kovowenlo, and the files in it.
#pragma once
#include <string>
#include <string_view>

#include "base/files/files.h"

namespace config {

inline constexpr std::string_view FolderName = ".kovowenlo";  // in the person's home, and in a project
inline constexpr mode_t HomeFolderMode = 0700;                // of every folder that we make there

base::Result<std::string> HomeFolder();  // only its path: it may not exist yet
// $XDG_CONFIG_HOME/kovowenlo, else the home folder: for what the person writes, like settings and commands.
base::Result<std::string> UserConfigDir();

// A file of the home folder, with its mode. A new one gets its line below.
struct HomeFile {
    std::string_view Name;
    mode_t Mode = 0600;

    base::Result<std::string> Path() const;
    files::WriteOptions Options() const { return {.Mode = Mode, .FolderMode = HomeFolderMode}; }
    base::Result<std::string> Read() const;
    base::Result<> Write(std::string_view data) const;  // whole or not at all; makes the folder
};

inline constexpr HomeFile PrivateKeyFile{"id_ed25519"};
inline constexpr HomeFile PublicKeyFile{"id_ed25519.pub", 0644};
inline constexpr HomeFile GatewayTokenFile{"gateway.token"};
inline constexpr HomeFile EngineAddressFile{"engine.address"};
inline constexpr HomeFile WorkspaceFile{"workspace"};
inline constexpr HomeFile RemoteConfigFile{"wenlo-config.json", 0644};
inline constexpr HomeFile CommandLineFile{"config.json"};
inline constexpr HomeFile HistoryFile{"history"};
inline constexpr HomeFile RemotesFile{"remotes.json"};  // only the person writes it
inline constexpr HomeFile UsageFile{"usage.json", 0644};
inline constexpr HomeFile RouteUsageFile{"apiusage.json"};
inline constexpr HomeFile TelemetryFile{"telemetry.json"};
inline constexpr HomeFile PutBackFile{"put-back.json"};  // by the undo, for the automations
inline constexpr HomeFile ServerManifestFile{"mcp-manifest.json"};
inline constexpr HomeFile PlainTokenFile{"mcp-tokens.json"};
inline constexpr HomeFile SealedTokenFile{"mcp-tokens.enc"};

}  // namespace config
