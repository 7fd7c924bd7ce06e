/*
 * Checks how the cloud's address is chosen, how requests to it are signed and how the proxy relays
 * them. The tests steer this through environment variables set for a scope, and choose the cloud
 * anew after the key or the account has changed. A local test server plays the cloud and records
 * what reaches it.
 */
#include "orchestrator/cloud/cloud.h"

#include <gtest/gtest.h>

#include "identity/identity.h"
#include "identity/workspace.h"
#include "orchestrator/cloud/proxy.h"
#include "orchestrator/test_engine.h"

namespace orchestrator {
namespace {

// Release mode takes loopback addresses only; debug mode also takes remote ones, but over https.
// The interface's address drops a trailing slash and `/chat/completions`, then gains `/v1` unless
// the path already has a version: `/vendor/chat/completions/` gives `/vendor/v1`, while
// `/api/paas/v4` and `/v1beta/openai` stay. A bare `v` in the path, or a `v2` in the host, does
// not count as one.
TEST(Cloud, MayBeReplacedByASafeAddressOnly) {
    const struct {
        std::string_view override, mode, want;  // the interface's address, or the error
    } cases[] = {
        {"http://127.0.0.1:8080", "release", "http://127.0.0.1:8080/v1"},
        {" https://[::1]:9/ ", "release", "https://[::1]:9/v1"},
        {"http://LocalHost", "release", "http://LocalHost/v1"},
        {"https://cloud.test", "release", "non-loopback cloud override is not allowed in release mode"},
        {"https://Cloud.test:8443/", "debug", "https://Cloud.test:8443/v1"},
        {"http://cloud.test", "debug", "non-loopback cloud override must use https"},
        {"http://127.0.0.1.evil.test", "test", "non-loopback cloud override must use https"},
        {"cloud.test", "debug", "invalid URL: scheme and host are required"},
        {"https://me@cloud.test", "debug", "invalid URL: userinfo is not allowed"},
        {"https://cloud.test/v1", "debug", "https://cloud.test/v1"},
        {"https://cloud.test/openai/v1/", "debug", "https://cloud.test/openai/v1"},
        {"https://cloud.test/v1/chat/completions", "debug", "https://cloud.test/v1"},
        {"https://cloud.test/vendor/chat/completions/", "debug", "https://cloud.test/vendor/v1"},
        {"https://cloud.test/api/paas/v4", "debug", "https://cloud.test/api/paas/v4"},
        {"https://cloud.test/v1beta/openai/", "debug", "https://cloud.test/v1beta/openai"},
        {"https://v2.cloud.test/vendor/v", "debug", "https://v2.cloud.test/vendor/v/v1"},
        {"https://cloud.test?a=1", "debug", "invalid URL: query and fragment are not allowed"},
        {"https://cloud.test#a", "debug", "invalid URL: query and fragment are not allowed"},
        {"https://mine.openai.azure.com/openai/deployments/gpt/chat/completions?api-version=2025-01-01-preview",
         "debug",
         "Azure's address is https://mine.openai.azure.com/openai/v1, and the model's name there is that of "
         "your deployment"},
        {"https://mine.openai.azure.com/openai/v1/", "debug", "https://mine.openai.azure.com/openai/v1"},
    };
    for (const auto& c : cases) {
        auto cloud = resolveCloudProxyBaseURL(c.override, c.mode);
        // `want` is compared with the address on success and with the error's text on failure.
        EXPECT_EQ(cloud ? cloud->apiURL : cloud.error().Text(), c.want) << c.override;
        EXPECT_TRUE(!cloud || cloud->overridden) << c.override;
    }
    // A blank override counts as none, and the usual address spells out its port.
    auto usual = resolveCloudProxyBaseURL(" ", "release");
    ASSERT_TRUE(usual);
    EXPECT_FALSE(usual->overridden);
    EXPECT_EQ(usual->baseURL, "https://" + usual->host + ":443");
}

TEST(Cloud, IsShownWhoAsks) {
    test::TemporaryHome home;
    test::Cloud cloud;
    auto access = chooseCloud();
    base::Context ctx;
    auto signedRequest = [&](std::string url) {
        net::ClientRequest request{.Method = "POST", .Url = std::move(url)};
        auto signing = signCloudProxyRequest(ctx, access, request);
        EXPECT_TRUE(signing) << signing.error().Text();
        return request;
    };
    // With an API key the request carries it as a bearer token, and the query keeps its order.
    auto withKey = signedRequest(cloud.Server.Url() + "/x?b=2&a=1");
    EXPECT_EQ(withKey.Headers.Get("Authorization"), "Bearer test-key");
    EXPECT_EQ(withKey.Url, cloud.Server.Url() + "/x?b=2&a=1");

    test::Variable noKey("KOVOWENLO_API_KEY", std::nullopt);
    {
        // With neither a key nor an account host nothing is signed, and that is no error.
        const test::Variable noAccount("KOVOWENLO_ACCOUNT_HOST", std::nullopt);
        access = chooseCloud();
        EXPECT_FALSE(signedRequest(cloud.Server.Url()).Headers.Has("Authorization")) << "a cloud of one's own";
    }
    access = chooseCloud();
    test::Variable workspace("KOVOWENLO_WORKSPACE_ID", "w1");
    // A workspace is set but the temporary home holds no key yet, so signing has to fail. This
    // must run before the key is made below.
    net::ClientRequest unsignable{.Url = cloud.Server.Url()};
    EXPECT_FALSE(signCloudProxyRequest(ctx, access, unsignable));

    ASSERT_TRUE(identity::ReplaceKey());
    // The query comes back sorted, and the caller's `ts=5` gives way to a value that begins with
    // 17. The signature covers the method, a comma and the path with this final query, so the
    // expected one is worked out from the rewritten URL.
    auto request = signedRequest(cloud.Server.Url() + "/x?b=2&a=1&ts=5");
    auto line = request.Url.substr(cloud.Server.Url().size());
    EXPECT_TRUE(line.starts_with("/x?a=1&b=2&ts=17")) << line;
    EXPECT_EQ(request.Headers.Get("Authorization"), *identity::Sign(ctx, "POST," + line));
    EXPECT_EQ(request.Headers.Get("X-Workspace-ID"), "w1");

    // Another host gets neither a signature nor a changed URL.
    auto elsewhere = signedRequest("http://example.test/x");
    EXPECT_FALSE(elsewhere.Headers.Has("Authorization"));
    EXPECT_EQ(elsewhere.Url, "http://example.test/x");
}

TEST(Cloud, GetsOtherRequestsAsTheyCame) {
    test::Cloud cloud;
    const auto access = chooseCloud();
    // The client asks for `/here` and the cloud must see `/api/x`: the path is replaced, the query
    // kept.
    auto server = *net::Server::Serve(*net::Listener::Open("127.0.0.1:0"), [&](auto& request, auto& writer) {
        proxyCloudRequestWithPath(access, request, writer, request.Body, "/api/x", "no pages today");
    });
    base::Context ctx;
    auto ask = [&] {
        auto answer = net::Client().Do(
            ctx, {.Method = "POST", .Url = "http://" + server->Address() + "/here?q=1", .Body = "{}"});
        return answered{(*answer)->Status, (*answer)->Headers, *net::ReadAll(ctx, **answer)};
    };
    cloud.Server.Answer("POST", "/api/x", 418, "tea", {{"X-Pot", "blue"}});
    auto answer = ask();
    EXPECT_EQ(answer.Status, 418);
    EXPECT_EQ(answer.Body, "tea");
    EXPECT_EQ(answer.Headers.Get("X-Pot"), "blue");
    auto seen = cloud.Server.WaitFor("/api/x");
    EXPECT_EQ(seen.Query, "q=1");
    EXPECT_EQ(seen.Body, "{}");
    // The client named no type, so the proxy filled it in for the body.
    EXPECT_EQ(seen.Headers.Get("Content-Type"), "application/json");

    // The cloud is still set to answer 418; the 403 shows that the refusal comes first, with the
    // reason after the colon.
    test::Variable off("KOVOWENLO_NO_CLOUD", "true");
    answer = ask();
    EXPECT_EQ(answer.Status, 403);
    EXPECT_EQ(answer.Error(), "Kovo Wenlo cloud is disabled: no pages today");
}

}  // namespace
}  // namespace orchestrator
