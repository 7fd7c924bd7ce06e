// What the connections page sends and gets.
#pragma once
#include "mcp/config/catalog.h"

namespace ui {

// One row of the list. The values of variables and headers have no member here; HasCredentials
// only tells that there are some.
struct McpServerView {
    std::string Name;
    std::string Scope;
    std::string Transport;
    std::string Target;  // the command line, or the address
    bool Disabled = false;
    bool Sampling = false;
    bool Advertise = false;
    bool Trusted = false;
    // Set for a server from a folder's file until it is approved, and again once its definition
    // changes. Until then a test or sign-in is refused without contacting the server.
    bool NeedsApproval = false;
    bool HasCredentials = false;
    bool Authorized = false;
    std::string CatalogID;
};
// Members marked WhenSet are left out when false or empty, so a reader must take a missing
// "authorized" as false. The other flags are written even when false.
constexpr auto JsonFields(const McpServerView&) {
    return json::Fields{
        json::Field("name", &McpServerView::Name),
        json::Field("scope", &McpServerView::Scope),
        json::Field("transport", &McpServerView::Transport),
        json::Field("target", &McpServerView::Target),
        json::Field("disabled", &McpServerView::Disabled),
        json::Field("sampling", &McpServerView::Sampling),
        json::Field("advertise", &McpServerView::Advertise),
        json::Field("trusted", &McpServerView::Trusted),
        json::Field("needsApproval", &McpServerView::NeedsApproval),
        json::Field("hasCredentials", &McpServerView::HasCredentials),
        json::Field("authorized", &McpServerView::Authorized, json::WhenSet),
        json::Field("catalogId", &McpServerView::CatalogID, json::WhenSet),
    };
}

// Diagnostics carry what could not be read, such as a broken file or one bad connector. The
// servers that could be read are still listed beside them.
struct McpListResponse {
    std::vector<McpServerView> Servers;
    std::vector<mcp::CatalogEntry> Catalog;
    std::vector<mcp::Category> Categories;
    std::vector<std::string> Diagnostics;
};
// None of the four is marked WhenSet, so the page finds each of them even when it is empty.
constexpr auto JsonFields(const McpListResponse&) {
    return json::Fields{
        json::Field("servers", &McpListResponse::Servers),
        json::Field("catalog", &McpListResponse::Catalog),
        json::Field("categories", &McpListResponse::Categories),
        json::Field("diagnostics", &McpListResponse::Diagnostics),
    };
}

// An entry of the catalogue with the values of its fields, or a server of the person's own.
struct McpInstallRequest {
    std::string Workspace;
    // When set, the entry's template supplies the command, and a Command sent along is ignored.
    // Case does not matter: "NOTES" finds "notes".
    std::string CatalogID;
    // Needed for a server of the person's own, and trimmed. For a catalogue entry it may be empty,
    // and the entry's id is used then.
    std::string Name;
    // Keyed by the key of the entry's field, as in {"KEY":"k"}. The install is refused when a
    // required one is missing.
    std::map<std::string, std::string> Values;
    std::string Transport;
    std::string Command;
    std::vector<std::string> Args;
    std::string URL;
    std::map<std::string, std::string> Env;
    std::map<std::string, std::string> Headers;
    bool Sampling = false;
    std::string Scope;  // "account"; else this device
};
// A member missing from the body keeps its default. {"name":"a"} is therefore a readable request,
// refused later for having no command.
constexpr auto JsonFields(const McpInstallRequest&) {
    return json::Fields{
        json::Field("workspace", &McpInstallRequest::Workspace, json::WhenSet),
        json::Field("catalogId", &McpInstallRequest::CatalogID, json::WhenSet),
        json::Field("name", &McpInstallRequest::Name, json::WhenSet),
        json::Field("values", &McpInstallRequest::Values, json::WhenSet),
        json::Field("transport", &McpInstallRequest::Transport, json::WhenSet),
        json::Field("command", &McpInstallRequest::Command, json::WhenSet),
        json::Field("args", &McpInstallRequest::Args, json::WhenSet),
        json::Field("url", &McpInstallRequest::URL, json::WhenSet),
        json::Field("env", &McpInstallRequest::Env, json::WhenSet),
        json::Field("headers", &McpInstallRequest::Headers, json::WhenSet),
        json::Field("sampling", &McpInstallRequest::Sampling, json::WhenSet),
        json::Field("scope", &McpInstallRequest::Scope, json::WhenSet),
    };
}

// Holds the name the server was saved under, which may differ from the one asked for: " Every "
// becomes "Every". Scope is "user" for this device.
struct McpInstallResponse {
    std::string Installed;
    std::string Scope;
};
constexpr auto JsonFields(const McpInstallResponse&) {
    return json::Fields{
        json::Field("installed", &McpInstallResponse::Installed),
        json::Field("scope", &McpInstallResponse::Scope),
    };
}

// The config travels as a string that holds JSON, not as a nested object. A broken paste thus
// leaves the request itself readable. The servers may stand under "mcpServers" or directly at the
// top.
struct McpImportRequest {
    std::string Workspace;
    std::string Config;  // as pasted
    std::string Name;
    std::string Scope;
};
constexpr auto JsonFields(const McpImportRequest&) {
    return json::Fields{
        json::Field("workspace", &McpImportRequest::Workspace, json::WhenSet),
        json::Field("config", &McpImportRequest::Config),
        json::Field("name", &McpImportRequest::Name, json::WhenSet),
        json::Field("scope", &McpImportRequest::Scope, json::WhenSet),
    };
}

// Sent only when all pasted servers were saved. If one fails, the reply is an error instead.
struct McpImportResponse {
    std::vector<std::string> Installed;
    std::string Scope;
};
constexpr auto JsonFields(const McpImportResponse&) {
    return json::Fields{
        json::Field("installed", &McpImportResponse::Installed),
        json::Field("scope", &McpImportResponse::Scope),
    };
}

// Names one server by folder and name, without regard to case unless two names differ in nothing
// else. /status also takes an empty name.
struct McpServerRequest {
    std::string Workspace;
    std::string Name;
};
constexpr auto JsonFields(const McpServerRequest&) {
    return json::Fields{
        json::Field("workspace", &McpServerRequest::Workspace, json::WhenSet),
        json::Field("name", &McpServerRequest::Name, json::WhenSet),
    };
}

// Disabled is no optional, so a request without it turns the server on. Sampling and Advertise can
// tell "not sent" from false.
struct McpToggleRequest {
    McpServerRequest Server;
    bool Disabled = false;
    std::optional<bool> Sampling, Advertise;  // none: as it is
};
// Embed puts the workspace and name on the same level as "disabled", not in an object of their
// own.
constexpr auto JsonFields(const McpToggleRequest&) {
    return json::Fields{
        json::Embed(&McpToggleRequest::Server),
        json::Field("disabled", &McpToggleRequest::Disabled),
        json::Field("sampling", &McpToggleRequest::Sampling, json::WhenSet),
        json::Field("advertise", &McpToggleRequest::Advertise, json::WhenSet),
    };
}

// Repeats the name as asked: "every" for a server saved as "Every".
struct McpToggleResponse {
    std::string Name;
    bool Disabled = false;
};
constexpr auto JsonFields(const McpToggleResponse&) {
    return json::Fields{
        json::Field("name", &McpToggleResponse::Name),
        json::Field("disabled", &McpToggleResponse::Disabled),
    };
}

// Also the name as asked, so removing "EVERY" answers "EVERY".
struct McpRemoveResponse {
    std::string Removed;
};
constexpr auto JsonFields(const McpRemoveResponse&) {
    return json::Fields{json::Field("removed", &McpRemoveResponse::Removed)};
}

// Unlike the toggle and the removal, gives the name the server has: asking for "Docs" answers
// "docs".
struct McpApproveResponse {
    std::string Approved;
};
constexpr auto JsonFields(const McpApproveResponse&) {
    return json::Fields{json::Field("approved", &McpApproveResponse::Approved)};
}

// Sent once the sign-in and the connection check after it have both succeeded. Tools is the number
// that the check found.
struct McpAuthorizeResponse {
    std::string Authorized;
    std::size_t Tools = 0;
};
constexpr auto JsonFields(const McpAuthorizeResponse&) {
    return json::Fields{
        json::Field("authorized", &McpAuthorizeResponse::Authorized),
        json::Field("tools", &McpAuthorizeResponse::Tools),
    };
}

struct McpServerStatus {
    std::string Name;
    std::string Status;  // "off", "connected", "needs-approval", "unauthorized", "error"
    std::size_t Tools = 0;
    std::vector<std::string> ToolNames;
    std::string Error;
};
// A server that is off comes out as just {"name":"Every","status":"off"}. A count of zero is left
// out as well, so a missing "tools" means none.
constexpr auto JsonFields(const McpServerStatus&) {
    return json::Fields{
        json::Field("name", &McpServerStatus::Name),
        json::Field("status", &McpServerStatus::Status),
        json::Field("tools", &McpServerStatus::Tools, json::WhenSet),
        json::Field("toolNames", &McpServerStatus::ToolNames, json::WhenSet),
        json::Field("error", &McpServerStatus::Error, json::WhenSet),
    };
}

// With no servers the reply is still {"servers":[]}.
struct McpStatusResponse {
    std::vector<McpServerStatus> Servers;
};
constexpr auto JsonFields(const McpStatusResponse&) {
    return json::Fields{json::Field("servers", &McpStatusResponse::Servers)};
}

// Goes with status 200. The page can tell it from McpTestFailed by "ok", which the defaults of the
// two types set.
struct McpTestPassed {
    bool Ok = true;
    std::vector<std::string> Tools;
};
constexpr auto JsonFields(const McpTestPassed&) {
    return json::Fields{
        json::Field("ok", &McpTestPassed::Ok),
        json::Field("tools", &McpTestPassed::Tools),
    };
}

// Goes with status 502. A server that is turned off gets it with an empty Error.
struct McpTestFailed {
    bool Ok = false;
    std::string Error;  // "needs-approval" for a server that was not tried
    // True when the server answered 401, where signing in may help. It stays false for a server
    // that awaits approval.
    bool Unauthorized = false;
};
// All three are written even when empty or false, so the shape of a failure does not vary.
constexpr auto JsonFields(const McpTestFailed&) {
    return json::Fields{
        json::Field("ok", &McpTestFailed::Ok),
        json::Field("error", &McpTestFailed::Error),
        json::Field("unauthorized", &McpTestFailed::Unauthorized),
    };
}

}  // namespace ui
