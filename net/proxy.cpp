/*
 * Chooses the proxy for an address from the environment. ProxyFor first lets local hosts pass,
 * then reads the variable for the scheme, then asks isExempt about each entry of no_proxy. An
 * empty optional from any of these steps means a direct connection; what remains is parsed and
 * given a port.
 */
#include "net/proxy.h"

#include <cstdlib>

#include "base/text.h"

namespace net {
namespace {

std::string variable(const std::string& name) {
    // An empty value counts as unset, so the spelling in capitals still gets its turn.
    for (const auto& spelling : {name, text::Upper(name)})
        if (const char* value = std::getenv(spelling.c_str()); value && *value)
            return std::string(text::Trim(value));
    return {};
}

bool isLocal(std::string_view host) {
    // A dot at the end only marks a full name: "localhost." is the same host.
    if (host.ends_with('.')) host.remove_suffix(1);
    if (auto address = IpAddress::Parse(host)) return address->IsLoopback() || address->IsUnspecified();
    return text::EqualFold(host, "localhost") || text::Lower(host).ends_with(".localhost");
}

// Whether the first `bits` of both are the same.
bool samePrefix(std::string_view a, std::string_view b, unsigned bits) {
    // IPv4 and IPv6 differ in length and never match. The limit on `bits` keeps the index below in
    // range.
    if (a.size() != b.size() || bits > a.size() * 8) return false;
    const auto whole = bits / 8;
    if (a.substr(0, whole) != b.substr(0, whole)) return false;
    const auto rest = bits % 8;
    return rest == 0 || ((a[whole] ^ b[whole]) & (0xff00 >> rest) & 0xff) == 0;
}

// `rule` is one entry of no_proxy: "*", "name" and ".name" (with all names below), "10.0.0.0/8", each
// perhaps with ":port".
bool isExempt(const std::string& host, const std::string& port, std::string_view rule) {
    if (rule == "*") return true;
    const auto address = IpAddress::Parse(host);
    if (auto range = text::Cut(rule, "/")) {
        const auto net = IpAddress::Parse(range->first);
        const auto bits = text::Parse<unsigned>(range->second);
        // A host given by name matches no range, as it is not looked up here.
        return address && net && bits && samePrefix(address->Bytes, net->Bytes, *bits);
    }
    // An address such as "::1" has colons of its own, which must not be taken for the one before a
    // port.
    if (!IpAddress::Parse(rule)) {
        if (auto parts = SplitHostPort(rule)) {
            if (parts->Port != port) return false;
            return isExempt(host, port, parts->Host);
        }
    }
    if (address) {
        const auto same = IpAddress::Parse(text::TrimAny(rule, "[]"));
        return same && same->Bytes == address->Bytes;
    }
    // Takes only the star, so that "*.example.com" and ".example.com" both end up as
    // "example.com".
    if (rule.starts_with("*.")) rule.remove_prefix(1);
    if (rule.starts_with('.')) rule.remove_prefix(1);
    const auto name = text::Lower(host), suffix = text::Lower(rule);
    // The added dot keeps "notexample.com" from matching "example.com".
    return !suffix.empty() && (name == suffix || name.ends_with("." + suffix));
}

}  // namespace

base::Result<std::optional<Url>> ProxyFor(const Url& url) {
    const auto host = url.HostName();
    if (isLocal(host)) return std::optional<Url>();
    auto address = variable(url.Scheme + "_proxy");
    if (address.empty()) return std::optional<Url>();

    const auto port = url.Port().empty() ? (url.Scheme == "https" ? "443" : "80") : url.Port();
    const auto exempt = variable("no_proxy");
    for (auto entry : text::Split(exempt, ","))
        for (auto rule : text::Words(entry))
            if (isExempt(host, port, rule)) return std::optional<Url>();

    if (address.find("://") == address.npos) address = "http://" + address;
    auto proxy = Url::Parse(address);
    if (!proxy || proxy->HostName().empty())
        return base::Error("the address in " + url.Scheme + "_proxy is not valid");
    if (proxy->Port().empty()) {
        const auto usual = proxy->Scheme == "https" ? "443" : proxy->Scheme == "http" ? "80" : "1080";
        proxy->Host = JoinHostPort(proxy->HostName(), usual);
    }
    return std::optional(*std::move(proxy));
}

}  // namespace net
