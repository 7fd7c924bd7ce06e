/*
 * Picks the route of a request by rank, so that the order of the table does not decide between a
 * general pattern and a specific one. The path is split at its slashes and then decoded. Each
 * route of the right method is fitted to the segments, and the greatest rank wins, along with the
 * value it cut out.
 */
#include "desktop/ui/http/route.h"

#include "base/text.h"
#include "net/url.h"

namespace ui {
namespace {

struct fit {
    // A letter for each segment of the pattern, so that the more specific of two compares greater.
    std::string Rank;
    std::string Value;
};
// The order of the letters is the order of precedence: for "/api/chat/new" the exact route ranks
// "ccc" and beats the "ccb" of "/api/chat/{id}".
constexpr char exactly = 'c', anySegment = 'b', allBelow = 'a';

std::optional<fit> fitOf(std::string_view pattern, const std::vector<std::string>& segments) {
    const auto wanted = text::Split(pattern.substr(1), "/");
    if (wanted.size() > segments.size()) return std::nullopt;
    fit found;
    for (std::size_t i = 0; i < wanted.size(); i++) {
        // The empty last part of a pattern like "/api/preview/" takes the rest, even an empty one;
        // the path "/api/preview" has too few segments to get here.
        if (wanted[i].empty())
            return fit{found.Rank + allBelow, text::Join({segments.begin() + long(i), segments.end()}, "/")};
        const bool any = wanted[i].starts_with('{');
        if (any ? segments[i].empty() : segments[i] != wanted[i]) return std::nullopt;
        if (any) found.Value = segments[i];
        found.Rank += any ? anySegment : exactly;
    }
    if (wanted.size() != segments.size()) return std::nullopt;
    return found;
}

}  // namespace

std::string DecodedPath(std::string_view path) { return net::Unescape(path).value_or(std::string(path)); }

Match FindRoute(std::span<const Route> routes, std::string_view method, std::string_view path) {
    if (!path.starts_with('/')) return {};
    // Decoded one by one: an encoded "/" belongs to its segment.
    std::vector<std::string> segments;
    for (const auto segment : text::Split(path.substr(1), "/")) segments.push_back(DecodedPath(segment));
    if (method == "HEAD") method = "GET";

    Match best;
    std::string bestRank;
    for (const auto& route : routes) {
        if (route.Method != method) continue;
        auto found = fitOf(route.Path, segments);
        // Any rank beats the empty one at the start; of equal ranks the first route stays.
        if (!found || found->Rank <= bestRank) continue;
        best = {&route, std::move(found->Value)};
        bestRank = std::move(found->Rank);
    }
    return best;
}

}  // namespace ui
