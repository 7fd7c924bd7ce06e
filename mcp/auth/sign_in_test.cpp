/*
 * Runs a whole sign-in against one scripted server that plays both the remote server and its
 * authorization service, while the test plays the browser. Publish sets the metadata that
 * Authorize will find, and SignIn hands Authorize a callback that reads the redirect address from
 * the page's query and visits it at once. A test then looks at four things: the error text, the
 * query the browser was sent with (`asked`), the page it was shown (`page`), and the requests the
 * server saw.
 */
#include "mcp/auth/sign_in.h"

#include <gmock/gmock.h>

#include "base/random.h"
#include "base/text.h"
#include "mcp/wire/endpoint.h"
#include "net/client.h"
#include "testing/home.h"
#include "testing/keychain.h"
#include "testing/outcome.h"
#include "testing/server.h"

namespace mcp {
namespace {

using test::Failure;
using testing::ElementsAre;
using testing::HasSubstr;

class SignInTest : public testing::Test {
protected:
    // Registration and token requests succeed unless a test says otherwise. No metadata is
    // published here, so a test that publishes none sees the search for it fail.
    SignInTest() {
        server.Answer("POST", "/register", 201, R"({"client_id":"us"})");
        server.Answer("POST", "/token", 200, R"({"access_token":"A"})");
    }
    // "@" stands for the server's own address.
    void Publish(const std::string& path, const std::string& document) {
        server.Answer("GET", path, 200, text::ReplaceAll(document, "@", server.Url()));
    }
    // The authorization address already has a query, own=1, so that a test can see it survive when
    // the sign-in adds its own parameters.
    void PublishEndpoints(const std::string& path = "/.well-known/oauth-authorization-server") {
        Publish(path, R"({"authorization_endpoint":"@/authorize?own=1","token_endpoint":"@/token",
                          "registration_endpoint":"@/register","scopes_supported":["all"]})");
    }
    // Gives status and body in one string, so "404 404 page not found" is the status 404 followed
    // by a body that begins with 404 too. A failed connection becomes a text as well, which lets a
    // test check that the listener is gone.
    std::string Visit(const std::string& address) {
        const auto response = net::Client().Do(ctx, {.Url = address});
        if (!response) return "nobody listens";
        return std::to_string((*response)->Status) + " " + net::ReadAll(ctx, **response).value();
    }
    // The browser comes back with this query, in which "STATE" is the right one.
    std::string SignIn(const std::string& answer = "state=STATE&code=C") {
        // The blank before the address must not count: the tests compare the resource that is sent
        // with the bare `url`.
        return Failure(Authorize(ctx, tokens, " " + url, [&](const std::string& address) {
            asked = net::Query::Parse(net::Url::Parse(address)->Query);
            const std::string callback(asked.Get("redirect_uri"));
            // Browsers ask for an icon unbidden. Such a request must neither be taken for the
            // callback nor end the wait, or the real answer below would come too late.
            EXPECT_EQ(Visit(callback + "/favicon.ico"), "404 404 page not found");
            page = Visit(callback + "?" + text::ReplaceAll(answer, "STATE", asked.Get("state")));
            // A second callback must not change the outcome. If it did, a good sign-in would end
            // with the error "later" instead of an empty text.
            Visit(callback + "?error=later");
            return base::Result<>();
        }));
    }
    // Keeps the order of arrival, which is the order of the search. The POST requests to the
    // server, to registration and for the token are left out.
    std::vector<std::string> Fetched() {
        std::vector<std::string> paths;
        for (const auto& request : server.Requests())
            if (request.Method == "GET") paths.push_back(request.Path);
        return paths;
    }

