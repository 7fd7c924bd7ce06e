#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>

#include "base/text.h"
#include "mcp/config/server_config.h"

namespace mcp {
namespace {

struct editorSettings {
    WrittenServers Servers;
};
constexpr auto JsonFields(const editorSettings&) {
    return json::Fields{json::Field("servers", &editorSettings::Servers)};
}

struct snippetFile {
    WrittenServers McpServers, Servers;
    editorSettings Mcp;
};
constexpr auto JsonFields(const snippetFile&) {
    return json::Fields{
        json::Field("mcpServers", &snippetFile::McpServers),
        json::Field("servers", &snippetFile::Servers),
        json::Field("mcp", &snippetFile::Mcp),
    };
}

bool isServer(const ServerConfig& config) { return !config.Command.empty() || !config.URL.empty(); }

// What a page shows is often only a part of a file, stands in a fence, or has comments.
std::string asJson(std::string_view pasted) {
    if (pasted.starts_with("```")) {
        pasted.remove_prefix(std::min(pasted.find('\n'), pasted.size()));
        pasted = pasted.substr(0, pasted.rfind("```"));
    }
    std::string json;
    const auto dropComma = [&json] {
        const auto last = json.find_last_not_of(" \t\r\n");
        if (last != json.npos && json[last] == ',') json.erase(last, 1);
    };
    for (std::size_t at = 0, end; at < pasted.size(); at = end) {
        const auto rest = pasted.substr(at);
        end = at + 1;
        if (rest.starts_with('"')) {
            while (end < pasted.size() && pasted[end] != '"') end += pasted[end] == '\\' ? 2 : 1;
            end++;
        } else if (rest.starts_with("//")) {
            end = std::min(pasted.find('\n', at), pasted.size());
            continue;
        } else if (rest.starts_with("/*")) {
            end = std::min(pasted.find("*/", at + 2), pasted.size() - 2) + 2;
            continue;
        } else if (rest.starts_with('}') || rest.starts_with(']')) {
            dropComma();
        }
        json += pasted.substr(at, end - at);
    }
    dropComma();
    json = text::Trim(json);
    return json.starts_with('"') ? "{" + json + "}" : json;
}

// An editor asks the person for such a value. We would send the words that stand for it.
base::Result<> needsNoInput(const ServerConfig& server) {
    static const RE2 placeholder(R"((\$\{input:[^}]*\}))");
    std::string found;
    if (!RE2::PartialMatch(server.Record(), placeholder, &found)) return {};
    return base::Error(fmt::format("write your own value in the place of {}", found));
}

base::Result<WrittenServers> serversIn(std::string_view snippet) {
    auto file = TRY(json::ReadHandwritten<snippetFile>(snippet), "this is not valid JSON");
    if (!file.McpServers.empty()) return file.McpServers;
    if (!file.Servers.empty()) return file.Servers;
    if (!file.Mcp.Servers.empty()) return file.Mcp.Servers;
    auto bare = json::ReadHandwritten<WrittenServers>(snippet).value_or(WrittenServers());
    std::erase_if(
        bare, [](const auto& entry) { return !entry.second.Value || !isServer(entry.second.Value->Config); });
    return bare;
}

}  // namespace

base::Result<ServersByName> ImportConfig(std::string_view pasted, std::string_view name) {
    const auto snippet = asJson(text::Trim(pasted));
    if (snippet.empty()) return base::Error("nothing to import");

    if (auto single = json::ReadHandwritten<ServerConfig>(snippet); single && isServer(*single)) {
        single->Name = text::Trim(name);
        if (single->Name.empty())
            return base::Error("this snippet is a single server with no name; give it one");
        TRY(single->Validate());
        TRY(needsNoInput(*single));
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
        TRY(needsNoInput(server), server.Name);
        imported[server.Name] = server;
    }
    return imported;
}

}  // namespace mcp
