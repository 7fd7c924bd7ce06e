#include "desktop/ui/connections/account_servers.h"

#include <fmt/format.h>

#include "base/log.h"
#include "base/text.h"
#include "config/home.h"
#include "identity/identity.h"

namespace ui {
namespace {

constexpr config::HomeFile diskCopy{"mcp-account.json"};
constexpr std::chrono::seconds patience{5}, freshFor{60};
constexpr std::size_t longestList = 4u << 20, longestComplaint = 4096;

struct accountConnector {
    std::string Name;
    json::Entry<mcp::ServerConfig> Config;
    bool Disabled = false;
};
constexpr auto JsonFields(const accountConnector&) {
    return json::Fields{
        json::Field("name", &accountConnector::Name, json::WhenSet),
        json::Field("config", &accountConnector::Config),
        json::Field("disabled", &accountConnector::Disabled),
    };
}
using connectors = json::Entries<accountConnector>;

struct connectorList {
    connectors Connectors;
};
constexpr auto JsonFields(const connectorList&) {
    return json::Fields{json::Field("connectors", &connectorList::Connectors)};
}

std::vector<mcp::ServerConfig> serversOf(const connectors& all) {
    std::vector<mcp::ServerConfig> servers;
    const auto report = [](const base::Error& error) {
        base::log::Warn("a connector of the account can't be read", {{"error", error.Text()}});
    };
    for (const auto& entry : all) {
        if (!entry.Value) {
            report(entry.Value.error());
            continue;
        }
        const auto& connector = *entry.Value;
        if (!connector.Config.Value) report(connector.Config.Value.error().Wrap(connector.Name));
        // An unreadable one stays as an empty one, which is reported by name: else a new one could replace it.
        auto& server = servers.emplace_back(connector.Config.Value.value_or(mcp::ServerConfig()));
        server.Name = connector.Name;
        server.Disabled |= connector.Disabled;
    }
    return servers;
}

void saveAccountCache(const std::vector<mcp::ServerConfig>& servers) {
    connectors all;
    for (const auto& server : servers) all.emplace_back(accountConnector{server.Name, server, server.Disabled});
    (void)diskCopy.Write(json::Write(all));  // only for a day without network
}

std::vector<mcp::ServerConfig> loadAccountCache() {
    return serversOf(json::Read<connectors>(diskCopy.Read().value_or("")).value_or(connectors()));
}

}  // namespace

std::vector<mcp::ServerConfig> AccountServers::Current(base::Context& ctx) {
    std::lock_guard lock(mutex);
    if (servers && base::Context::Clock::now() < freshUntil) return *servers;
    if (auto fetched = Fetch(ctx)) {
        servers = *std::move(fetched);
        saveAccountCache(*servers);
    } else if (!servers) {
        servers = loadAccountCache();
    }
    // A caller that has left says nothing about the service.
    freshUntil = base::Context::Clock::now() + (ctx.Cancelled() ? std::chrono::seconds(0) : freshFor);
    return *servers;
}

base::Result<std::vector<mcp::ServerConfig>> AccountServers::Fetch(base::Context& ctx) const {
    const auto answer = TRY(send(ctx, "GET", ""));
    if (answer.Status != 200) return base::Error(fmt::format("account connectors answered {}", answer.Status));
    return serversOf(
        TRY(json::Read<connectorList>(std::string_view(answer.Body).substr(0, longestList))).Connectors);
}

base::Result<> AccountServers::Save(base::Context& ctx, const mcp::ServerConfig& server) {
    const auto answer =
        TRY(send(ctx, "PUT", server.Name, json::Write(accountConnector{"", server, server.Disabled})));
    if (answer.Status != 200)
        return base::Error(fmt::format("saving to your account failed ({}): {}", answer.Status,
                                       text::Trim(text::CutBytes(answer.Body, longestComplaint))));
    refresh();
    return {};
}

base::Result<> AccountServers::Delete(base::Context& ctx, const std::string& name) {
    const auto answer = TRY(send(ctx, "DELETE", name));
    if (answer.Status != 200 && answer.Status != 404)
        return base::Error(fmt::format("removing from your account failed ({})", answer.Status));
    refresh();
    return {};
}

base::Result<> AccountServers::Forget() {
    std::lock_guard lock(mutex);
    servers.reset();
    const auto removed = files::Remove(TRY(diskCopy.Path()));
    return !removed && removed.error().Is(base::ErrNotExist) ? base::Result<>() : removed;
}

base::Result<AccountAnswer> AccountServers::send(base::Context& ctx, std::string method, std::string_view name,
                                                 std::string body) const {
    TRY(identity::GetPublicKey(), "sign account request (is this device signed in?)");
    base::Context limited(ctx, patience);
    return service.Send(
        limited, {
                     .Method = std::move(method),
                     .Path = "/api/wenlo/mcp/connectors" + (name.empty() ? "" : '/' + net::EscapePath(name)),
                     .Body = std::move(body),
                     .NamesWorkspace = false,
                 });
}

void AccountServers::refresh() {
    std::lock_guard lock(mutex);
    servers.reset();
}

}  // namespace ui