    test::TemporaryHome home;
    base::Context root;
    // Members are built in the order they are declared, so `root` has to stand before `ctx`, and
    // `server` before `url`.
    base::Context ctx{root, test::Limit};
    Tokens tokens{std::make_unique<test::Keychain>()};
    test::ScriptedServer server;
    const std::string url = server.Url() + "/mcp";
    // Both stay empty until a page is opened, and an empty `page` is how a test proves that none
    // was.
    net::Query asked;
    std::string page;
};

TEST_F(SignInTest, GoesThroughTheBrowserAndKeepsTheToken) {
    PublishEndpoints();
    ASSERT_EQ(SignIn(), "");
    EXPECT_EQ(tokens.BearerToken(ctx, url), "A");
    // The apostrophe arrives as &#39; because text is escaped for HTML before it goes into the
    // page.
    EXPECT_THAT(page,
                testing::AllOf(testing::StartsWith("200 "), HasSubstr("You&#39;re signed in — Kovo Wenlo"),
                               HasSubstr(server.Address()), HasSubstr("window.close()")));

    // The callback's address is taken from what the browser was sent, so the check below also
    // proves that registration and authorization name the same one.
    const std::string callback(asked.Get("redirect_uri"));
    EXPECT_EQ(
        server.WaitFor("/register").Body,
        R"({"client_name":"Kovo Wenlo","grant_types":["authorization_code","refresh_token"],"redirect_uris":[")" +
            callback + R"("],"response_types":["code"],"token_endpoint_auth_method":"none"})");
    const auto form = net::Query::Parse(server.WaitFor("/token").Body);
    // This is PKCE: the browser carries just the SHA-256 of the verifier, in base64url, and the
    // verifier itself follows with the code. Whoever sees the address alone cannot trade the code
    // for a token.
    EXPECT_EQ(base::ToBase64(base::Sha256(form.Get("code_verifier")), base::Base64::Url),
              asked.Get("code_challenge"));
    EXPECT_EQ(form.Get("code"), "C");
    EXPECT_EQ(form.Get("resource"), url);
    EXPECT_EQ(asked.Get("own"), "1");
    EXPECT_EQ(asked.Get("scope"), "all");
    EXPECT_EQ(asked.Get("resource"), url);
    // The listener lives no longer than the call to Authorize.
    EXPECT_EQ(Visit(callback), "nobody listens");
}

TEST_F(SignInTest, LooksForTheMetadataInTheUsualPlaces) {
    // The first challenge names a host that merely begins like the server's own, so comparing the
    // start of the address would accept it. The sign-in has to pass it over and find the second,
    // where the parameter comes after another one.
    server.Answer(
        "POST", "/mcp", 401, "",
        {{"WWW-Authenticate", R"(Bearer resource_metadata="http://127.0.0.1.a.example/")"},
         {"WWW-Authenticate", R"(Bearer realm="x", resource_metadata=")" + server.Url() + "/named\""}});
    // A document that names no authorization server does not end the search. The next place is
    // tried.
    Publish("/.well-known/oauth-protected-resource/mcp", R"({"authorization_servers":[]})");
    Publish("/named", R"({"authorization_servers":["@/tenant/"],"scopes_supported":["read","write"]})");
    // A decoy: the service lies under /tenant, so its metadata must not be looked for at the root.
    // The list below would show such a request.
    Publish("/.well-known/openid-configuration", "{}");
    PublishEndpoints("/tenant/.well-known/openid-configuration");
    ASSERT_EQ(SignIn(), "");
    // First come the resource's documents, with the server's path and without it, then the one the
    // challenge names. The service "@/tenant/" loses its last slash, and its path goes behind each
    // well-known name, then before the OpenID one, where the metadata is found at last.
    EXPECT_THAT(
        Fetched(),
        ElementsAre("/.well-known/oauth-protected-resource/mcp", "/.well-known/oauth-protected-resource",
                    "/named", "/.well-known/oauth-authorization-server/tenant",
                    "/.well-known/openid-configuration/tenant", "/tenant/.well-known/openid-configuration"));
    // The scopes of the resource's document win over the "all" in the service's metadata.
    EXPECT_EQ(asked.Get("scope"), "read write");
}

TEST_F(SignInTest, AsksForWhatTheServerNamesInItsRefusals) {
    PublishEndpoints();
    Publish("/.well-known/oauth-protected-resource", R"({"resource":"@","authorization_servers":["@"]})");
    // The parameter no_scope ends in the name that is looked for and comes first, so a plain text
    // search would find "x".
    server.Answer("POST", "/mcp", 401, "",
                  {{"WWW-Authenticate", R"(Bearer no_scope="x", scope="files:read")"}});
    // A refusal noted earlier asks for more than today's challenge. The scope files:read is in
    // both but is asked for once.
    tokens.NoteRefusal(url, base::Error::Of(HTTPStatusError{
                                .StatusCode = 403, .Challenge = R"(Bearer scope="files:read files:write")"}));
    ASSERT_EQ(SignIn(), "");
    EXPECT_EQ(asked.Get("scope"), "files:read files:write");
    EXPECT_EQ(asked.Get("resource"), server.Url());  // as it names itself
}

