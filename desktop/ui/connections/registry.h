// Searches the public list of tool servers, and makes each entry ready to install.
#pragma once
#include "desktop/ui/http/call.h"

namespace mcp {
class ManifestSource;
}

namespace ui {

struct RegistryEnvVar {
    std::string Name;
    std::string Description;
    bool Required = false;
    bool Secret = false;
};
constexpr auto JsonFields(const RegistryEnvVar&) {
    return json::Fields{
        json::Field("name", &RegistryEnvVar::Name),
        json::Field("description", &RegistryEnvVar::Description, json::WhenSet),
        json::Field("required", &RegistryEnvVar::Required),
        json::Field("secret", &RegistryEnvVar::Secret),
    };
}

struct RegistryServerView {
    std::string Name;  // to configure it under
    std::string FullName;
    std::string Description;
    std::string Version;
    std::string Transport;  // empty when it is not installable
    std::string URL;
    std::string Command;
    std::vector<std::string> Args;
    std::vector<RegistryEnvVar> EnvVars;
    std::string Website;
    bool Installable = false;
};
constexpr auto JsonFields(const RegistryServerView&) {
    return json::Fields{
        json::Field("name", &RegistryServerView::Name),
        json::Field("fullName", &RegistryServerView::FullName),
        json::Field("description", &RegistryServerView::Description),
        json::Field("version", &RegistryServerView::Version, json::WhenSet),
        json::Field("transport", &RegistryServerView::Transport),
        json::Field("url", &RegistryServerView::URL, json::WhenSet),
        json::Field("command", &RegistryServerView::Command, json::WhenSet),
        json::Field("args", &RegistryServerView::Args, json::WhenSet),
        json::Field("envVars", &RegistryServerView::EnvVars, json::WhenSet),
        json::Field("website", &RegistryServerView::Website, json::WhenSet),
        json::Field("installable", &RegistryServerView::Installable),
    };
}

struct McpRegistryResponse {
    std::vector<RegistryServerView> Servers;
    std::string NextCursor;
};
constexpr auto JsonFields(const McpRegistryResponse&) {
    return json::Fields{
        json::Field("servers", &McpRegistryResponse::Servers),
        json::Field("nextCursor", &McpRegistryResponse::NextCursor),
    };
}

struct ServerRegistry {
    mcp::ManifestSource& Manifest;  // may name another registry

    base::Result<> McpRegistryRoute(Call& call) const;
};

}  // namespace ui
