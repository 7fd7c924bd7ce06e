#include "base/text.h"
#include "mcp/config/server_config.h"

namespace mcp {
namespace {

struct snippetFile {
    WrittenServers McpServers, Servers;
};
constexpr auto JsonFields(const snippetFile&) {
    return json::Fields{
        json::Field("mcpServers", &snippetFile::McpServers),
        json::Field("servers", &snippetFile::Servers),
    };
}

bool isServer(const ServerConfig& config) { return !config.Command.empty() || !config.URL.empty(); }

base::Result<WrittenServers> serversIn(std::string_view snippet) {
    auto file = TRY(json::ReadHandwritten<snippetFile>(snippet), "this is not valid JSON");
    if (!file.McpServers.empty()) return file.McpServers;
    if (!file.Servers.empty()) return file.Servers;
    auto bare = json::ReadHandwritten<WrittenServers>(snippet).value_or(WrittenServers());
    std::erase_if(
        bare, [](const auto& entry) { return !entry.second.Value || !isServer(entry.second.Value->Config); });
    return bare;
}

}  // namespace

base::Result<ServersByName> ImportConfig(std::string_view snippet, std::string_view name) {
    snippet = text::Trim(snippet);
    if (snippet.empty()) return base::Error("nothing to import");

    if (auto single = json::ReadHandwritten<ServerConfig>(snippet); single && isServer(*single)) {
        single->Name = text::Trim(name);
        if (single->Name.empty())
            return base::Error("this snippet is a single server with no name; give it one");
        TRY(single->Validate());
        return ServersByName{{single->Name, *single}};
    }

    auto found = TRY(serversIn(snippet));
    if (found.empty())
        return base::Error(
            "no servers found. Expected something like "
            R"({"mcpServers": {"my-server": {"command": "npx", "args": ["-y", "…"]}}})");
    ServersByName imported;
    for (const auto& [key, entry] : found) {
        const std::string name(text::Trim(key));
        if (name.empty()) return base::Error("a server in this snippet has no name");
        auto server = TRY(entry.Value, name).Config;
        server.Name = name;
        TRY(server.Validate(), server.Name);
        imported[server.Name] = server;
    }
    return imported;
}

}  // namespace mcp
