#include "desktop/ui/connections/connections.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/tools/protocol/consent.h"
#include "base/log.h"
#include "base/text.h"
#include "desktop/ui/http/asked.h"
#include "mcp/auth/tokens.h"
#include "mcp/config/manifest.h"

namespace ui {
namespace {

std::string trimmed(std::string_view text) { return std::string(text::Trim(text)); }

const mcp::ServerConfig* named(const std::vector<mcp::ServerConfig>& servers, std::string_view name) {
    const auto found = std::ranges::find_if(
        servers, [&](const auto& server) { return text::EqualFold(server.Name, text::Trim(name)); });
    return found == servers.end() ? nullptr : &*found;
}

McpServerView mcpViewOf(base::Context& ctx, const mcp::ServerConfig& server, mcp::Tokens& signIns) {
    const bool local = server.Kind() == mcp::KindStdio;
    const auto entry = mcp::CatalogEntryByID(mcp::Catalog(), server.Name);
    return {
        .Name = server.Name,
        .Scope = std::string(String(server.Scope)),
        .Transport = std::string(server.Kind()),
        .Target = local ? trimmed(server.Command + ' ' + text::Join(server.Args, " ")) : server.URL,
        .Disabled = server.Disabled,
        .Sampling = server.AllowSampling,
        .Advertise = server.Advertise,
        .Trusted = server.Scope != mcp::Scope::Project && !server.Waiting,
        .NeedsApproval = server.Waiting,
        .HasCredentials = !(local ? server.Env : server.Headers).empty(),
        .Authorized = !local && signIns.HasStoredToken(ctx, server.URL),
        .CatalogID = entry ? entry->ID : "",
    };
}

base::Result<mcp::ServerConfig> fromCatalog(const McpInstallRequest& asked, const mcp::Manifest& manifest) {
    const auto id = trimmed(asked.CatalogID);
    const auto entry = mcp::CatalogEntryByID(manifest.EffectiveCatalog(), id);
    if (!entry) return PlainRefusal(404, "no catalogue entry " + id);
    auto server = TRY(OrRefuse(400, entry->BuildServerConfig(asked.Values)));
    server.Name = trimmed(asked.Name).empty() ? entry->ID : trimmed(asked.Name);
    return server;
}

base::Result<mcp::ServerConfig> asDefined(const McpInstallRequest& asked) {
    const mcp::ServerConfig server{
        .Type = trimmed(asked.Transport),
        .Command = trimmed(asked.Command),
        .Args = asked.Args,
        .Env = asked.Env,
        .URL = trimmed(asked.URL),
        .Headers = asked.Headers,
        .Name = trimmed(asked.Name),
    };
    if (server.Name.empty()) return PlainRefusal(400, "a name is required");
    TRY(OrRefuse(400, server.Validate()));
    return server;
}

base::Result<mcp::Scope> scopeToSaveIn(std::string_view asked) {
    const auto scope = text::Lower(text::Trim(asked));
    if (scope == "project")
        return PlainRefusal(400,
                            "connections are saved to your workspace or this device; "
                            "writing repository files is not supported");
    return scope == "account" ? mcp::Scope::Account : mcp::Scope::User;
}

}  // namespace

base::Result<> Connections::McpListRoute(Call& call) {
    const auto config = load(call.Ctx, call.Query("workspace"));
    const auto policy = manifest.Current(call.Ctx);
    McpListResponse answer{.Catalog = policy.EffectiveCatalog(), .Categories = policy.EffectiveCategories()};
    for (const auto& server : config.Servers) answer.Servers.push_back(mcpViewOf(call.Ctx, server, signIns));
    for (const auto& error : config.Diagnostics) answer.Diagnostics.push_back(error.Text());
    return call.Answer(answer);
}

base::Result<> Connections::McpInstallRoute(Call& call) {
    const auto asked = TRY(Asked<McpInstallRequest>(call, 64u << 10));
    const auto policy = manifest.Current(call.Ctx);
    auto server = TRY(text::Trim(asked.CatalogID).empty() ? asDefined(asked) : fromCatalog(asked, policy));
    server.AllowSampling = asked.Sampling;
    if (const auto reason = policy.BlockedReason(server); !reason.empty()) return PlainRefusal(403, reason);
    const auto scope = TRY(scopeToSaveIn(asked.Scope));

    std::lock_guard lock(installing);
    TRY(refuseTakenName(call.Ctx, scope, server.Name));
    TRY(save(call.Ctx, scope, asked.Workspace, server));
    return call.Answer(McpInstallResponse{server.Name, std::string(String(scope))});
}

base::Result<> Connections::McpImportRoute(Call& call) {
    const auto asked = TRY(Asked<McpImportRequest>(call, 256u << 10));
    auto servers = TRY(OrRefuse(400, mcp::ImportConfig(asked.Config, asked.Name)));
    const auto scope = TRY(scopeToSaveIn(asked.Scope));
    McpImportResponse answer{.Scope = std::string(String(scope))};
    std::lock_guard lock(installing);
    for (const auto& [name, server] : servers) TRY(refuseTakenName(call.Ctx, scope, name));
    for (auto& [name, server] : servers) {
        server.Name = name;
        if (const auto saved = save(call.Ctx, scope, asked.Workspace, server); !saved) {
            // Pasted again, those before it would be refused as taken.
            std::erase_if(answer.Installed, [&](const std::string& before) {
                return remove(call.Ctx, scope, asked.Workspace, before).has_value();
            });
            const auto left = text::Join(answer.Installed, ", ");
            return PlainRefusal(saved.error().As<Refused>()->Status,
                                fmt::format("{}: {}{}", name, saved.error().Text(),
                                            left.empty() ? "" : fmt::format(" (saved before it: {})", left)));
        }
        answer.Installed.push_back(name);
    }
    return call.Answer(answer);
}

base::Result<> Connections::McpToggleRoute(Call& call) {
    const auto asked = TRY(Asked<McpToggleRequest>(call, 8192));
    auto server = TRY(find(call.Ctx, asked.Server));
    server.Disabled = asked.Disabled;
    server.AllowSampling = asked.Sampling.value_or(server.AllowSampling);
    server.Advertise = asked.Advertise.value_or(server.Advertise);
    TRY(save(call.Ctx, server.Scope, asked.Server.Workspace, server));
    return call.Answer(McpToggleResponse{trimmed(asked.Server.Name), server.Disabled});
}

base::Result<> Connections::McpRemoveRoute(Call& call) {
    const McpServerRequest asked{call.TrimmedQuery("workspace"), call.TrimmedQuery("name")};
    if (asked.Name.empty()) return PlainRefusal(400, "name is required");
    const auto server = TRY(find(call.Ctx, asked));
    TRY(remove(call.Ctx, server.Scope, asked.Workspace, server.Name));

    if (!server.URL.empty())
        if (const auto forgotten = signIns.ForgetStoredToken(call.Ctx, server.URL); !forgotten)
            base::log::Warn("could not forget a sign-in",
                            {{"server", server.Name}, {"error", forgotten.error()}});
    return call.Answer(McpRemoveResponse{asked.Name});
}

base::Result<> Connections::McpApproveRoute(Call& call) {
    const auto asked = TRY(Asked<McpServerRequest>(call, 8192));
    if (text::Trim(asked.Name).empty()) return PlainRefusal(400, "name is required");
    const auto server = TRY(find(call.Ctx, asked));
    if (server.Waiting)
        TRY(OrRefuse(500, assistant::RecordConsent(trimmed(asked.Workspace), {tools::EntryOf(server)})));
    return call.Answer(McpApproveResponse{server.Name});
}

mcp::Config Connections::load(base::Context& ctx, std::string_view workspace) {
    const auto folder = trimmed(workspace);
    return tools::LoadServers(folder, assistant::LoadConsent(folder), account.Current(ctx));
}

base::Result<mcp::ServerConfig> Connections::find(base::Context& ctx, const McpServerRequest& asked) {
    const auto servers = load(ctx, asked.Workspace).Servers;
    // The exact name first: a folder may bring "Docs" beside the person's "docs".
    const auto exact = std::ranges::find(servers, trimmed(asked.Name), &mcp::ServerConfig::Name);
    const auto* server = exact != servers.end() ? &*exact : named(servers, asked.Name);
    if (!server) return PlainRefusal(404, "no server named " + trimmed(asked.Name));
    return *server;
}

base::Result<> Connections::save(base::Context& ctx, mcp::Scope scope, std::string_view workspace,
                                 const mcp::ServerConfig& server) {
    if (scope == mcp::Scope::Account) return OrRefuse(502, account.Save(ctx, server));
    return OrRefuse(500, tools::SaveServer(scope, trimmed(workspace), server));
}

base::Result<> Connections::remove(base::Context& ctx, mcp::Scope scope, std::string_view workspace,
                                   const std::string& name) {
    if (scope == mcp::Scope::Account) return OrRefuse(502, account.Delete(ctx, name));
    return OrRefuse(500, mcp::RemoveServer(scope, trimmed(workspace), name));
}

base::Result<> Connections::refuseTakenName(base::Context& ctx, mcp::Scope scope, const std::string& name) {
    std::vector<mcp::ServerConfig> present;
    if (scope == mcp::Scope::Account) {
        present = TRY(OrRefuse(502, account.Fetch(ctx)));
    } else {
        for (const auto& [each, server] : TRY(OrRefuse(500, mcp::ReadServers(scope, ""))))
            present.push_back({.Name = each});
    }
    const auto* taken = named(present, name);
    if (!taken) return {};
    return PlainRefusal(
        409, fmt::format("a connection named {} already exists; remove it first, or choose another name",
                         taken->Name));
}

}  // namespace ui
