// Web addresses, and the queries in them.
#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/error.h"

namespace net {

// "a=1&b=x%20y", decoded. Keys keep their order until Text sorts them.
class Query {
public:
    Query() = default;
    static Query Parse(std::string_view text);  // what cannot be decoded is left out

    std::string_view Get(std::string_view key) const;        // the first one's value; empty when there is none
    void Set(std::string_view key, std::string_view value);  // replaces
    void Add(std::string_view key, std::string_view value);
    std::string Text() const;  // encoded, sorted by key

    auto begin() const { return values.begin(); }
    auto end() const { return values.end(); }

private:
    std::vector<std::pair<std::string, std::string>> values;
};

// An address in its parts, as they stand in the text. Path and Query stay encoded; what an address cannot
// hold, like "ü", is encoded too.
struct Url {
    static base::Result<Url> Parse(std::string_view text);  // white space at the ends is an error, as inside

    std::string Scheme;  // lower case
    std::string User;    // "name" or "name:password"
    std::string Host;    // "name", "name:port", "[::1]:port"
    std::string Path;
    std::string Query;  // without its "?"
    std::string Fragment;

    std::string Text() const;
    std::string HostName() const;  // without port and brackets
    std::string Port() const;      // as written; empty when there is none
    // With `path` after this address's own: repeated slashes collapse, dot segments are resolved.
    Url Join(std::string_view path) const;
    // Where a reference found at this address leads ("../x", "/x", "?q", "//host/x", a whole address).
    base::Result<Url> Resolve(std::string_view reference) const;
};

std::string EscapePath(std::string_view segment);  // one segment: "/" is escaped too
std::string EscapeQuery(std::string_view text);    // a blank becomes "+"
base::Result<std::string> Unescape(std::string_view text);

// "host:port" in its parts, brackets removed; an error when there is no port or too many colons.
struct HostPort {
    std::string Host, Port;
};
base::Result<HostPort> SplitHostPort(std::string_view text);
std::string JoinHostPort(std::string_view host, std::string_view port);  // brackets for IPv6

// An IP address, or none for anything else (names, ports, zones, blanks).
struct IpAddress {
    static std::optional<IpAddress> Parse(std::string_view text);
    std::string Bytes;         // 4 or 16; IPv4-mapped IPv6 addresses have 16
    std::string Text() const;  // canonical
    bool IsIPv4() const;       // also in its IPv4-mapped form
    bool IsLoopback() const;
    bool IsUnspecified() const;
    bool IsPrivate() const;    // 10/8, 172.16/12, 192.168/16, fc00::/7
    bool IsLinkLocal() const;  // 169.254/16, fe80::/10
};

}  // namespace net
