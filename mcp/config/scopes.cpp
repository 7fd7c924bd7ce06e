#include "mcp/config/scopes.h"

#include <fmt/format.h>

#include "base/files/confined.h"
#include "base/files/file_lock.h"
#include "base/files/files.h"
#include "base/text.h"
#include "config/home.h"
#include "config/tool_servers.h"

namespace mcp {
namespace {

constexpr std::size_t largestFile = 1u << 20;
constexpr base::ErrorKind errManaged{
    "enterprise MCP configuration is administrator-managed and cannot be changed from a session"};

struct configFile {
    WrittenServers Servers;
    json::Unlisted Others;
};
constexpr auto JsonFields(const configFile&) {
    return json::Fields{json::Field("mcpServers", &configFile::Servers), json::Rest(&configFile::Others)};
}

bool isOfProject(Scope scope) { return scope == Scope::Project || scope == Scope::Local; }

// In the home folder, the project's file is the person's own.
bool isThePersons(const std::string& path) {
    const auto own = ConfigPath(Scope::User, {});
    return own && files::IsSame(*own, path);
}

base::Result<std::string> confinedPath(Scope scope, const std::string& project) {
    const auto path = TRY(ConfigPath(scope, project));
    return isOfProject(scope) && !isThePersons(path) ? files::Confined(project, path) : path;
}

// The scopes, laid over each other from the first to the last.
class layers {
public:
    explicit layers(const ConfigSources& sources) : sources(sources) {}

    void Add(Scope scope, const std::string& name, ServerConfig server) {
        server.Name = name;
        server.Scope = scope;
        if (const auto valid = server.Validate(); !valid) return diagnostics.push_back(valid.error());
        server.Waiting = isOfProject(scope) && !(sources.Consented && sources.Consented(server));
        waiting.erase(name);
        (server.Waiting ? waiting : inForce)[name] = server;
    }

    void AddFile(Scope scope) {
        const auto path = ConfigPath(scope, sources.Project).value_or("");
        if (path.empty() || (isOfProject(scope) && isThePersons(path))) return;
        const auto servers = ReadServers(scope, sources.Project);
        if (!servers) return diagnostics.push_back(servers.error());
        for (const auto& [name, server] : *servers) {
            if (server.Value)
                Add(scope, name, server.Value->Config);
            else
                diagnostics.push_back(server.Value.error().Wrap(
                    fmt::format("mcp server {} in {} can't be read", text::Quote(name), path)));
        }
    }

    Config Finish() {
        Config config{.Diagnostics = diagnostics};
        for (const auto& [name, server] : waiting) {
            if (!server.Disabled) config.NeedsApproval.push_back(server);
            inForce.try_emplace(name, server);
        }
        for (const auto& [name, server] : inForce) config.Servers.push_back(server);
        return config;
    }

private:
    const ConfigSources& sources;
    ServersByName inForce, waiting;
    std::vector<base::Error> diagnostics;
};

base::Result<configFile> readToEdit(const std::string& path, std::string_view notJson) {
    const auto text = files::ReadRegular(path);
    if (!text && text.error().Is(base::ErrNotExist)) return configFile();
    if (!text) return text.error();
    return TRY(json::ReadHandwritten<configFile>(*text), fmt::format("{} {}", path, notJson));
}

// It may hold passwords.
base::Result<> write(const std::string& path, const configFile& file) {
    return files::WriteAtomic(path, json::Write(file, {.Indent = 2}) + "\n", {.Mode = 0600});
}

}  // namespace

base::Result<std::string> ConfigPath(Scope scope, const std::string& project) {
    if (isOfProject(scope) && project.empty())
        return base::Error(fmt::format("{} scope needs a project directory", String(scope)));
    if (scope == Scope::User) return files::Join(TRY(config::UserConfigDir()), "mcp.json");
    if (scope == Scope::Project) return files::Absolute(files::Join(project, ".mcp.json"));
    if (scope == Scope::Local)
        return files::Absolute(fmt::format("{}/{}/mcp.json", project, config::FolderName));
    if (scope == Scope::Account) return base::Error("unknown scope " + text::Quote(String(scope)));
    const auto managed = config::ServerPolicyFile();
    return managed.empty() ? managed : files::Absolute(managed);
}

base::Result<WrittenServers> ReadServers(Scope scope, const std::string& project) {
    const auto path = TRY(confinedPath(scope, project));
    const auto text = files::ReadRegular(path, largestFile);
    if (text) return TRY(json::ReadHandwritten<configFile>(*text), path + " is not valid JSON").Servers;
    if (text.error().Is(base::ErrNotExist)) return WrittenServers();
    if (text.error().Is(files::ErrTooLarge))
        return base::Error(fmt::format("{} is larger than {} bytes", path, largestFile));
    return text.error();
}

Config LoadConfig(const ConfigSources& sources) {
    layers all(sources);
    for (const auto& server : sources.Account) all.Add(Scope::Account, server.Name, server);
    for (const auto scope : {Scope::User, Scope::Project, Scope::Local, Scope::Enterprise}) all.AddFile(scope);
    return all.Finish();
}

base::Result<> WriteServer(Scope scope, const std::string& project, const ServerConfig& server) {
    if (scope == Scope::Enterprise) return errManaged;
    if (text::Trim(server.Name).empty()) return base::Error("a server needs a name");
    TRY(server.Validate());
    const auto path = TRY(confinedPath(scope, project));
    const auto held =
        TRY(base::FolderLock::TakeFor(path, scope == Scope::User ? config::HomeFolderMode : 0755));
    auto file = TRY(readToEdit(path, "is not valid JSON, so it was left untouched"));
    auto& entry = file.Servers[server.Name];
    auto stored = entry.Value.value_or(StoredServer());
    stored.Config = server;
    stored.Config.Type = server.Kind();
    entry = std::move(stored);
    return write(path, file);
}

base::Result<> RemoveServer(Scope scope, const std::string& project, const std::string& name) {
    if (scope == Scope::Enterprise) return errManaged;
    const auto path = TRY(confinedPath(scope, project));
    const base::Error absent(
        fmt::format("no MCP server named {} at {} scope", text::Quote(name), String(scope)));
    if (const auto info = files::Stat(path); !info)
        return info.error().Is(base::ErrNotExist) ? absent : info.error();
    const auto held = TRY(base::FolderLock::TakeFor(path));
    auto file = TRY(readToEdit(path, "is not valid JSON"));
    if (!file.Servers.erase(name)) return absent;
    return write(path, file);
}

}  // namespace mcp
