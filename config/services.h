// Every address of the maker's services. A name that ends in .example can never belong to anyone: who runs
// these services sets their own here.
#pragma once
#include <string>
#include <string_view>

namespace config {

// The bare service domain. Requests to it and to its subdomains are signed with the device's key.
inline constexpr std::string_view ServiceDomain = "orvanta.example";
bool IsMakersHost(std::string_view host);  // that domain or one of its subdomains

// The cloud's inference interface, reached at https and port 443. The engine puts KOVOWENLO_CLOUD_BASE_URL
// in its place.
inline constexpr std::string_view CloudHost = "api.orvanta.example";
inline constexpr std::string_view ModelRegistryHost = "registry.orvanta.example";  // of a name without a host

// For people: named in texts, opened in the browser.
inline constexpr std::string_view PublicApiUrl = "https://api.orvanta.example/v1";
inline constexpr std::string_view ApiKeysUrl = "https://console.orvanta.example/api-keys";
inline constexpr std::string_view WebsiteUrl = "https://orvanta.example";
inline constexpr std::string_view DownloadUrl = "https://orvanta.example/kovo-wenlo/download";
inline constexpr std::string_view InstallScriptUrl = "https://orvanta.example/kovo-wenlo/install.sh";

// Each with the variable that overrides it. The first two never end in the "/" of the override.
std::string AccountHost();   // KOVOWENLO_ACCOUNT_HOST; the account service: "https://HOST"
std::string ConsoleHost();   // KOVOWENLO_CONSOLE_HOST; the web console, where people sign a device in
std::string ReleaseFeed();   // KOVOWENLO_UPDATE_URL; the stable channel's document
std::string RemoteConfig();  // KOVOWENLO_CONFIG_URL; the document that can require an update
// KOVOWENLO_MCP_MANIFEST_URL; the maker's word on tool servers. Empty where there is no account service to ask.
std::string ServerManifest();

}  // namespace config
