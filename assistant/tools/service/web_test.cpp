/*
 * Runs the web tools against a scripted engine and compares the text that the model would read.
 * The Web fixture covers what the engine answers or refuses. LocalFetch scripts no answer for the
 * fetch route, so the tool fetches by itself from a second scripted server, which plays a public
 * site. Since local addresses are refused, that site is known under a public address, and the
 * transport swaps in this machine's address only when the request is sent.
 */
#include "assistant/tools/service/web.h"

#include <gmock/gmock.h>

#include "assistant/tool_output.h"
#include "assistant/tools/args/test_workspace.h"
#include "testing/engine.h"
#include "testing/network.h"

namespace tools {
namespace {

using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

constexpr auto searchRoute = "/api/experimental/web_search", fetchRoute = "/api/experimental/web_fetch";

class Web : public testing::Test {
protected:
    // With a browser, so that a failed search carries the advice to use it.
    std::string search(const std::string& query) {
        return at.Call(*NewWebSearchTool(Browsing::Yes), json::Object{{"query", query}});
    }
    std::string fetch(const std::string& url) {
        // Beside the workspace and not in it, so the saved pages can be listed by themselves.
        at.At.Outputs = at.File("../saved");
        const auto result = at.Execute(*NewWebFetchTool(), json::Object{{"url", url}});
        if (!result) return "error: " + result.error().Text();
        // The tool only records what was cut and where the file is; the words "omitted" and "saved
        // at" are put in by this step.
        return assistant::ToolOutput("web_fetch", *result).Within(assistant::ToolOutputLimit);
    }

