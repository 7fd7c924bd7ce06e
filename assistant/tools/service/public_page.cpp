/*
 * Fetches a page of the public web and turns it into readable text. The target is checked against
 * one rule before the first request and again for each redirect, and the addresses that passed go
 * to the client together with the request. That is why redirects are followed here, step by step,
 * and not by the client. The last answer is then judged by status and type, read up to a limit,
 * converted to UTF-8 and, if it is HTML, reduced to a title and plain text.
 */
#include "assistant/tools/service/public_page.h"

#include <fmt/format.h>

#include "base/text.h"
#include "config/services.h"
#include "internal/html/charset.h"
#include "internal/html/page_text.h"
#include "net/client.h"
#include "net/proxy.h"
#include "net/target.h"

namespace tools {
namespace {

constexpr net::TargetRule publicOnly{
    .Reason = "web_fetch reaches the public web only",
    .Hint = "Use read or bash for local resources",
};
// Counts redirects, not requests: four of them allow five requests, and a redirect in the fifth
// answer is the error.
constexpr int mostRedirects = 4;
constexpr std::size_t mostBytes = 5 << 20;

using response = std::unique_ptr<net::Response>;

base::Result<response> get(base::Context& ctx, const net::Url& url, std::vector<net::IpAddress> checked) {
    net::Headers headers{
        {"User-Agent", fmt::format("Mozilla/5.0 (compatible; KovoWenlo/1.0; +{})", config::WebsiteUrl)},
        {"Accept", "text/html,application/xhtml+xml,application/xml;q=0.9,text/plain;q=0.8,*/*;q=0.5"},
    };
    // A proxy finds the host by itself, and where there is one, nothing else may lead out.
    if (TRY(net::ProxyFor(url))) checked.clear();
    // Refuse leaves a 3xx answer to `follow`, which must check the new target before anything is
    // sent there.
    const net::Client client{.Redirects = net::Redirects::Refuse};
    return client.Do(ctx, {.Url = url.Text(), .Headers = std::move(headers), .Addresses = std::move(checked)});
}

base::Result<response> follow(base::Context& ctx, net::Url url, std::vector<net::IpAddress> checked) {
    for (int redirects = 0;; redirects++) {
        auto answer = TRY(get(ctx, url, checked));
        const auto location = answer->Headers.Get("Location");
        // Integer division picks out the class of the status: 302 / 100 is 3. A 3xx without a
        // Location names no next page and is returned as the final answer.
        if (answer->Status / 100 != 3 || location.empty()) return answer;
        if (redirects == mostRedirects) return base::Error("too many redirects");
        // A Location may be relative, so it is resolved against the page that sent it, not against
        // the first address.
        url = TRY(url.Resolve(WithEscapedBlanks(location)), "redirect");
        // The old addresses belong to the previous host and must be replaced along with the URL
        // before the next round.
        checked = TRY(net::CheckTarget(ctx, url, publicOnly));
    }
}

}  // namespace

base::Result<PublicPage> FetchPublicPage(base::Context& ctx, const net::Url& url) {
    const auto checked = TRY(net::CheckTarget(ctx, url, publicOnly));
    const auto answer = TRY(follow(ctx, url, checked), "could not reach " + url.Host);
    if (answer->Status >= 400)
        return base::Error(fmt::format("{} returned {}", url.Host, net::StatusLine(answer->Status)));

    // In lower case, "Text/HTML" is recognised too. "application/xhtml+xml" contains "html" and is
    // handled as HTML, and an answer without a type is let through as text.
    const auto type = text::Lower(answer->Headers.Get("Content-Type"));
    const bool isHtml = type.contains("html");
    if (!isHtml && !type.empty() && !type.contains("json") && !type.contains("text/") && !type.contains("xml"))
        return base::Error(fmt::format("{} returned {}, which is not readable as text", url.Host, type));
    const auto body =
        html::ToUtf8(TRY(net::ReadAll(ctx, *answer, mostBytes), "could not read " + url.Host), type);
    if (isHtml) return PublicPage{.Title = html::Title(body), .Text = html::PlainText(body)};
    return PublicPage{.Text = std::string(text::Trim(body))};
}

// Only blanks are replaced, so escapes that are already there are not doubled: "/a b%20c" becomes
// "/a%20b%20c".
std::string WithEscapedBlanks(std::string_view address) { return text::ReplaceAll(address, " ", "%20"); }

}  // namespace tools