TEST_F(SignInTest, TakesNoCodeFromAnAnswerThatIsWrong) {
    PublishEndpoints();
    // In the first case the answer has a code and an error too, yet the state is judged before
    // either. In the third, %3Cb%3E decodes to <b>, which stands as it is in the error but is
    // escaped in the page, where a browser would otherwise read it as markup.
    const struct {
        std::string query, error, shown;
    } cases[] = {
        {"state=other&code=C&error=e", "the callback's state did not match; refusing the code",
         "match this attempt"},
        {"state=STATE&error=denied", "authorization failed: denied: ", "approve the sign-in. Go back"},
        {"state=STATE&error=e&error_description=%3Cb%3E", "authorization failed: e: <b>",
         "(&#60;b&#62;). Go back"},
        {"state=STATE", "the callback carried no authorization code", "The service sent nothing back."},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(SignIn(c.query), c.error);
        EXPECT_THAT(page, testing::AllOf(testing::StartsWith("400 "), HasSubstr(c.shown)));
    }
    // Covers all the cases above: after a wrong answer no code is sent on.
    EXPECT_TRUE(server.Requests("/token").empty());
}

TEST_F(SignInTest, OpensNoBrowserForAServiceThatIsUnfit) {
    // Nothing is published yet, so the error names the last address that was tried and what it
    // answered.
    EXPECT_THAT(SignIn(), HasSubstr(" offers no OAuth metadata: " + server.Url() +
                                    "/.well-known/openid-configuration answered 404 Not Found"));
    // Each document replaces the one before at the same path. "/token" does answer, but with a
    // token and no client_id, and "/r" is not scripted, hence the 404.
    const std::pair<std::string, std::string> cases[] = {
        {R"({"authorization_endpoint":"@/a","token_endpoint":"@/t"})", "does not offer dynamic registration"},
        {R"({"authorization_endpoint":"file:///bin/sh","token_endpoint":"@/t"})", "unsupported URL scheme"},
        {R"({"authorization_endpoint":"@/a","token_endpoint":"http://a.example"})", "plaintext http"},
        {R"({"authorization_endpoint":"@/a","token_endpoint":"@/t","registration_endpoint":"@/away"})",
         "plaintext http"},
        {R"({"authorization_endpoint":"@/a","token_endpoint":"@/t","registration_endpoint":"@/token"})",
         "no client_id"},
        {R"({"authorization_endpoint":"@/a","token_endpoint":"@/t","registration_endpoint":"@/r"})",
         "client registration failed (404 Not Found)"},
    };
    // The registration address itself is acceptable, but it redirects to plain http on another
    // host. Status 307 would have the POST sent there again, so the redirect's target must be
    // checked as well.
    server.Answer("POST", "/away", 307, "", {{"Location", "http://a.example/"}});
    for (const auto& [metadata, error] : cases) {
        Publish("/.well-known/oauth-authorization-server", metadata);
        EXPECT_THAT(SignIn(), HasSubstr(error));
    }
    Publish("/.well-known/oauth-protected-resource", R"({"authorization_servers":["http://a.example"]})");
    EXPECT_THAT(SignIn(), HasSubstr(R"(the authorization server url "http://a.example" is invalid: )"));
    // None of the failures above came after a page was opened.
    EXPECT_EQ(page, "");
}

TEST_F(SignInTest, EndsWhenThePageDoesNotOpenOrTheCallerLeaves) {
    PublishEndpoints();
    // An empty function is reported as an error. Calling it would throw.
    EXPECT_EQ(Failure(Authorize(ctx, tokens, url, {})), "no way to open a browser for the authorization page");
    EXPECT_EQ(Failure(Authorize(ctx, tokens, url, [](auto&) { return base::Error("no display"); })),
              "could not open the authorization page: no display");
    // The page opens well here, so the cancellation has to end the wait for the callback. This
    // comes last because `ctx` cannot be used for a sign-in afterwards.
    const auto left = Authorize(ctx, tokens, url, [&](auto&) {
        ctx.Cancel();
        return base::Result<>();
    });
    EXPECT_TRUE(left.error().Is(base::ErrCancelled));
}

}  // namespace
}  // namespace mcp
