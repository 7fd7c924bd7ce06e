#include "config/variables.h"

#include <algorithm>

#include "base/log.h"
#include "base/text.h"
#include "config/environment.h"

namespace config {
namespace {

// "http://user:secret@proxy:3128" without the secret. Read as text, not as an address: what is no proper
// address may hold a password all the same.
std::string withoutPassword(std::string_view proxy) {
    auto scheme = proxy.find("://");
    auto start = scheme == proxy.npos ? 0 : scheme + 3;
    auto end = proxy.rfind('@');
    auto colon = proxy.find(':', start);
    if (end == proxy.npos || colon >= end) return std::string(proxy);
    return std::string(proxy.substr(0, colon + 1)) + "*****" + std::string(proxy.substr(end));
}

struct textOf {
    std::string operator()(bool value) const { return value ? "true" : "false"; }
    std::string operator()(int level) const { return base::log::LevelText(level); }
    std::string operator()(const net::Url& address) const { return address.Text(); }
    std::string operator()(const std::string& value) const { return value; }
};

}  // namespace

int LogLevel() {
    auto value = Var("KOVOWENLO_DEBUG");
    if (text::ParseBool(value) == true) return base::log::LevelDebug;
    // Bounded, so that the product is one too.
    auto steps = std::clamp<std::int64_t>(text::Parse<std::int64_t>(value).value_or(0), -1000, 1000);
    return static_cast<int>(-4 * steps);
}

std::map<std::string, EnvVar> AsMap() {
    const EnvVar variables[] = {
        {"KOVOWENLO_DEBUG", LogLevel(), "Show additional debug information (e.g. KOVOWENLO_DEBUG=1)"},
        {"KOVOWENLO_DEBUG_LOG_REQUESTS", DebugLogRequests(),
         "Log inference request bodies and replay curl commands to a temp directory"},
        {"KOVOWENLO_HOST", Host(), "IP Address for the kovowenlo server (default 127.0.0.1:11434)"},
        {"KOVOWENLO_NO_CLOUD", NoCloud(),
         "Disable Orvanta (every model and web search run there, so nothing can run)"},
        {"KOVOWENLO_TELEMETRY", Telemetry(true),
         "Send aggregated usage counters to Orvanta (on by default; set 0 to refuse; never prompts or "
         "completions)"},
        {"KOVOWENLO_DISABLE_TELEMETRY", DisableTelemetry(),
         "Never send usage counters, overriding the default (DO_NOT_TRACK is honoured the same way)"},
        {"KOVOWENLO_NOHISTORY", NoHistory(), "Do not preserve readline history"},
        {"KOVOWENLO_EDITOR", Editor(), "Path to editor for interactive prompt editing (Ctrl+G)"},
        {"HTTP_PROXY", Var("HTTP_PROXY"), "HTTP proxy"},
        {"HTTPS_PROXY", Var("HTTPS_PROXY"), "HTTPS proxy"},
        {"NO_PROXY", Var("NO_PROXY"), "No proxy"},
        {"http_proxy", Var("http_proxy"), "HTTP proxy"},
        {"https_proxy", Var("https_proxy"), "HTTPS proxy"},
        {"no_proxy", Var("no_proxy"), "No proxy"},
    };
    std::map<std::string, EnvVar> byName;
    for (const auto& variable : variables) byName.emplace(variable.Name, variable);
    return byName;
}

std::map<std::string, std::string> Values() {
    std::map<std::string, std::string> values;
    for (const auto& [name, variable] : AsMap()) {
        auto value = std::visit(textOf{}, variable.Value);
        bool proxy = text::Lower(name).ends_with("_proxy");
        values.emplace(name, proxy ? withoutPassword(value) : value);
    }
    return values;
}

}  // namespace config
