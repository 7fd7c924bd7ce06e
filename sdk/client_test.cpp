/*
 * Drives the client against a test server that plays the engine and the account service, and
 * checks both what a caller gets back and what was sent. A ClientTest scripts an answer, makes the
 * call, and then looks at the collected words, at the kind and text of the error, or at the
 * request that the server recorded. RetryAfter needs no server and calls its function directly.
 */
#include "sdk/client.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <openssl/evp.h>

#include <future>

#include "base/random.h"
#include "base/text.h"
#include "config/services.h"
#include "identity/identity.h"
#include "identity/workspace.h"
#include "sdk/request.h"
#include "testing/engine.h"

namespace sdk {
namespace {

using testing::ElementsAre;

class ClientTest : public testing::Test {
protected:
    // Streams a chat and keeps its words.
    base::Result<> chat() {
        // Tests call chat() in loops, so each call has to start from no words.
        words.clear();
        return client.Chat(ctx, {.Model = "m"}, [&](const ChatResponse& frame) -> base::Result<> {
            // A frame without content is passed over: words counts pieces of text, not frames.
            if (!frame.Message.Content.empty()) words.push_back(frame.Message.Content);
            return {};
        });
    }
    // Every chat is answered with these bytes.
    void answerWithBody(int status, const std::string& body, net::Headers headers = {}) {
        engine.Server.Answer("POST", "/api/chat", status, body, std::move(headers));
    }