    test::Engine engine;
    test::Workspace at;
};

TEST_F(Web, ListsWhatTheEngineFinds) {
    // Exactly 300 runes but 301 bytes, since ü takes two. A limit counted in bytes would cut it;
    // with one more character, as in B, it is cut and gets the dots. C has no snippet and so no
    // third line.
    const std::string snippet = std::string(299, 'x') + "ü";
    engine.Server.Answer(
        "POST", searchRoute, 200,
        json::Write(sdk::WebSearchResponse{
            {{"A", "https://a", snippet}, {"B", "https://b", snippet + "!"}, {"C", "https://c"}}}));
    EXPECT_EQ(search(" cats"), "Search results for:  cats\n\n1. A\n   URL: https://a\n   " + snippet +
                                   "\n\n2. B\n   URL: https://b\n   " + snippet +
                                   "...\n\n3. C\n   URL: https://c\n\n");
    // The leading blank reaches the engine too.
    EXPECT_EQ(engine.Server.WaitFor(searchRoute).Body, R"({"query":" cats","max_results":5})");

    // An answer without a list of results reads as an empty one and is no error.
    engine.Server.Answer("POST", searchRoute, 200, "{}");
    EXPECT_EQ(search("cats"), "No results found for query: cats");
}

TEST_F(Web, TellsWhatToDoWhenTheEngineRefuses) {
    for (const auto* route : {searchRoute, fetchRoute}) engine.Server.Answer("POST", route, 401, "{}");
    EXPECT_EQ(search("a"), "error: Not authenticated. Run `kovowenlo signin` and try again.");
    EXPECT_EQ(fetch("https://a.test"), search("a"));

    // The same failure, told in two ways: the search goes on to suggest the browser, the fetch
    // just passes the error on. As "down" doesn't speak of a missing route, nothing is fetched
    // locally.
    for (const auto* route : {searchRoute, fetchRoute})
        engine.Server.Answer("POST", route, 502, R"({"error":"down"})");
    EXPECT_THAT(search("a & b"), HasSubstr("down). Search the web by BROWSING instead: browser_navigate to "
                                           "https://duckduckgo.com/?q=a+%26+b then browser_read."));
    EXPECT_THAT(fetch("https://a.test"), EndsWith("down"));
}

TEST_F(Web, RefusesWithoutAskingTheEngine) {
    EXPECT_EQ(search(" "), "error: query parameter is required");
    // A value of the wrong type counts as missing.
    EXPECT_EQ(at.Call(*NewWebFetchTool(), R"({"url": []})"), "error: url parameter is required");
    EXPECT_EQ(fetch("FTP://a.test"), "error: unsupported URL scheme \"ftp\": only http and https are allowed");
    EXPECT_THAT(fetch("http://[a"), StartsWith("error: invalid URL: "));
    // From here on the cloud is off, and the empty arguments show that this is checked before
    // them.
    const test::Variable off("KOVOWENLO_NO_CLOUD", "1");
    EXPECT_EQ(search(""), "error: Kovo Wenlo cloud is disabled: web search is unavailable");
    EXPECT_EQ(fetch(""), "error: Kovo Wenlo cloud is disabled: web fetch is unavailable");
    // Covers every call above: not one of them got as far as the engine.
    EXPECT_TRUE(engine.Server.Requests().empty());
}

TEST_F(Web, ShowsTheEnginesPageUpToALimit) {
    const auto page = [&](std::size_t length) {
        engine.Server.Answer("POST", fetchRoute, 200,
                             json::Write(sdk::WebFetchResponse{"T", std::string(length, 'x')}));
        return fetch("https://a.test");
    };
    // Exactly at the limit, so nothing is cut and no file is written.
    EXPECT_EQ(page(15'000), "Title: T\n\nContent:\n" + std::string(15'000, 'x'));
    // 5,000 of the 20,000 runes are left out, which at four to a token makes 1,250.
    EXPECT_THAT(page(20'000),
                testing::AllOf(StartsWith("Title: T\n\nContent:\nxxx"), HasSubstr("omitted ~1250 tokens"),
                               HasSubstr("The complete output is saved at ")));
    const auto saved = files::List(at.File("../saved")).value();
    // Just one file, so the page of 15,000 was not saved.
    ASSERT_EQ(saved.size(), 1u);
    EXPECT_EQ(files::Read(at.File("../saved/" + saved[0].Name)).value(),
              "Title: T\n\nContent:\n" + std::string(20'000, 'x'));
    engine.Server.Answer("POST", fetchRoute, 200, "{}");
    // Title and content are both empty, so there is no heading either.
    EXPECT_EQ(fetch("https://a.test"), "No content could be extracted from the page.");
}

// The key for the query "bash" must differ from the bare word, from the key of another query, and
// from the key of the other tool with the same word as its scope.
TEST_F(Web, AnApprovedQueryUnlocksNothingElse) {
    const auto key = assistant::ApprovalKey(*NewWebSearchTool(), {{"query", "bash"}});
    EXPECT_NE(key, "bash");
    EXPECT_NE(key, assistant::ApprovalKey(*NewWebSearchTool(), {{"query", "other"}}));
    EXPECT_NE(key, assistant::ApprovalKey(*NewWebFetchTool(), {{"url", "bash"}}));
}

// The web as far as a test can have it: what is sent to the one public address arrives on this machine.
class publicWeb : public net::Transport {
public:
    // From a block reserved for documentation, so it belongs to no real host, yet the tool's check
    // lets it pass as public.
    static constexpr auto Address = "192.0.2.7";

    base::Result<std::unique_ptr<net::Response>> RoundTrip(base::Context& ctx,
                                                           const net::ClientRequest& request) override {
        // A copy, because the request is const. Only the one address is replaced; others go on
        // unchanged to the real transport.
        auto routed = request;
        for (auto& address : routed.Addresses)
            if (address.Text() == Address) address = *net::IpAddress::Parse("127.0.0.1");
        return real->RoundTrip(ctx, routed);
    }
    void CloseIdleConnections() override {}

private:
    const std::shared_ptr<net::Transport> real = net::NewTransport();
};

// The engine has no route for fetching.
class LocalFetch : public Web {
protected:
    // The default transport is shared by the whole process, so the destructor has to take this one
    // out again for the tests that follow.
    LocalFetch() { net::SetDefaultTransport(std::make_shared<publicWeb>()); }
    ~LocalFetch() override { net::SetDefaultTransport(nullptr); }

    std::string visit(const std::string& path) { return fetch("http://" + host + path); }
    void redirect(const std::string& path, const std::string& to) {
        site.Answer("GET", path, 302, "", {{"Location", to}});
    }
    void serve(const std::string& path, const std::string& type, const std::string& body) {
        site.Answer("GET", path, 200, body, {{"Content-Type", type}});
    }

    test::ScriptedServer site;
    // Needs the port of the running server, so site must be declared before it.
    const std::string host = "site.test:" + net::Url::Parse(site.Url())->Port();
    const test::KnownHost known{"site.test", {publicWeb::Address}};
};

TEST_F(LocalFetch, TurnsPagesIntoText) {
    // The odd case of the type shows that it is compared without regard to case. The title's
    // entity is decoded, and the title is kept out of the text.
    serve("/page", "Text/HTML", "<head><title>Q &amp; A</title></head><header>Top</header><br><p>Text</p>");
    // The blank in the address would not parse as it stands; it is escaped first.
    EXPECT_EQ(visit("/page?a b"), "Title: Q & A\n\nContent:\nTop\nText");
    EXPECT_THAT(std::string(site.WaitFor("/page").Headers.Get("User-Agent")),
                HasSubstr("KovoWenlo/1.0; +https://"));
    // Only HTML is stripped of tags: the <b> in the JSON stays, while the blanks at both ends go.
    serve("/data", "application/json", " [\"<b>\"]\n");
    EXPECT_EQ(visit("/data"), "Content:\n[\"<b>\"]");
    // A script is not text, so nothing readable remains and the title is not shown.
    serve("/app", "text/html", "<head><title>App</title></head><script>start()</script>");
    EXPECT_THAT(visit("/app"), StartsWith("The page was reached but no readable text could be extracted."));
    serve("/long", "text/plain", std::string(6 << 20, 'x'));
    // 5 MiB are 5,242,880 characters; less the 15,000 shown, 5,227,880 are left out, a quarter of
    // which is 1,306,970.
    EXPECT_THAT(visit("/long"), HasSubstr("omitted ~1306970 tokens"));  // of the first 5 MiB
    serve("/picture", "image/png", "x");
    EXPECT_EQ(visit("/picture"), "error: " + host + " returned image/png, which is not readable as text");
    EXPECT_EQ(visit("/missing"), "error: " + host + " returned 404 Not Found");
}

TEST_F(LocalFetch, GoesThroughTheProxy) {
    serve("/page", "text/plain", "by proxy");
    const test::Variable proxy("http_proxy", site.Url());
    // Port 1 is not the site's. The page arrives because the request goes to the proxy, which is
    // the scripted server itself.
    EXPECT_EQ(fetch("http://site.test:1/page"), "Content:\nby proxy");
    // A proxy does not lift the ban on local addresses.
    EXPECT_THAT(fetch("http://127.0.0.1:1/page"), HasSubstr("resolves to this machine"));
}

TEST_F(LocalFetch, StepsInWhenTheCloudOnlySaysThatItHasNoRoute) {
    // The status is 502, so the words of the answer alone must lead to the local fetch.
    engine.Server.Answer("POST", fetchRoute, 502, R"({"error":"Endpoint not found"})");
    serve("/", "text/plain", "here");
    EXPECT_EQ(visit("/"), "Content:\nhere");
}

TEST_F(LocalFetch, FollowsFourRedirects) {
    // Each page points to the one below by a relative address: /4 takes four redirects to reach
    // /0, and /5 would take five, one too many.
    for (int i = 1; i <= 5; i++) redirect("/" + std::to_string(i), std::to_string(i - 1));
    serve("/0", "text/plain", "there");
    EXPECT_EQ(visit("/4"), "Content:\nthere");
    EXPECT_EQ(visit("/5"), "error: could not reach " + host + ": too many redirects");
}

TEST_F(LocalFetch, IsNotRedirectedBehindTheRouter) {
    serve("/secret", "text/plain", "secret");
    const auto port = host.substr(host.find(':'));
    // One public address and one private: a single private one is enough for the host to be
    // refused.
    const test::KnownHost inner("inner.test", {publicWeb::Address, "10.1.2.3"});
    // Where the redirect leads, and the reason expected. The second has no scheme and takes over
    // that of the page before; it and the third carry the site's own port, so a request that got
    // through would be seen.
    const std::pair<std::string, std::string> cases[] = {
        {"http://inner.test",
         "inner.test resolves to a private network address; web_fetch reaches the public web only"},
        {"//localhost" + port + "/secret",
         "localhost resolves to this machine; web_fetch reaches the public web only. Use read or bash for "
         "local resources"},
        {"http://2130706433" + port + "/secret",
         "the host \"2130706433\" ends in a number but is no plain IP address"},
        {"file:///etc/passwd", "only http and https can be fetched, not \"file\""},
    };
    for (const auto& [to, why] : cases) {
        // Replaces the answer for "/" in every round. The error names the host first asked for,
        // followed by the reason the target was refused.
        redirect("/", to);
        EXPECT_EQ(visit("/"), "error: could not reach " + host + ": " + why);
    }
    // Asked for directly, without a redirect, the address is refused as well.
    EXPECT_THAT(fetch(site.Url() + "/secret"), StartsWith("error: 127.0.0.1 resolves to this machine"));
    // The refusals came before any connection: the site was never asked for the page, though
    // several of the addresses above lead to its port.
    EXPECT_TRUE(site.Requests("/secret").empty());
}

}  // namespace
}  // namespace tools
