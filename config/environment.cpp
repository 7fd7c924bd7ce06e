#include "config/environment.h"

#include <cstdlib>
#include <tuple>

#include "base/log.h"
#include "base/text.h"
#include "config/engine_address.h"
#include "config/services.h"
#include "net/file_url.h"

namespace config {
namespace {

std::string_view defaultPort(std::string_view scheme) {
    if (scheme == "http") return "80";
    if (scheme == "https") return "443";
    return "11434";
}

// The host and port that `text` names; the port is `otherwise` when it names none.
net::HostPort splitAddress(std::string_view text, std::string_view otherwise) {
    if (auto split = net::SplitHostPort(text)) return *split;
    if (auto address = net::IpAddress::Parse(text::TrimAny(text, "[]")))
        return {address->Text(), std::string(otherwise)};
    return {text.empty() ? "127.0.0.1" : std::string(text), std::string(otherwise)};
}

std::string checkedPort(const std::string& port, std::string_view otherwise) {
    auto number = text::Parse<int>(port);
    if (number && *number >= 0 && *number <= 65535) return std::to_string(*number);
    base::log::Warn("invalid port, using default", {{"port", port}, {"default", otherwise}});
    return std::string(otherwise);
}

bool optedOut(const char* variable) {
    const auto value = text::Lower(QuotedVar(variable));
    return !value.empty() && value != "0" && value != "false";
}

}  // namespace

std::string QuotedVar(const char* name) {
    const char* value = std::getenv(name);
    return std::string(text::Trim(value ? value : ""));
}

std::string Var(const char* name) { return std::string(text::TrimAny(QuotedVar(name), "\"'")); }

bool BoolWithDefault::operator()(bool whenUnset) const {
    auto value = Var(name);
    if (value.empty()) return whenUnset;
    return text::ParseBool(value).value_or(true);
}

bool DoNotTrack() { return optedOut("DO_NOT_TRACK") || optedOut("KOVOWENLO_DISABLE_TELEMETRY"); }

std::string WorkspaceID() { return QuotedVar("KOVOWENLO_WORKSPACE_ID"); }

bool OwnCloud() {
    const auto address = CloudBaseURL();
    // Without a key, but with an account service beside it, it stands for the maker's.
    if (address.empty() || (APIKey().empty() && !Var("KOVOWENLO_ACCOUNT_HOST").empty())) return false;
    const auto url = net::Url::Parse(address);
    return !url || !text::EqualFold(url->HostName(), CloudHost);
}

bool NoAccount() { return OwnCloud() && Var("KOVOWENLO_ACCOUNT_HOST").empty(); }

net::Url Host() {
    auto value = Var("KOVOWENLO_HOST");
    std::string_view scheme = "http", rest = text::Trim(value), port = "11434";
    if (auto cut = text::Cut(rest, "://")) {
        std::tie(scheme, rest) = *cut;
        port = defaultPort(scheme);
    } else if (rest == ServiceDomain) {
        scheme = "https";
        port = "443";
    }

    std::string_view path;
    if (auto cut = text::Cut(rest, "/")) std::tie(rest, path) = *cut;
    auto address = splitAddress(rest, port);

    net::Url url;
    url.Scheme = scheme;
    url.Host = net::JoinHostPort(address.Host, checkedPort(address.Port, port));
    if (!path.empty()) url.Path = "/" + net::EscapeSegments(path);
    return url;
}

net::Url ConnectableHost() {
    auto url = Host();
    if (Var("KOVOWENLO_HOST").empty())
        if (auto noted = NotedEngine(); !noted.empty()) url.Host = std::move(noted);
    auto split = net::SplitHostPort(url.Host);
    if (!split) return url;
    auto address = net::IpAddress::Parse(split->Host.empty() ? "0.0.0.0" : split->Host);
    if (address && address->IsUnspecified())
        url.Host = net::JoinHostPort(address->IsIPv4() ? "127.0.0.1" : "::1", split->Port);
    return url;
}

}  // namespace config
