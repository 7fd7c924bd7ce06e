/*
 * Checks which URLs CheckTarget lets through and in what words it refuses the others, then that a
 * request stays on the addresses it was given. The first two tests compare verdicts as text. The
 * third blocks a lookup to show that cancelling frees the caller, and the last sends real requests
 * through a transport to a local server, with a proxy set that must stay unused.
 */
#include "net/target.h"

#include <gmock/gmock.h>
#include <netdb.h>

#include <future>
#include <thread>

#include "net/client.h"
#include "testing/home.h"
#include "testing/network.h"
#include "testing/server.h"

namespace net {
namespace {

using testing::HasSubstr;

constexpr TargetRule publicOnly{.Reason = "the web only", .Hint = "Use read"};

// Folds both outcomes into one string, so that a case needs only the expected words. The address
// must parse as a URL.
std::string verdict(std::string_view address, const TargetRule& rule = publicOnly) {
    base::Context ctx;
    const auto checked = CheckTarget(ctx, Url::Parse(address).value(), rule);
    return checked ? "allowed" : checked.error().Text();
}

TEST(Target, AllowsPublicAddressesOnly) {
    const test::KnownHost open("open.test", {"192.0.2.1", "2001:db8::1"});
    // One private address is enough to refuse the name, even beside a public one, since a
    // connection could go to either.
    const test::KnownHost mixed("mixed.test", {"192.0.2.1", "10.1.2.3"});
    // The g is no hex digit, so the last label is no number and the host is looked up as a name.
    const test::KnownHost numbered("1.0x7g", {"192.0.2.1"});
    const std::pair<const char*, const char*> cases[] = {
        {"https://open.test:8443/x", "allowed"},
        {"http://1.0x7g", "allowed"},
        {"http://172.32.0.1", "allowed"},
        {"http://[2001:db8::1]", "allowed"},
        {"ftp://open.test", "only http and https can be fetched, not \"ftp\""},
        {"http:///path", "the URL has no host"},
        {"http://unknown.test", "could not resolve unknown.test"},
        {"http://localhost:80", "localhost resolves to this machine; the web only. Use read"},
        {"http://open.test@127.9.9.9", "127.9.9.9 resolves to this machine"},
        {"http://[::ffff:127.0.0.1]", "this machine"},
        {"http://mixed.test", "mixed.test resolves to a private network address; the web only"},
        {"http://[fd00::1]", "a private network address"},
        {"http://169.254.169.254",
         "a link-local address, which is where cloud instance metadata lives; refusing"},
        {"http://224.0.0.251", "a link-local address"},
        {"http://[ff12::1]", "a link-local address"},
        {"http://[fe80::1]", "a link-local address"},
        {"http://0.0.0.0", "0.0.0.0 resolves to a non-routable address"},
        {"http://[::ffff:239.1.1.1]", "a non-routable address"},
        {"http://[ff05::1]", "a non-routable address"},
        {"http://2130706433", "ends in a number"},
        {"http://0x7f.1", "ends in a number"},
        {"http://127.1", "ends in a number"},
        {"http://0X7F000001", "ends in a number"},
        {"http://0177.0.0.1", "ends in a number"},
        {"http://127.0.0.1.", "ends in a number"},
        {"http://127。0。0。1", "is not ASCII"},
    };
    for (const auto& [address, want] : cases) EXPECT_THAT(verdict(address), HasSubstr(want)) << address;
}

TEST(Target, ThisMachineMayBeAllowedButNotItsNetwork) {
    const TargetRule local{.AllowLoopback = true, .Reason = "not the network"};
    EXPECT_EQ(verdict("http://localhost:3000", local), "allowed");
    EXPECT_EQ(verdict("http://192.168.1.1", local),
              "192.168.1.1 resolves to a private network address; not the network");
    // Without a Hint the text ends after Reason, with no ". " behind it.
    EXPECT_EQ(verdict("http://[::1]", {.Reason = "no"}), "::1 resolves to this machine; no");
}

TEST(Target, DoesNotWaitForALookupThatHangs) {
    base::Context ctx;
    // The lookup outlives the test, so it must touch nothing of the test's.
    const auto begun = std::make_shared<std::promise<void>>();
    // Cancels only once the lookup runs, so that the cancellation meets CheckTarget while it waits
    // for the answer. Declared after ctx, this thread is joined before ctx is destroyed.
    const std::jthread stopping([&ctx, hangs = begun->get_future()] {
        hangs.wait();
        ctx.Cancel();
    });
    std::promise<void> release;
    const test::SystemLookup hanging([begun, released = release.get_future().share()](const std::string&) {
        begun->set_value();
        released.wait();
        return EAI_AGAIN;
    });
    const auto checked = CheckTarget(ctx, Url::Parse("http://slow.test").value(), publicOnly);
    // Must come after CheckTarget: the lookup is still blocked when that returns. If it waited for
    // the lookup, the test would hang before this line.
    release.set_value();
    ASSERT_FALSE(checked);
    EXPECT_TRUE(checked.error().Is(base::ErrCancelled));
}

TEST(Target, ARequestGoesToTheCheckedAddressAndNowhereElse) {
    test::ScriptedServer server, proxy;
    server.Answer("GET", "/", 200, "here");
    const auto port = Url::Parse(server.Url())->Port();
    // A request with Addresses must ignore this variable, as a proxy would choose the destination
    // itself.
    const test::Variable proxied("http_proxy", proxy.Url());
    const test::KnownHost moved("moved.test", {"127.0.0.1"});
    const auto transport = NewTransport();
    base::Context ctx;
    auto get = [&](const std::string& host, const char* address) {
        return transport->RoundTrip(ctx, {.Url = "http://" + host, .Addresses = {*IpAddress::Parse(address)}});
    };

    {
        // Read to its end and destroyed with this block, the answer hands its connection back to
        // the pool. The requests below then have a kept one that they must not take.
        const auto answer = get("moved.test:" + port, "127.0.0.1");
        ASSERT_TRUE(answer) << answer.error().Text();
        EXPECT_EQ(ReadAll(ctx, **answer).value(), "here");
    }
    // Neither the kept connection nor what the name leads to now may serve a request for another address.
    for (const auto& host :
         {"moved.test:" + port, "moved.test:0" + port, "localhost:" + port, server.Address()})
        EXPECT_FALSE(get(host, "127.0.0.2")) << host;
    // A failed result alone would not show that nothing was sent; the count does, as only the
    // first request arrived.
    EXPECT_EQ(server.Requests().size(), 1u);
    EXPECT_TRUE(proxy.Requests().empty());
}

}  // namespace
}  // namespace net
