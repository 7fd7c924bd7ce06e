// IP addresses, and hosts with ports.
#include <arpa/inet.h>

#include "net/url.h"

namespace net {
namespace {

// What stands before an IPv4 address written as IPv6, as in ::ffff:10.0.0.1. The length is given
// because the text would otherwise end at its first zero byte.
constexpr std::string_view mappedPrefix("\0\0\0\0\0\0\0\0\0\0\xff\xff", 12);

// The four bytes of an IPv4 address in either form; empty for others.
std::string_view ipv4(std::string_view bytes) {
    if (bytes.size() == 4) return bytes;
    if (bytes.starts_with(mappedPrefix)) return bytes.substr(12);
    return {};
}

// A plain char may be signed: 0xfe would then come out as -2 and match none of the ranges below.
int byteAt(std::string_view bytes, std::size_t at) { return static_cast<unsigned char>(bytes[at]); }

}  // namespace

std::optional<IpAddress> IpAddress::Parse(std::string_view text) {
    if (text.find('\0') != text.npos) return std::nullopt;
    const bool six = text.find(':') != text.npos;
    std::string bytes(six ? 16 : 4, '\0');
    if (inet_pton(six ? AF_INET6 : AF_INET, std::string(text).c_str(), bytes.data()) != 1) return std::nullopt;
    return IpAddress{bytes};
}

std::string IpAddress::Text() const {
    char text[INET6_ADDRSTRLEN];
    // Whatever is not 4 bytes long is read as IPv6, so Bytes must then hold 16.
    auto* written = inet_ntop(Bytes.size() == 4 ? AF_INET : AF_INET6, Bytes.data(), text, sizeof text);
    return written ? written : "";
}

bool IpAddress::IsIPv4() const { return !ipv4(Bytes).empty(); }

bool IpAddress::IsLoopback() const {
    if (auto four = ipv4(Bytes); !four.empty()) return byteAt(four, 0) == 127;
    return Bytes == std::string(15, '\0') + '\1';
}

bool IpAddress::IsUnspecified() const {
    auto four = ipv4(Bytes);
    return (four.empty() ? std::string_view(Bytes) : four).find_first_not_of('\0') == std::string_view::npos;
}

bool IpAddress::IsPrivate() const {
    if (auto four = ipv4(Bytes); !four.empty()) {
        const int first = byteAt(four, 0), second = byteAt(four, 1);
        // The mask keeps the upper four bits, so 172.16 to 172.31 match: 31 & 0xf0 is 16, while 32
        // & 0xf0 is 32.
        return first == 10 || (first == 172 && (second & 0xf0) == 16) || (first == 192 && second == 168);
    }
    // The lowest bit is ignored, so first bytes 0xfc and 0xfd both match: fc00::/7.
    return (byteAt(Bytes, 0) & 0xfe) == 0xfc;
}

bool IpAddress::IsLinkLocal() const {
    if (auto four = ipv4(Bytes); !four.empty()) return byteAt(four, 0) == 169 && byteAt(four, 1) == 254;
    // Compares the first ten bits, fe80::/10, which reaches from fe80 to febf.
    return byteAt(Bytes, 0) == 0xfe && (byteAt(Bytes, 1) & 0xc0) == 0x80;
}

base::Result<HostPort> SplitHostPort(std::string_view text) {
    auto invalid = [&](std::string_view why) {
        return base::Error("address " + std::string(text) + ": " + std::string(why));
    };
    // The last colon parts host and port. In "[::1]" it lies inside the brackets, which the check
    // for a closing bracket at the very end catches.
    const auto colon = text.rfind(':');
    if (colon == text.npos) return invalid("missing port in address");
    auto host = text.substr(0, colon);
    const auto port = text.substr(colon + 1);
    if (host.starts_with('[')) {
        if (text.back() == ']') return invalid("missing port in address");
        // The first closing bracket must end the host: "[::1]x:80" fails here.
        if (host.find(']') != host.size() - 1) return invalid("missing ']' in address");
        host = host.substr(1, host.size() - 2);
    } else if (host.find(':') != host.npos) {
        return invalid("too many colons in address");
    }
    if (host.find_first_of("[]") != host.npos || port.find_first_of("[]") != port.npos)
        return invalid("unexpected bracket in address");
    // The port is not checked: "host:" gives an empty one, and a name such as "http" passes.
    return HostPort{std::string(host), std::string(port)};
}

std::string JoinHostPort(std::string_view host, std::string_view port) {
    std::string text;
    // A colon in the host would be taken for the one before the port. The host must come without
    // brackets, or it gets a second pair.
    const bool brackets = host.find(':') != host.npos;
    text.reserve(host.size() + port.size() + 3);
    if (brackets) text += '[';
    text += host;
    if (brackets) text += ']';
    text += ':';
    return text += port;
}

}  // namespace net
