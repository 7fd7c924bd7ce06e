/*
 * Searches the web and fetches pages for the model through the engine. Both tools go the same way:
 * stop if the cloud is switched off, check the arguments, ask the engine under a time limit, then
 * sort its errors, with a missing sign-in first. After that they part: a failed search can only
 * advise the model to use its browser, while a fetch is done from here if the engine turns out to
 * have no route for it. Long pages are cut for the model and saved whole in a file.
 */
#include "assistant/tools/service/web.h"

#include <fmt/format.h>

#include "assistant/saved_outputs.h"
#include "assistant/tools/args/arguments.h"
#include "assistant/tools/args/scoped.h"
#include "assistant/tools/service/public_page.h"
#include "assistant/truncate.h"
#include "base/text.h"
#include "base/text_forms.h"
#include "config/environment.h"
#include "sdk/client.h"

namespace tools {
namespace {

using namespace std::chrono_literals;

// The fetch limit spans the engine's attempt and the local one together: if the engine takes 20 s
// to say that it has no route, 10 s are left.
constexpr auto searchLimit = 15s, fetchLimit = 30s;
constexpr std::int64_t mostResults = 5;
constexpr std::size_t snippetRunes = 300;
// In runes, and signed: pageResult subtracts it from a count and takes zero or less to mean that
// the page fits.
constexpr std::int64_t longestPage = 15'000;
// Only named in advice to the model; the escaped query is appended to it.
constexpr std::string_view searchPage = "https://duckduckgo.com/?q=";

constexpr base::ErrorKind errSignIn{"Not authenticated. Run `kovowenlo signin` and try again."};

base::Error cloudOff(std::string_view what) {
    return base::Error(fmt::format("Kovo Wenlo cloud is disabled: {} is unavailable", what));
}

// Made for each request, so the host is looked up anew every time.
sdk::Client engine() { return {.Base = config::ConnectableHost()}; }

std::string listing(const std::string& query, const std::vector<sdk::WebSearchResult>& results) {
    if (results.empty()) return "No results found for query: " + query;
    auto said = "Search results for: " + query + "\n\n";
    int number = 0;
    for (const auto& result : results) {
        said += fmt::format("{}. {}\n   URL: {}\n", ++number, result.Title, result.URL);
        // A result without content gets no third line. The dots are added only where something was
        // cut.
        if (!result.Content.empty())
            said += fmt::format("   {}\n", text::Abridge(result.Content, snippetRunes, "..."));
        said += "\n";
    }
    return said;
}

class webSearchTool : public Described, public ScopedClassifier, public AlwaysAsks, public AlwaysConcurrent {
public:
    explicit webSearchTool(Browsing browsing)
        : Described("web_search",
                    "Search the web for current information that may not be in the model's training data.",
                    {"query"}, {{"query", schema::String("The search query to look up on the web.")}}),
          browsing(browsing) {}

    // The whole query is the scope, so approving one search does not approve another.
    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        const auto query = OptionalString(arguments, "query");
        return {.Summary = "search the web for " + query, .Network = true, .Scope = query};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        // Comes before the arguments are looked at: with the cloud off, even an empty query is
        // answered with that.
        if (config::NoCloud()) return cloudOff("web search");
        // Blanks around words are kept and sent along, but a query of blanks alone counts as
        // empty.
        const auto query = OptionalString(arguments, "query");
        if (query.empty()) return base::Error("query parameter is required");