    // Members are built from top to bottom and destroyed in reverse, so the client goes before the
    // engine it was made from, and the home goes last.
    test::TemporaryHome home;
    test::Engine engine;
    Client client = engine.Client();
    base::Context ctx;
    std::vector<std::string> words;
};

TEST_F(ClientTest, ShowsTheFirstWordBeforeTheLastIsSent) {
    std::promise<void> firstSeen;
    engine.AnswerWith([&](const ChatRequest&, net::Request&, net::ResponseWriter& writer) {
        writer.Write(test::FrameLine({.Message = {.Content = "first"}}));
        (void)writer.Flush();
        // The last frame waits until the caller has seen the first. With a client that saved up
        // its frames the promise would stay open, and after test::Limit the handler would leave
        // without sending "last".
        if (firstSeen.get_future().wait_for(test::Limit) != std::future_status::ready) return;
        writer.Write(test::FrameLine({.Message = {.Content = "last"}, .Done = true}));
    });
    auto result = client.Chat(ctx, {}, [&](const ChatResponse& frame) -> base::Result<> {
        // A second set_value would throw, so this looks at words before push_back fills it.
        if (words.empty()) firstSeen.set_value();
        words.push_back(frame.Message.Content);
        return {};
    });
    ASSERT_TRUE(result) << result.error().Text();
    EXPECT_THAT(words, ElementsAre("first", "last"));
}

TEST_F(ClientTest, CancelledInMidStreamReturnsAtOnce) {
    engine.FallSilentAfter("one");
    auto result = client.Chat(ctx, {}, [&](const ChatResponse&) -> base::Result<> {
        // The function itself reports success, so the ErrCancelled below can only come from the
        // context, and it has to come without a further frame.
        ctx.Cancel();
        return {};
    });
    ASSERT_FALSE(result);
    EXPECT_TRUE(result.error().Is(base::ErrCancelled)) << result.error().Text();
    EXPECT_TRUE(engine.WaitForAbandoned());
}

TEST_F(ClientTest, CallersErrorEndsTheStream) {
    engine.AnswerWith("one two three");
    auto result = client.Chat(ctx, {}, [&](const ChatResponse&) { return base::Error("enough"); });
    ASSERT_FALSE(result);
    EXPECT_EQ(result.error().Text(), "enough");
}

TEST_F(ClientTest, BrokenOffAnswerIsAnError) {
    engine.BreakOffAfter("one two");
    EXPECT_FALSE(chat());
    // Words that came before the break stay handed over, so a caller has to expect both words and
    // an error from one call.
    EXPECT_THAT(words, ElementsAre("one", " two"));
}

TEST_F(ClientTest, ReadsLinesAsTheyMayCome) {
    auto line = test::FrameLine({.Message = {.Content = "é"}});
    // FrameLine ends its line itself; without that last character the test can choose the endings.
    // The body then has an empty line, a frame ended by \r\n, an empty line, one of blanks, and a
    // frame with no line end at all.
    line.pop_back();
    answerWithBody(200, "\r\n" + line + "\r\n\n  \n" + line);
    auto result = chat();
    ASSERT_TRUE(result) << result.error().Text();
    EXPECT_THAT(words, ElementsAre("é", "é"));
}

TEST_F(ClientTest, PassesLinesUpToEightMillionBytes) {
    // Measures the JSON around the content. Each x adds exactly one byte, as it needs no escape,
    // so the content can fill the line up to size.
    auto empty = test::FrameLine({.Message = {.Content = ""}});
    for (auto size : {8'000'000, 8'000'001}) {
        std::string content(static_cast<std::size_t>(size) - empty.size(), 'x');
        engine.AnswerWithFrames({{.Message = {.Content = content}}});
        auto result = chat();
        EXPECT_EQ(result.has_value(), size == 8'000'000) << size;
        EXPECT_EQ(words.size(), size == 8'000'000 ? 1u : 0u) << size;
    }
}

TEST_F(ClientTest, TellsWhyAStreamWasRefused) {
    // With 401 the body decides: JSON or nothing gives an AuthorizationError, whose text leaves
    // out the body's "no"; other text gives a StatusError. A 200 can fail too, and is then neither
    // kind. Bytes are counted from 0: in {"done":"yes"} the quote that opens yes is byte 8.
    const struct {
        int status;
        std::string body, text;
        int code;  // of the StatusError; 0: another kind
        bool signin;
    } cases[] = {
        {401, R"({"error":"no","signin_url":"https://s"})", "401 Unauthorized", 0, true},
        {401, "", "401 Unauthorized", 0, true},
        {401, "not JSON", "401 Unauthorized: not JSON", 401, false},
        {404, R"({"error":"no such model"})", "404 Not Found: no such model", 404, false},
        {404, "404 page not found", "404 Not Found: 404 page not found", 404, false},
        {500, "", "500 Internal Server Error", 500, false},
        {500, "{}", "500 Internal Server Error", 500, false},
        {200, R"({"error":"cut off"})", "cut off", 0, false},
        {200, "upstream said no", "upstream said no", 0, false},
        {200, R"({"done":"yes"})", "true or false expected, found \"\\\"\" at byte 8", 0, false},
    };
    for (const auto& c : cases) {
        answerWithBody(c.status, c.body);
        auto result = chat();
        ASSERT_FALSE(result) << c.status << c.body;
        EXPECT_EQ(result.error().Text(), c.text);
        auto* status = result.error().As<StatusError>();
        EXPECT_EQ(status ? status->StatusCode : 0, c.code) << c.status << c.body;
        auto* authorization = result.error().As<AuthorizationError>();
        EXPECT_EQ(authorization != nullptr, c.signin) << c.status << c.body;
        if (authorization) {
            EXPECT_EQ(authorization->SigninURL, c.body.empty() ? "" : "https://s");
        }
    }
}

TEST_F(ClientTest, TellsWhyADocumentWasRefused) {
    // Has to match noWords in sdk/error.cpp, which is local to that file and can't be named here.
    auto noWords = "something went wrong, please see the kovowenlo server logs for details";
    // Unlike a stream's error, a document's has no status line in its text: 500 with "it broke"
    // reads just "it broke".
    const struct {
        int status;
        std::string body, text;
    } cases[] = {
        {401, R"({"signin_url":"https://s"})", noWords},
        {404, "", noWords},
        {500, "{}", noWords},
        {500, "it broke", "it broke"},
        {503, R"({"error":"busy"})", "busy"},
    };
    for (const auto& c : cases) {
        // The bodies say nothing of a wait, so the 120 seconds expected below must come from this
        // header.
        engine.Server.Answer("GET", "/api/tags", c.status, c.body, {{"Retry-After", "120"}});
        auto list = client.List(ctx);
        ASSERT_FALSE(list) << c.status;
        EXPECT_EQ(list.error().Text(), c.text);
        if (c.status == 401) {
            ASSERT_TRUE(list.error().As<AuthorizationError>());
            EXPECT_EQ(list.error().As<AuthorizationError>()->SigninURL, "https://s");
        } else {
            ASSERT_TRUE(list.error().As<StatusError>());
            EXPECT_EQ(list.error().As<StatusError>()->StatusCode, c.status);
            EXPECT_EQ(list.error().As<StatusError>()->RetryAfter, std::chrono::seconds(120));
        }
    }
}

TEST(RetryAfter, IsSecondsOrADate) {
    using namespace std::chrono_literals;
    // With a fixed now the dates can be reckoned: 08:50:37 is 60 seconds after 08:49:37, in each
    // of HTTP's three forms of a date. A past date gives 0, not a negative wait.
    auto now = *base::Time::ParseHttp("Sun, 06 Nov 2022 08:49:37 GMT");
    const std::pair<const char*, std::chrono::nanoseconds> cases[] = {
        {"", 0s},
        {" 120 ", 120s},
        {"0", 0s},
        {"-5", 0s},
        {"soon", 0s},
        {"Sun, 06 Nov 2022 08:50:37 GMT", 60s},
        {"Sunday, 06-Nov-22 08:50:37 GMT", 60s},
        {"Sun Nov  6 08:50:37 2022", 60s},
        {"Sun, 06 Nov 2022 08:49:36 GMT", 0s},
    };
    for (const auto& [value, want] : cases) EXPECT_EQ(retryAfter({{"Retry-After", value}}, now), want) << value;
    // So many seconds don't fit in 64 bits of nanoseconds, which end after about 292 years. The
    // result has to stay large instead of wrapping round; 200 years is a bound that still fits.
    EXPECT_GT(retryAfter({{"Retry-After", "9223372036854775807"}}, now), 24h * 365 * 200);
}

TEST_F(ClientTest, SignsWithTheDevicesKey) {
    test::Variable sign("KOVOWENLO_AUTH", "1");
    EXPECT_TRUE(client.Whoami(ctx).error().Is(base::ErrNotExist));  // no key yet
    ASSERT_TRUE(engine.Server.Requests("/v/api/me").empty());
    ASSERT_TRUE(identity::ReplaceKey());
    identity::SetCloudWorkspaceID("ws");
    engine.Server.Answer("POST", "/v/api/me", 200,
                         R"({"id":"7d9f2f0e-6d0a-4f53-9d3b-0d5f8f3f9b11","name":"Jo"})");

    // The base brings a path and a query of its own. Its closing slash must not be doubled, its ts
    // has to give way to the signed one, and the parameters come out sorted by name, with b+c
    // still encoded.
    client.Base.Path = "/v/";
    client.Base.Query = "z=1&ts=0&a=b+c";
    auto user = client.Whoami(ctx);
    // Taken back before the next ASSERT, since a failed one leaves the test at once and the ID
    // would stay set.
    identity::SetCloudWorkspaceID("");
    ASSERT_TRUE(user) << user.error().Text();
    EXPECT_EQ(user->Name, "Jo");

    auto request = engine.Server.WaitFor("/v/api/me");
    EXPECT_EQ(request.Headers.Get("X-Workspace-ID"), "ws");
    ASSERT_TRUE(request.Query.starts_with("a=b+c&ts=") && request.Query.ends_with("&z=1")) << request.Query;
    // The time stands between "a=b+c&ts=", 9 characters, and "&z=1", 4.
    auto seconds = request.Query.substr(9, request.Query.size() - 9 - 4);

    auto authorization = text::Cut(request.Headers.Get("Authorization"), ":");
    ASSERT_TRUE(authorization);
    EXPECT_EQ("ssh-ed25519 " + std::string(authorization->first), identity::GetPublicKey().value());
    auto bytes = [](const std::string& text) { return reinterpret_cast<const unsigned char*>(text.data()); };
    // The decoded key is in OpenSSH's form: a 4-byte length, the 11 bytes of "ssh-ed25519" and
    // another 4-byte length make 19. The bare key follows, as OpenSSL wants it.
    auto point = base::FromBase64(authorization->first).value().substr(19);
    auto signature = base::FromBase64(authorization->second).value();
    // The signed message has the path without the base's /v, and of the query only ts.
    auto message = "POST,/api/me?ts=" + seconds;
    auto key = EVP_PKEY_new_raw_public_key(EVP_PKEY_ED25519, nullptr, bytes(point), point.size());
    auto verifier = EVP_MD_CTX_new();
    // Ed25519 does its own hashing, so no digest is named and the whole message is verified in one
    // call.
    ASSERT_EQ(EVP_DigestVerifyInit(verifier, nullptr, nullptr, nullptr, key), 1);
    EXPECT_EQ(EVP_DigestVerify(verifier, bytes(signature), signature.size(), bytes(message), message.size()),
              1);
    EVP_MD_CTX_free(verifier);
    EVP_PKEY_free(key);
}

TEST_F(ClientTest, SignsOnlyForTheMaker) {
    const std::string domain(config::ServiceDomain);
    // Capitals, a subdomain, a closing dot and a port don't matter. A shared ending isn't enough:
    // "not" straight before the domain makes another host.
    const std::pair<std::string, bool> cases[] = {
        {domain, true}, {"API." + domain + ".:80", true}, {"not" + domain, false}, {domain + ".org", false}};
    for (const auto& [host, sign] : cases) {
        client.Base.Host = host;
        // Without a key a request that has to be signed isn't sent at all.
        EXPECT_EQ(client.Whoami(ctx).error().Is(base::ErrNotExist), sign) << host;
    }
}

TEST_F(ClientTest, SaysWhoItIs) {
    test::Variable token("KOVOWENLO_GATEWAY_TOKEN", "secret");
    engine.AnswerWith("hi");
    ASSERT_TRUE(client.Heartbeat(ctx));
    EXPECT_EQ(client.Version(ctx).value(), "0.0.0");
    ASSERT_TRUE(chat());
    auto request = engine.Server.WaitFor("/api/chat");
    EXPECT_EQ(request.Headers.Get("X-Kovo-Wenlo-Token"), "secret");
    EXPECT_EQ(request.Headers.Get("Content-Type"), "application/json");
    EXPECT_EQ(request.Headers.Get("Accept"), "application/x-ndjson");
    EXPECT_TRUE(request.Headers.Get("User-Agent").starts_with("kovowenlo/0.0.0 ("))
        << request.Headers.Get("User-Agent");
    EXPECT_FALSE(request.Headers.Has("Authorization"));
}

}  // namespace
}  // namespace sdk
