/*
 * Tests the parser on a fixed page and the whole search against a scripted local server. In the
 * fixture, search() turns either outcome into one string, the number of results or the text of the
 * error, so a case is a single comparison. The server's answers are replaced within a test to move
 * from one case to the next.
 */
#include "internal/websearch/websearch.h"

#include <gtest/gtest.h>

#include "internal/websearch/results_page.h"
#include "testing/server.h"

namespace websearch {
namespace {

// Three links survive: one.example, two.example and three.example. The others each break one rule:
// an advertisement, an address already seen, a redirect without a target, a relative address, a
// script and a blank title.
constexpr std::string_view page = R"html(<!doctype html><title>x at DuckDuckGo</title>
<div class="result__snippet">Before any result</div>
<div class="result results_links result--ad"><a class="result__a" href="https://ad.example/">Buy</a>
  <a class="result__snippet">Now</a></div>
<div class="result">
  <h2><a rel="nofollow" class="result__a" href="//duckduckgo.com/l/?uddg=https%3A%2F%2Fone.example%2Fa%3Fb%3D1%262&amp;rut=1">
    The <b>first</b>
    &amp; best</a></h2>
  <a class="result__snippet" href="#">Some <b>text</b>   of it</a><a class="result__snippet">more</a></div>
<div class="result"><a class="result__a" href="https://one.example/a?b=1&amp;2">Again</a></div>
<div class="result"><a class="result__a" href="//duckduckgo.com/l/?rut=1">No target</a></div>
<div class="result"><a class="result__a" href="/settings">Relative</a></div>
<div class="result"><a class="result__a" href="javascript:x()">Script</a></div>
<div class="result"><a class="result__a" href="https://nameless.example/"> </a></div>
<div class="result"><a class="x result__a" href="http://two.example">Second</a></div>
<div class="result"><a class="result__a" href="http://three.example/">Third</a></div>)html";

TEST(ResultsPage, HoldsResultsBetweenAdvertisementsAndLinks) {
    auto results = parseResults(page, 2);
    ASSERT_TRUE(results);
    ASSERT_EQ(results->size(), 2u);
    EXPECT_EQ((*results)[0].Title, "The first & best");
    // In the link, %26 is an ampersand inside the target, while &amp; starts the redirect's next
    // parameter. The decoded address equals the plain one of "Again", which is why that one is
    // dropped.
    EXPECT_EQ((*results)[0].URL, "https://one.example/a?b=1&2");
    EXPECT_EQ((*results)[0].Content, "Some text of it");
    EXPECT_EQ((*results)[1].URL, "http://two.example");
    EXPECT_EQ(parseResults(page, 10)->size(), 3u);
}

TEST(ResultsPage, CannotExhaustTheParser) {
    std::string deep;
    // The </i> closes nothing, so the depth grows by one each round and passes the 5,000 allowed
    // long before the end.
    for (int i = 0; i < 300'000; i++) deep += "<b></i>";
    EXPECT_FALSE(parseResults(deep, 5));
    EXPECT_TRUE(parseResults("<", 5)->empty());
}

class Search : public testing::Test {
protected:
    std::string search(std::int64_t most = 0) {
        auto results = websearch::Search(ctx, " a b&c ", most, server.Url() + "/html/?kl=en");
        return results ? std::to_string(results->size()) : results.error().Text();
    }
    void redirect(const std::string& from, const std::string& to) {
        server.Answer("GET", from, 302, "", {{"Location", to}});
    }
    test::ScriptedServer server;
    base::Context ctx;
};

TEST_F(Search, AsksLikeABrowserAndLimitsTheResults) {
    std::string many;
    // The hosts differ because equal addresses would count as one result.
    for (int i = 0; i < 20; i++)
        many += "<a class=result__a href=http://" + std::to_string(i) + ".example/>x</a>";
    server.Answer("GET", "/html/", 200, many);
    EXPECT_EQ(search(), "5");
    EXPECT_EQ(search(7), "7");
    EXPECT_EQ(search(50), "10");
    auto seen = server.WaitFor("/html/");
    EXPECT_EQ(seen.Query, "kl=en&q=a+b%26c");
    EXPECT_TRUE(seen.Headers.Get("User-Agent").starts_with("Mozilla/5.0 (Macintosh;"));
    EXPECT_EQ(seen.Headers.Get("Accept-Language"), "en-US,en;q=0.9");
}

TEST_F(Search, SaysWhyThereIsNoResult) {
    server.Answer("GET", "/html/", 200, "<p>Nothing");
    EXPECT_EQ(search(), "the search returned no results");
    // The status decides before the body is read, and 202 is no exception.
    server.Answer("GET", "/html/", 202, "");
    EXPECT_EQ(search(), "search returned status 202");
    // A blank query fails before any request, so the default page is not contacted here.
    EXPECT_EQ(websearch::Search(ctx, " ", 1).error().Text(), "query is required");
}

TEST_F(Search, FollowsTwoRedirectsOnItsOwnHostOnly) {
    server.Answer("GET", "/2", 200, "<a class=result__a href=http://x.example/>x</a>");
    redirect("/html/", "/1");
    redirect("/1", server.Url() + "/2");
    EXPECT_EQ(search(), "1");
    // The chain is now /html/, /1, /2 and /2 again. The third redirect is one too many, although
    // it stays on the host.
    redirect("/2", "/2");
    EXPECT_EQ(search(), "search redirected to 127.0.0.1");
    redirect("/html/", "http://elsewhere.example/");
    EXPECT_EQ(search(), "search redirected to elsewhere.example");
}

}  // namespace
}  // namespace websearch
