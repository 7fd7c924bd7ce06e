#include "net/target.h"

#include <fmt/format.h>
#include <netdb.h>
#include <netinet/in.h>

#include <algorithm>
#include <memory>
#include <system_error>
#include <thread>

#include "base/queue.h"
#include "base/text.h"

namespace net {
namespace {

using addressList = std::vector<IpAddress>;

addressList askSystem(const std::string& host) {
    const addrinfo hints{.ai_socktype = SOCK_STREAM};
    addrinfo* answer = nullptr;
    if (::getaddrinfo(host.c_str(), nullptr, &hints, &answer) != 0) return {};
    addressList found;
    auto add = [&](const auto& bytes) {
        found.push_back({std::string(reinterpret_cast<const char*>(&bytes), sizeof bytes)});
    };
    for (const auto* node = answer; node; node = node->ai_next) {
        if (node->ai_family == AF_INET) add(reinterpret_cast<const sockaddr_in*>(node->ai_addr)->sin_addr);
        if (node->ai_family == AF_INET6) add(reinterpret_cast<const sockaddr_in6*>(node->ai_addr)->sin6_addr);
    }
    ::freeaddrinfo(answer);
    return found;
}

// None when the system knows none. Not LookupAt, though that can be interrupted: a VPN's names and ".local"
// ones may lead elsewhere for the system than at the name servers, and a browser goes where the system says.
base::Result<addressList> resolve(base::Context& ctx, const std::string& host) {
    if (auto literal = IpAddress::Parse(host)) return addressList{*literal};
    const auto answer = std::make_shared<base::Queue<addressList>>(1);
    try {
        // Nothing can interrupt the system's lookup, and whoever joined this thread would hang with it. So it
        // is let go, as libcurl lets its own go (connection_pool.cpp); it owns all it touches.
        std::thread([answer, host] { answer->TryPush(askSystem(host)); }).detach();
    } catch (const std::system_error& refused) {
        return base::Error("look up " + host + ": " + refused.what());
    }
    return answer->Pop(ctx);
}

// To libcurl and to browsers "2130706433", "0x7f.1" and "127.1" are all 127.0.0.1, whatever a resolver says.
bool endsInNumber(std::string_view host) {
    if (host.ends_with('.')) host.remove_suffix(1);
    const auto label = host.substr(host.rfind('.') + 1);
    if (!label.starts_with("0x") && !label.starts_with("0X")) return text::IsDigits(label);
    return std::ranges::all_of(label.substr(2), [](char c) { return text::HexDigit(c) >= 0; });
}

base::Result<> checkSpelling(const std::string& host) {
    if (host.empty()) return base::Error("the URL has no host");
    // Browsers map other letters, full-width digits and dots to a name that we did not look up.
    if (std::ranges::any_of(host, [](unsigned char c) { return c >= 0x80; }))
        return base::Error(
            fmt::format("the host {} is not ASCII; write it in its xn-- form", text::Quote(host)));
    if (!IpAddress::Parse(host) && endsInNumber(host))
        return base::Error(
            fmt::format("the host {} ends in a number but is no plain IP address", text::Quote(host)));
    return {};
}

enum class multicast { No, LinkLocal, Wider };

multicast multicastOf(const IpAddress& address) {
    const auto* bytes = reinterpret_cast<const unsigned char*>(address.Bytes.data());
    if (!address.IsIPv4()) {
        if (bytes[0] != 0xff) return multicast::No;
        return (bytes[1] & 0x0f) == 2 ? multicast::LinkLocal : multicast::Wider;
    }
    bytes += address.Bytes.size() - 4;
    if ((bytes[0] & 0xf0) != 224) return multicast::No;
    return bytes[0] == 224 && bytes[1] == 0 && bytes[2] == 0 ? multicast::LinkLocal : multicast::Wider;
}

base::Result<> checkAddress(const IpAddress& address, const std::string& host, const TargetRule& rule) {
    auto refused = [&](std::string_view what) {
        return base::Error(fmt::format("{} resolves to {}", host, what));
    };
    if (address.IsLoopback()) {
        if (rule.AllowLoopback) return {};
        return refused(
            fmt::format("this machine; {}{}{}", rule.Reason, rule.Hint.empty() ? "" : ". ", rule.Hint));
    }
    if (address.IsLinkLocal() || multicastOf(address) == multicast::LinkLocal)
        return refused("a link-local address, which is where cloud instance metadata lives; refusing");
    if (address.IsPrivate()) return refused(fmt::format("a private network address; {}", rule.Reason));
    if (address.IsUnspecified() || multicastOf(address) != multicast::No)
        return refused("a non-routable address");
    return {};
}

}  // namespace

base::Result<std::vector<IpAddress>> CheckTarget(base::Context& ctx, const Url& url, const TargetRule& rule) {
    if (url.Scheme != "http" && url.Scheme != "https")
        return base::Error("only http and https can be fetched, not " + text::Quote(url.Scheme));
    const auto host = url.HostName();
    TRY(checkSpelling(host));
    auto addresses = TRY(resolve(ctx, host));
    if (addresses.empty()) return base::Error("could not resolve " + host);
    for (const auto& address : addresses) TRY(checkAddress(address, host, rule));
    return addresses;
}

}  // namespace net
