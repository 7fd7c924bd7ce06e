/*
 * Small rules of HTTP without any state: which statuses redirect, which hosts are this machine,
 * how a date is written and which headers a proxy must not hand on.
 */
#include "net/conventions.h"

#include <fmt/chrono.h>

#include <algorithm>

#include "base/text.h"
#include "net/url.h"

namespace net {

// 304 and the other 3xx codes do not count.
bool IsRedirect(int status) { return (status >= 301 && status <= 303) || status == 307 || status == 308; }

bool IsLoopbackHost(std::string_view host) {
    const auto address = IpAddress::Parse(host);
    return address ? address->IsLoopback() : text::EqualFold(host, "localhost");
}

std::string HttpDate(base::Time time) {
    constexpr std::int64_t latest = 253'402'300'799;  // the end of the year 9999
    // Times before 1970 become its first second, and the upper bound keeps the year at four
    // digits.
    const std::time_t seconds = std::clamp<std::int64_t>(time.UnixSeconds(), 0, latest);
    return fmt::format("{:%a, %d %b %Y %H:%M:%S} GMT", fmt::gmtime(seconds));
}

Headers WithoutHopByHop(const Headers& headers) {
    auto kept = headers;
    // Walks the original while removing from the copy. "Connection: close, X-One" removes X-One
    // too.
    for (const auto& [name, value] : headers) {
        if (!text::EqualFold(name, "Connection")) continue;
        for (const auto named : text::Split(value, ",")) kept.Remove(text::Trim(named));
    }
    for (const auto* name : {"Connection", "Proxy-Connection", "Keep-Alive", "Proxy-Authenticate",
                             "Proxy-Authorization", "TE", "Trailer", "Transfer-Encoding", "Upgrade"})
        kept.Remove(name);
    return kept;
}

}  // namespace net
