/*
 * Runs one search: it puts the query into the address of the results page, fetches that page and
 * hands the body to parseResults. The request, its redirects and the reading share one context, so
 * the time limit covers them together. A status other than 200 and an empty list become errors, so
 * a successful answer holds at least one result.
 */
#include "internal/websearch/websearch.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "internal/websearch/results_page.h"
#include "net/client.h"
#include "net/conventions.h"
#include "net/url.h"

namespace websearch {
namespace {

using namespace std::chrono_literals;

constexpr auto searchLimit = 15s;
constexpr int mostRedirects = 2;
constexpr std::size_t largestPage = 2u << 20;

// The page answers a browser only.
const net::Headers browserHeaders{
    {"User-Agent",
     "Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) AppleWebKit/605.1.15 (KHTML, like Gecko) Version/17.0 "
     "Safari/605.1.15"},
    {"Accept", "text/html"},
    {"Accept-Language", "en-US,en;q=0.9"}};

// The answer after redirects, which may not lead to another host.
base::Result<std::unique_ptr<net::Response>> open(base::Context& ctx, net::Url url) {
    // Redirects are left to the loop below, which checks the host of each target before asking it.
    const net::Client client{.Transport = net::NewTransport(), .Redirects = net::Redirects::Refuse};
    auto host = url.HostName();
    for (int redirects = 0;; redirects++) {
        auto response =
            TRY(client.Do(ctx, {.Url = url.Text(), .Headers = browserHeaders}), "search request failed");
        auto location = response->Headers.Get("Location");
        if (!net::IsRedirect(response->Status) || location.empty()) return response;
        url = TRY(url.Resolve(location));
        // Two redirects are followed and a third is an error, so at most three requests are sent.
        // The comparison is with the host of the first address, not the previous one.
        if (redirects == mostRedirects || !text::EqualFold(url.HostName(), host))
            return base::Error("search redirected to " + url.HostName());
    }
}

}  // namespace

base::Result<std::vector<Result>> Search(base::Context& parent, std::string_view query, std::int64_t maxResults,
                                         std::string_view page) {
    query = text::Trim(query);
    if (query.empty()) return base::Error("query is required");
    base::Context ctx(parent, searchLimit);
    // The number lies between 1 and 10, so the later cast to std::size_t can't meet a negative
    // one.
    auto wanted = maxResults <= 0 ? 5 : std::min<std::int64_t>(maxResults, 10);

    auto url = TRY(net::Url::Parse(page));
    auto parameters = net::Query::Parse(url.Query);
    // Other parameters of the address stay: "?kl=en" becomes "kl=en&q=a+b%26c" for the query "a
    // b&c".
    parameters.Set("q", query);
    url.Query = parameters.Text();
    auto response = TRY(open(ctx, std::move(url)));
    if (response->Status != 200) return base::Error(fmt::format("search returned status {}", response->Status));
    auto body = TRY(net::ReadAll(ctx, *response, largestPage), "search request failed");
    auto results = TRY(parseResults(body, static_cast<std::size_t>(wanted)));
    if (results.empty()) return base::Error("the search returned no results");
    return results;
}

}  // namespace websearch
