// The routes of Connections that talk to the servers.
#include <algorithm>

#include "base/text.h"
#include "desktop/ui/connections/connections.h"
#include "desktop/ui/http/asked.h"
#include "internal/browser/browser.h"
#include "mcp/auth/sign_in.h"
#include "mcp/manager.h"
#include "mcp/wire/endpoint.h"

namespace ui {
namespace {

constexpr std::chrono::seconds timeForOne{45}, timeForAll{60}, timeToSignIn{300};
constexpr auto connected = "connected", needsApproval = "needs-approval", unauthorized = "unauthorized";

McpServerStatus statusOf(const std::string& name, const mcp::ServerRecord& server) {
    if (!server) return {.Name = name, .Status = "error", .Error = "the connection attempt produced no result"};
    if (server->State == mcp::State::Disabled) return {name, "off"};
    if (server->State == mcp::State::NeedsApproval) return {name, needsApproval};
    if (server->State == mcp::State::Connected) {
        McpServerStatus status{name, connected, server->Tools.size()};
        for (const auto& tool : server->Tools) status.ToolNames.push_back(tool.Name);
        std::ranges::sort(status.ToolNames);
        return status;
    }
    const auto* answer = server->Err ? server->Err->As<mcp::HTTPStatusError>() : nullptr;
    const bool refused = answer && (answer->StatusCode == 401 || answer->StatusCode == 403);
    return {.Name = name,
            .Status = refused ? unauthorized : "error",
            .Error = server->Err ? server->Err->Text() : ""};
}

}  // namespace

base::Result<> Connections::McpStatusRoute(Call& call) {
    const auto asked = TRY(Asked<McpServerRequest>(call, 8192));
    auto servers = load(call.Ctx, asked.Workspace).Servers;
    if (const std::string name(text::Trim(asked.Name)); !name.empty()) {
        std::erase_if(servers, [&](const auto& server) { return !text::EqualFold(server.Name, name); });
        if (servers.empty()) return PlainRefusal(404, "no server named " + name);
    }
    return call.Answer(McpStatusResponse{check(call.Ctx, servers, timeForAll)});
}

base::Result<> Connections::McpTestRoute(Call& call) {
    const auto server = TRY(find(call.Ctx, TRY(Asked<McpServerRequest>(call, 8192))));
    const auto found = check(call.Ctx, {server}, timeForOne).front();
    if (found.Status == connected) return call.Answer(McpTestPassed{.Tools = found.ToolNames});
    return call.Answer(McpTestFailed{.Error = found.Status == needsApproval ? needsApproval : found.Error,
                                     .Unauthorized = found.Status == unauthorized},
                       502);
}

base::Result<> Connections::McpAuthorizeRoute(Call& call) {
    const auto server = TRY(find(call.Ctx, TRY(Asked<McpServerRequest>(call, 8192))));
    if (server.URL.empty()) return PlainRefusal(400, server.Name + " is a local server; it does not sign in");
    if (server.Waiting) return PlainRefusal(403, needsApproval);

    base::Context limited(call.Ctx, timeToSignIn);
    const auto launchBrowser = [](const std::string& address) { return browser::Open(address); };
    TRY(OrRefuse(502, mcp::Authorize(limited, signIns, server.URL, launchBrowser)));
    const auto found = check(limited, {server}, timeForOne).front();
    if (found.Status == connected) return call.Answer(McpAuthorizeResponse{server.Name, found.Tools});
    return PlainRefusal(
        502, "signed in, but the connection check failed" + (found.Error.empty() ? "" : ": " + found.Error));
}

std::vector<McpServerStatus> Connections::check(base::Context& ctx,
                                                const std::vector<mcp::ServerConfig>& servers,
                                                std::chrono::seconds limit) {
    base::Context limited(ctx, limit);
    mcp::Manager manager(signIns, manifest);
    manager.Reconcile(limited, servers);  // a server that takes too long has no record

    std::vector<McpServerStatus> statuses;
    for (const auto& server : servers) statuses.push_back(statusOf(server.Name, manager.Find(server.Name)));
    manager.Close();
    return statuses;
}

}  // namespace ui