        base::Context limited(ctx, searchLimit);
        const auto found = engine().WebSearchExperimental(limited, {.Query = query, .MaxResults = mostResults});
        if (found) return ToolResult{.Content = listing(query, found->Results)};
        // Must come before the advice below, which would otherwise hide that signing in is the
        // remedy.
        if (found.error().As<sdk::AuthorizationError>()) return errSignIn;
        // A model without a browser must not be sent to browser_navigate, so it gets just the
        // reason.
        if (browsing == Browsing::No)
            return found.error().WithText(fmt::format("web_search is unavailable ({})", found.error().Text()));
        // Without the escaping, an ampersand would end the query: "a & b" has to become a+%26+b.
        return found.error().WithText(fmt::format(
            "web_search is unavailable ({}). Search the web by BROWSING instead: browser_navigate to {}{} "
            "then browser_read. That path is fully supported and needs no vision model",
            found.error().Text(), searchPage, net::EscapeQuery(query)));
    }

private:
    const Browsing browsing;
};

// Clouds without the route don't all say so with their status. Only an answer's words count: our own errors
// name ports, and 40412 is one.
bool isEndpointMissing(const base::Error& error) {
    // Null when no answer came, as when the connection failed; such an error never counts as a
    // missing route.
    const auto* answer = error.As<sdk::StatusError>();
    if (!answer) return false;
    // Lowered once, so the words compared below must be in lower case. A 502 that says "Endpoint
    // not found" counts, a 502 that says "down" does not.
    const auto said = text::Lower(answer->ErrorMessage);
    return answer->StatusCode == 404 || said.contains("not_found") || said.contains("endpoint not found") ||
           said.contains("404");
}

// Both ends of a page that is longer, and a file with all of it.
ToolResult pageResult(const ToolContext& at, const std::string& title, const std::string& content) {
    const auto heading = title.empty() ? "" : "Title: " + title + "\n\n";
    if (content.empty()) return {.Content = heading + "No content could be extracted from the page."};
    ToolResult result{.Content = heading + "Content:\n"};
    // A page of 20,000 runes is 5,000 over; one of exactly 15,000 is shown whole.
    const auto missing = assistant::RuneCount(content) - longestPage;
    if (missing <= 0) {
        result.Content += content;
        return result;
    }
    // Written while the result holds no more than the heading, so that the file gets heading and
    // full text once. If no file can be made or written, SavedAt stays empty and the page is still
    // shown, cut.
    if (const auto file = assistant::NewSavedOutput(at.Outputs, "web_fetch"))
        if (files::WriteAll(file->File.Number(), file->Path, result.Content + content))
            result.SavedAt = file->Path;
    // A quarter for the end: the last 3,750 runes, after the first 11,250.
    constexpr auto tail = longestPage / 4;
    const auto shown =
        fmt::format("{}{}", text::CutRunes(content, longestPage - tail), assistant::LastRunes(content, tail));
    // Begin has to be taken before the text is appended. Begin and Length are in bytes, Missing is
    // in runes; the two ends are joined without a mark, so this entry alone tells that something
    // is left out.
    result.Passages.push_back({.Begin = result.Content.size(), .Length = shown.size(), .Missing = missing});
    result.Content += shown;
    return result;
}

base::Result<ToolResult> fetchLocally(base::Context& ctx, const ToolContext& at, const net::Url& url) {
    const auto page = TRY(FetchPublicPage(ctx, url));
    // A page with a title but no text is treated as unreadable too, and its title is dropped.
    if (!page.Text.empty()) return pageResult(at, page.Title, page.Text);
    return ToolResult{
        .Content =
            "The page was reached but no readable text could be extracted. It may render entirely "
            "with JavaScript."};
}

class webFetchTool : public Described, public ScopedClassifier, public AlwaysAsks, public AlwaysConcurrent {
public:
    webFetchTool()
        : Described(
              "web_fetch",
              "Fetch a public web page and return its text. Not for localhost or this machine's addresses, "
              "nor a page you need to click, fill in or sign in to: the browser tools do those.",
              {"url"}, {{"url", schema::String("The URL to fetch and extract content from.")}}) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        const auto address = OptionalString(arguments, "url");
        return {.Summary = "fetch " + address, .Network = true, .Scope = address};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext& at,
                                     const Arguments& arguments) override {
        if (config::NoCloud()) return cloudOff("web fetch");
        const auto address = OptionalString(arguments, "url");
        if (address.empty()) return base::Error("url parameter is required");
        // Blanks are escaped only for the parsed address, which serves the check below and the
        // local fetch; the engine is sent the address as it was given.
        const auto url = TRY(net::Url::Parse(WithEscapedBlanks(address)), "invalid URL");
        // Parsing has lowered the scheme, so "FTP" is refused as "ftp" and "HTTPS" passes. This
        // happens before the engine is asked.
        if (url.Scheme != "http" && url.Scheme != "https")
            return base::Error(fmt::format("unsupported URL scheme {}: only http and https are allowed",
                                           text::Quote(url.Scheme)));

        base::Context limited(ctx, fetchLimit);
        const auto page = engine().WebFetchExperimental(limited, {.URL = address});
        if (page) return pageResult(at, page->Title, page->Content);
        if (page.error().As<sdk::AuthorizationError>()) return errSignIn;
        // Only a missing route leads to the local fetch. Any other failure, such as a 502 that
        // says "down", is returned as it is.
        if (isEndpointMissing(page.error())) return fetchLocally(limited, at, url);
        return page.error();
    }
};

}  // namespace

std::shared_ptr<Tool> NewWebSearchTool(Browsing browsing) { return std::make_shared<webSearchTool>(browsing); }
std::shared_ptr<Tool> NewWebFetchTool() { return std::make_shared<webFetchTool>(); }

}  // namespace tools
