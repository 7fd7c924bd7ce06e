/*
 * Splits addresses into parts, puts them together again, and encodes and decodes the text in them.
 * Url::Parse cuts off the fragment, scheme, query and authority in that order, since a later cut
 * relies on marks that an earlier one has removed; what is left is the path. Path and query pass
 * through tidy, so Text can write them out unchanged, and checkHost vets the host that HostName
 * and Port later take apart. Join and Resolve merge two paths and leave the dot segments to
 * withoutDots.
 */
#include "net/url.h"

#include <algorithm>

#include "base/text.h"

namespace net {
namespace {

constexpr std::string_view unreserved = "-._~";
constexpr std::string_view hexDigits = "0123456789ABCDEF";

bool isDigit(char c) { return c >= '0' && c <= '9'; }
bool isLetter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }

bool escapeAt(std::string_view text, std::size_t at) {
    return at + 2 < text.size() && text::HexDigit(text[at + 1]) >= 0 && text::HexDigit(text[at + 2]) >= 0;
}

std::string escape(std::string_view text, std::string_view plain) {
    std::string to;
    to.reserve(text.size());
    for (char c : text) {
        if (isDigit(c) || isLetter(c) || plain.find(c) != plain.npos) {
            to += c;
        } else {
            to += '%';
            // Without the cast a byte above 127 could be negative and give a wrong index; 0xC3
            // gives 12 and 3, so "%C3".
            to += hexDigits[static_cast<unsigned char>(c) >> 4];
            to += hexDigits[static_cast<unsigned char>(c) & 15];
        }
    }
    return to;
}

// What may stand in an encoded path or query stays, escapes included; the rest is escaped.
std::string tidy(std::string_view text, std::string_view more) {
    const std::string plain = std::string("-._~!$&'()*+,;=:@/%[]|") + std::string(more);
    return escape(text, plain);
}

base::Error invalid(std::string_view why) {
    // The address itself is left out: it may hold a password.
    return base::Error("not a valid address: " + std::string(why));
}

base::Result<> checkHost(std::string_view host) {
    std::string_view port;
    if (host.starts_with('[')) {
        const auto end = host.find(']');
        if (end == host.npos) return invalid("missing ']' in the host");
        const auto address = host.substr(1, end - 1);
        const auto zone = std::min(address.find("%25"), address.size());
        // IpAddress::Parse takes no zone, so "fe80::1%25eth0" is tested as "fe80::1"; it does take
        // IPv4, so a colon is required as well.
        if (address.find(':') == address.npos || !IpAddress::Parse(address.substr(0, zone)))
            return invalid("the host in brackets is no IPv6 address");
        port = host.substr(end + 1);
        if (!port.empty() && port[0] != ':') return invalid("something follows the host");
    } else {
        // Without a colon this is the full length, which makes the port empty; substr would throw
        // on npos.
        const auto colon = std::min(host.find(':'), host.size());
        port = host.substr(colon);
        const auto name = host.substr(0, colon);
        if (name.empty() && !port.empty()) return invalid("no host before the port");
        if (name.find_first_of("\"<>\\^`{|}[]%") != name.npos)
            return invalid("the host has a character that no host has");
    }
    // The port still has its colon, so a lone ":" passes as an empty port.
    if (port.size() > 1) {
        auto number = text::Parse<unsigned>(port.substr(1));
        // The first character must be a digit, which keeps out a sign as in ":+80".
        if (!isDigit(port[1]) || !number || *number > 65535) return invalid("the port is no port number");
    }
    return {};
}

// Resolves "." and ".."; `path` begins with "/".
std::string withoutDots(std::string_view path) {
    std::vector<std::string_view> kept;
    bool folder = false;  // ends with "/"
    for (auto segment : text::Split(path.substr(1), "/")) {
        folder = segment == "." || segment == "..";
        if (segment == "..") {
            if (!kept.empty()) kept.pop_back();
        } else if (segment != ".") {
            kept.push_back(segment);
        }
    }
    std::string result;
    for (auto segment : kept) (result += '/') += segment;
    // A last dot segment names a folder: "/a/b/.." keeps "a" and gives "/a/".
    if (folder || result.empty()) result += '/';
    return result;
}

}  // namespace

Query Query::Parse(std::string_view text) {
    Query query;
    for (auto part : text::Split(text, "&")) {
        if (part.empty()) continue;
        const auto equals = std::min(part.find('='), part.size());
        // The plus signs go first, so that one written as "%2B" survives as a plus.
        auto decode = [](std::string_view text) { return Unescape(text::ReplaceAll(text, "+", " ")); };
        auto key = decode(part.substr(0, equals));
        // For "flag", equals is 4, the size; without the min, substr(5) would throw.
        auto value = decode(part.substr(std::min(equals + 1, part.size())));
        if (key && value) query.values.emplace_back(*std::move(key), *std::move(value));
    }
    return query;
}

// The view points into this query and may dangle after Set or Add; an empty value looks like a
// missing key.
std::string_view Query::Get(std::string_view key) const {
    for (const auto& [name, value] : values)
        if (name == key) return value;
    return {};
}

void Query::Set(std::string_view key, std::string_view value) {
    std::pair<std::string, std::string> entry(key, value);  // they may be views of what is removed
    std::erase_if(values, [&](const auto& old) { return old.first == entry.first; });
    values.push_back(std::move(entry));
}

void Query::Add(std::string_view key, std::string_view value) { values.emplace_back(key, value); }

std::string Query::Text() const {
    // A copy, so the query keeps its own order; the sort is stable, so entries with the same key
    // stay in theirs.
    auto sorted = values;
    std::ranges::stable_sort(sorted, {}, &std::pair<std::string, std::string>::first);
    std::string text;
    for (const auto& [key, value] : sorted) {
        if (!text.empty()) text += '&';
        text += EscapeQuery(key) + '=' + EscapeQuery(value);
    }
    return text;
}

