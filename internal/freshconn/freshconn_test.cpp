#include "internal/freshconn/freshconn.h"

#include <gmock/gmock.h>

#include "base/log.h"
#include "internal/freshconn/lookup.h"
#include "testing/sockets/dns_server.h"
#include "testing/sockets/raw_server.h"

namespace freshconn {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

// The process's log, while it lives.
class logLines {
public:
    logLines() {
        base::log::Configure(
            {.Level = base::log::LevelDebug, .Sink = [this](std::string_view line) { text += line; }});
    }
    ~logLines() { base::log::Configure({}); }
    std::string text;
};

std::vector<std::string> texts(const std::vector<net::IpAddress>& addresses) {
    std::vector<std::string> texts;
    for (const auto& address : addresses) texts.push_back(address.Text());
    return texts;
}

// A real pool that counts how often its idle connections were dropped.
class countingPool : public Pool {
public:
    base::Result<std::unique_ptr<net::Response>> RoundTrip(base::Context& ctx,
                                                           const net::ClientRequest& request) override {
        auto response = inner->RoundTrip(ctx, request);
        if (response && (*response)->Headers.Has("Pretend")) (*response)->Status = 101;
        return response;
    }
    void CloseIdleConnections() override { ++Dropped; }

    int Dropped = 0;

private:
    std::shared_ptr<Pool> inner = NewTransport(0s);
};

TEST(RecoveringTransport, DropsIdleConnectionsAfterFailuresOnly) {
    logLines log;
    const auto pool = std::make_shared<countingPool>();
    const auto transport = Wrap(pool);
    std::string answer;
    test::RawServer server([&](test::RawConnection& connection) {
        connection.Request();
        const auto mine = answer;  // the test goes on as soon as it has been sent
        connection.Send(mine);
        if (mine.empty()) connection.WaitForEnd();
    });
    const std::string broken = "HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nabc";
    base::Context ctx;

    answer = "HTTP/1.1 200 OK\r\nContent-Length: 3\r\n\r\nabc";
    auto response = transport->RoundTrip(ctx, {.Url = server.Url()});
    EXPECT_EQ(net::ReadAll(ctx, **response).value(), "abc");
    EXPECT_EQ(pool->Dropped, 0) << "a complete answer";

    answer = broken;
    response = transport->RoundTrip(ctx, {.Url = server.Url()});
    for (int reads = 0; reads < 4; reads++) (void)(*response)->Read(ctx);
    EXPECT_EQ(pool->Dropped, 1) << "a body that broke off, read on and on";

    answer = "HTTP/1.1 200 OK\r\nPretend: 101\r\nContent-Length: 9\r\n\r\nabc";
    response = transport->RoundTrip(ctx, {.Url = server.Url()});
    EXPECT_FALSE(net::ReadAll(ctx, **response));
    EXPECT_EQ(pool->Dropped, 1) << "switched protocols";

    answer = "";
    log.text.clear();
    base::Context brief(ctx, 10ms);
    EXPECT_TRUE(
        transport->RoundTrip(brief, {.Url = server.Url("/?token=secret")}).error().Is(base::ErrDeadline));
    EXPECT_EQ(pool->Dropped, 2) << "out of time";
    EXPECT_THAT(log.text, testing::HasSubstr(
                              "level=DEBUG msg=\"dropping pooled connections after a network failure\" host=" +
                              server.Address() + " error=\"deadline exceeded\""));
    EXPECT_TRUE(transport->RoundTrip(ctx, {.Url = server.Url(), .HeaderTimeout = 10ms})
                    .error()
                    .Is(net::ErrHeaderTimeout));
    EXPECT_EQ(pool->Dropped, 3) << "no headers in time";

    base::Context cancelled(ctx);
    cancelled.Cancel();
    EXPECT_FALSE(transport->RoundTrip(cancelled, {.Url = server.Url()}));
    EXPECT_EQ(pool->Dropped, 3) << "cancelled";
}

TEST(DNSFallback, AsksTheNextServerWhenOneFails) {
    test::DnsServer knowsNothing([](const std::string&) { return std::vector<std::string>{}; });
    test::DnsServer good([](const std::string&) { return std::vector<std::string>{"::1", "127.0.0.1"}; });
    test::RawServer web([](test::RawConnection& connection) {
        while (!connection.Request().empty()) connection.Answer("found");
    });
    const auto transport = net::NewTransport(
        withDNSFallback({}, {publicResolver(knowsNothing.Address()), publicResolver(good.Address())}));
    const auto url = "http://fallback.test" + web.Address().substr(web.Address().find(':'));

    logLines log;
    base::Context ctx;
    auto response = transport->RoundTrip(ctx, {.Url = url});
    ASSERT_TRUE(response) << response.error().Text();
    EXPECT_EQ(net::ReadAll(ctx, **response).value(), "found");
    EXPECT_FALSE(knowsNothing.Asked().empty());
    EXPECT_THAT(log.text,
                testing::HasSubstr("level=INFO msg=\"the system could not resolve a host; connecting from a "
                                   "direct DNS lookup\" host=fallback.test system_error="));
}

TEST(DNSFallback, KeepsAnswersForTwoMinutes) {
    std::atomic<bool> moved = false;
    test::DnsServer server([&](const std::string&) {
        return moved ? std::vector<std::string>{"10.0.0.9"}
                     : std::vector<std::string>{"2001:db8::1", "10.0.0.1", "::ffff:10.0.0.2"};
    });
    const std::vector<resolver> resolvers{publicResolver(server.Address())};
    base::Context ctx;
    auto now = base::Context::Clock::now();
    auto lookup = [&] { return texts(lookupDirect(ctx, "kept.test", resolvers, "", [&] { return now; })); };

    const auto first = lookup();
    EXPECT_THAT(first, testing::UnorderedElementsAre("10.0.0.1", "::ffff:10.0.0.2", "2001:db8::1"));
    EXPECT_EQ(first.back(), "2001:db8::1");
    const auto asked = server.Asked().size();
    moved = true;
    now += 119s;
    EXPECT_EQ(lookup(), first);
    EXPECT_EQ(server.Asked().size(), asked);
    now += 1s;
    EXPECT_THAT(lookup(), ElementsAre("10.0.0.9"));
}

TEST(DNSFallback, LeavesTheSystemsErrorWhenNobodyAnswers) {
    test::DnsServer server([](const std::string&) { return std::vector<std::string>{}; });
    const auto transport = net::NewTransport(withDNSFallback({}, {publicResolver(server.Address())}));
    base::Context ctx;
    auto response = transport->RoundTrip(ctx, {.Url = "http://nobody.test/"});
    ASSERT_FALSE(response);
    EXPECT_TRUE(response.error().Is(net::ErrNoHost)) << response.error().Text();
    EXPECT_FALSE(server.Asked().empty());

    const auto asked = server.Asked().size();
    EXPECT_FALSE(transport->RoundTrip(ctx, {.Url = "http://127.0.0.1:1/"}));
    EXPECT_EQ(server.Asked().size(), asked) << "an address needs no lookup";
}

TEST(DNSFallback, EndsWithItsContext) {
    const int silent = ::socket(AF_INET, SOCK_DGRAM, 0);
    sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t size = sizeof address;
    bind(silent, reinterpret_cast<sockaddr*>(&address), size);
    getsockname(silent, reinterpret_cast<sockaddr*>(&address), &size);
    const auto server = "127.0.0.1:" + std::to_string(ntohs(address.sin_port));

    base::Context ctx;
    std::jthread person([&] {
        char query[512];
        recv(silent, query, sizeof query, 0);
        ctx.Cancel();
    });
    EXPECT_TRUE(publicResolver(server)(ctx, "silent.test").error().Is(base::ErrCancelled));
    person.join();
    close(silent);
}

}  // namespace
}  // namespace freshconn
