// How one server is started or reached, as configuration files say it.
#pragma once
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/entry.h"

namespace mcp {

inline constexpr std::string_view KindStdio = "stdio", KindHTTP = "http", KindSSE = "sse";

// Where a server is configured. A later scope replaces an earlier one's server of the same name.
enum class Scope { Account, User, Project, Local, Enterprise };
std::string_view String(Scope scope);  // "account", "user"…

struct ServerConfig {
    std::string Type;  // see Kind
    std::string Command;
    std::vector<std::string> Args;
    std::map<std::string, std::string> Env;
    std::string URL;
    std::map<std::string, std::string> Headers;
    bool Disabled = false;
    bool AllowSampling = false;  // it may ask for a model's answers
    bool Advertise = false;      // its tools are in every prompt

    // Filled in by whoever reads it.
    std::string Name;
    mcp::Scope Scope = Scope::User;
    // It came with a folder, and the person has not agreed to it: nothing may start it or talk to it.
    bool Waiting = false;

    std::string_view Kind() const;  // Type; without one, what fits the other fields
    base::Result<> Validate() const;
    // Its JSON with the kind written out, so the same for each way to spell it: what the person agrees to.
    std::string Record() const;
    bool operator==(const ServerConfig&) const = default;
};
constexpr auto JsonFields(const ServerConfig&) {
    return json::Fields{
        json::Field("type", &ServerConfig::Type, json::WhenSet),
        json::Field("command", &ServerConfig::Command, json::WhenSet),
        json::Field("args", &ServerConfig::Args, json::WhenSet),
        json::Field("env", &ServerConfig::Env, json::WhenSet),
        json::Field("url", &ServerConfig::URL, json::WhenSet),
        json::Field("headers", &ServerConfig::Headers, json::WhenSet),
        json::Field("disabled", &ServerConfig::Disabled, json::WhenSet),
        json::Field("sampling", &ServerConfig::AllowSampling, json::WhenSet),
        json::Field("advertise", &ServerConfig::Advertise, json::WhenSet),
    };
}

// As people write it: numbers and switches in `args`, `env` and `headers` count as text.
bool ReadJson(json::Reader& in, ServerConfig& out);

// As it stands in a file. Other programs read and write those too: what we don't know stays.
struct StoredServer {
    ServerConfig Config;
    json::Unlisted Others;
};
constexpr auto JsonFields(const StoredServer&) {
    return json::Fields{json::Embed(&StoredServer::Config), json::Rest(&StoredServer::Others)};
}
bool ReadJson(json::Reader& in, StoredServer& out);

using ServersByName = std::map<std::string, ServerConfig>;
using WrittenServers = std::map<std::string, json::Entry<StoredServer>>;

// The servers of a pasted snippet, in any of the forms that servers' documentations use. `name` is for one that
// is a single server.
base::Result<ServersByName> ImportConfig(std::string_view snippet, std::string_view name);

}  // namespace mcp
