#include "config/services.h"

#include "base/text.h"
#include "config/environment.h"
#include "config/prompt_manifest.h"

namespace config {
namespace {

std::string host(const char* variable, std::string_view otherwise) {
    auto value = Var(variable);
    if (value.empty()) return std::string(otherwise);
    if (value.ends_with('/')) value.pop_back();
    return value;
}

std::string document(const char* variable, std::string_view otherwise) {
    const auto address = QuotedVar(variable);
    return address.empty() ? std::string(otherwise) : address;
}

}  // namespace

std::string AccountHost() { return host("KOVOWENLO_ACCOUNT_HOST", "https://account.orvanta.example"); }
std::string ConsoleHost() { return host("KOVOWENLO_CONSOLE_HOST", "https://console.orvanta.example"); }

std::string ReleaseFeed() {
    return document("KOVOWENLO_UPDATE_URL", "https://orvanta.example/releases/kovo-wenlo/latest.json");
}
std::string RemoteConfig() {
    return document("KOVOWENLO_CONFIG_URL", "https://api.orvanta.example/api/kovo-wenlo/config");
}
std::string ServerManifest() {
    return document("KOVOWENLO_MCP_MANIFEST_URL", NoAccount() ? "" : AccountHost() + "/api/wenlo/mcp-manifest");
}

std::string PromptManifest() {
    const auto own = NoAccount() ? "" : AccountHost() + "/api/wenlo/prompt-manifest";
    return document("KOVOWENLO_PROMPT_MANIFEST_URL", own);
}

bool IsMakersHost(std::string_view host) {
    if (host.ends_with('.')) host.remove_suffix(1);
    const auto name = text::Lower(host);
    return name == ServiceDomain || name.ends_with("." + std::string(ServiceDomain));
}

}  // namespace config