base::Result<Url> Url::Parse(std::string_view text) {
    for (char c : text)
        if (static_cast<unsigned char>(c) <= ' ' || c == 0x7f)
            return invalid("white space or a control character");

    Url url;
    if (auto hash = text.find('#'); hash != text.npos) {
        url.Fragment = text.substr(hash + 1);
        text = text.substr(0, hash);
    }
    // A colon after "/" or "?" starts no scheme: "/a:b" is a path, while "localhost:8080" has the
    // scheme "localhost".
    const auto schemeEnd = text.find_first_of(":/?");
    if (schemeEnd != text.npos && text[schemeEnd] == ':') {
        const auto scheme = text.substr(0, schemeEnd);
        if (scheme.empty() || !isLetter(scheme[0]) || !std::ranges::all_of(scheme, [](char c) {
                return isLetter(c) || isDigit(c) || c == '+' || c == '-' || c == '.';
            }))
            return invalid("a scheme like https:// is missing");
        url.Scheme = text::Lower(scheme);
        text.remove_prefix(schemeEnd + 1);
    }
    if (auto mark = text.find('?'); mark != text.npos) {
        url.Query = tidy(text.substr(mark + 1), "?");
        text = text.substr(0, mark);
    }
    if (text.starts_with("//")) {
        text.remove_prefix(2);
        const auto end = std::min(text.find('/'), text.size());
        auto authority = text.substr(0, end);
        // A browser reads it as "/", and would go to the host that we take for a user's name.
        if (authority.find('\\') != authority.npos) return invalid("a backslash before the path");
        if (auto at = authority.rfind('@'); at != authority.npos) {
            url.User = authority.substr(0, at);
            authority.remove_prefix(at + 1);
        }
        TRY(checkHost(authority));
        url.Host = authority;
        text.remove_prefix(end);
    }
    // tidy passes "%" through, so a broken escape in the path has to be caught here.
    for (std::size_t at = text.find('%'); at != text.npos; at = text.find('%', at + 1))
        if (!escapeAt(text, at)) return invalid("a % without its two digits");
    url.Path = tidy(text, "");
    return url;
}

std::string Url::Text() const {
    std::string text;
    if (!Scheme.empty()) text += Scheme + ':';
    // A path like "//x" needs an empty host before it, or Parse would take "x" for the host.
    if (!Host.empty() || !User.empty() || Scheme == "file" || Path.starts_with("//")) {
        text += "//";
        if (!User.empty()) text += User + '@';
        text += Host;
        if (!Path.empty() && Path[0] != '/') text += '/';
    }
    text += Path;
    if (!Query.empty()) text += '?' + Query;
    if (!Fragment.empty()) text += '#' + Fragment;
    return text;
}

std::string Url::HostName() const {
    if (Host.starts_with('[')) return text::ReplaceAll(Host.substr(1, Host.find(']') - 1), "%25", "%");
    return Host.substr(0, Host.find(':'));
}

std::string Url::Port() const {
    const auto bracket = Host.rfind(']');
    // The search starts at the bracket, past the colons inside "[::1]".
    const auto colon = Host.find(':', bracket == Host.npos ? 0 : bracket);
    return colon == Host.npos ? "" : Host.substr(colon + 1);
}

Url Url::Join(std::string_view path) const {
    std::string joined = "/";
    // `joined` starts with "/", so back() has a character to read and withoutDots gets the slash
    // it needs. tidy escapes "?" and "#", so `path` cannot add a query.
    for (char c : Path + (path.empty() ? "" : "/") + tidy(path, ""))
        if (c != '/' || joined.back() != '/') joined += c;
    Url url = *this;
    url.Path = withoutDots(joined);
    return url;
}

base::Result<Url> Url::Resolve(std::string_view reference) const {
    Url to = TRY(Parse(reference));
    if (!to.Scheme.empty()) return to;
    to.Scheme = Scheme;
    if (reference.starts_with("//")) return to;
    to.User = User;
    to.Host = Host;
    // At most a query or fragment was given: "#g" keeps path and query, "?z" keeps the path alone.
    if (to.Path.empty()) {
        to.Path = Path;
        if (reference.find('?') == reference.npos) to.Query = Query;
        return to;
    }
    // For "../x" found at "/a/b/c" this gives "//a/b/../x"; the next line drops one slash, and
    // withoutDots makes it "/a/x". With no slash in Path, npos + 1 wraps to 0 and nothing of it is
    // taken.
    if (to.Path[0] != '/') to.Path = '/' + Path.substr(0, Path.rfind('/') + 1) + to.Path;
    if (to.Path.starts_with("//")) to.Path.erase(0, 1);
    to.Path = withoutDots(to.Path);
    return to;
}

// "%" is escaped as well, so the segment must not be encoded yet.
std::string EscapePath(std::string_view segment) { return escape(segment, std::string(unreserved) + "$&+=:@"); }

std::string EscapeQuery(std::string_view text) {
    // Blanks pass through escape and become "+" afterwards; a real plus is "%2B" by then and is
    // not mixed up with them.
    return text::ReplaceAll(escape(text, std::string(unreserved) + " "), " ", "+");
}

base::Result<std::string> Unescape(std::string_view text) {
    std::string to;
    to.reserve(text.size());
    for (std::size_t at = 0; at < text.size(); ++at) {
        if (text[at] != '%') {
            to += text[at];
            continue;
        }
        if (!escapeAt(text, at)) return invalid("a % without its two digits");
        to += static_cast<char>(text::HexDigit(text[at + 1]) * 16 + text::HexDigit(text[at + 2]));
        at += 2;
    }
    return to;
}

}  // namespace net
