/*
 * Runs the client against servers on this machine whose callbacks read and write the connection's
 * raw bytes, so a test can compare whole requests and send answers that are late, cut short or
 * malformed. A callback works alongside the test body: the two take turns through semaphores or
 * promises, and what the callback records is checked once the client has its answer or error.
 * Those shared locals stand before the server in each test, because locals are destroyed in
 * reverse order and the callback must not outlive what it refers to. Most checks go through
 * helpers that turn an answer or an error into one string.
 */
#include "net/client.h"

#include <gmock/gmock.h>
#include <netdb.h>

#include <future>
#include <semaphore>

#include "base/process/process.h"
#include "net/url.h"
#include "testing/home.h"
#include "testing/network.h"
#include "testing/server.h"
#include "testing/sockets/raw_server.h"

namespace net {
namespace {

using namespace std::chrono_literals;
using test::RawConnection;
using test::RawServer;
using testing::HasSubstr;
using testing::Not;

using Signal = std::binary_semaphore;
// The wait is bounded, so a signal that does not come makes a check fail instead of hanging the
// whole run. False means the time ran out.
bool waitFor(Signal& signal) { return signal.try_acquire_for(test::Limit); }

// A failed request and a failed read both come back as "error: " and the message, so one
// comparison covers either outcome. The response is only borrowed: callers can still look at its
// headers afterwards.
std::string readAll(base::Context& ctx, const base::Result<std::unique_ptr<Response>>& response) {
    if (!response) return "error: " + response.error().Text();
    auto text = ReadAll(ctx, **response);
    return text ? *text : "error: " + text.error().Text();
}

// The test framework builds a new fixture for each test, so a changed transport or redirect rule
// does not carry over to the next one.
class ClientTest : public testing::Test {
protected:
    // The response is a temporary that is gone when this returns, after its body has been read.
    // Tests that count connections rely on the next call finding the connection free again.
    std::string get(const std::string& url) { return readAll(ctx, client.Do(ctx, {.Url = url})); }

    base::Context ctx;
    Client client{.Transport = NewTransport()};
};

TEST_F(ClientTest, SendsWhatItIsGivenAndNothingElse) {
    std::vector<std::string> seen;
    RawServer server([&](RawConnection& connection) {
        for (auto request = connection.Request(); !request.empty(); request = connection.Request()) {
            seen.push_back(request);
            // The second header has no space after its colon and one at its end; the client must
            // still report plain "2".
            connection.Answer("answer", "X-One: 1\r\nx-two:2 \r\n");
        }
    });
    // The dots must arrive as written. curl by itself would shorten /a/../b to /b before sending.
    auto response = client.Do(ctx, {.Url = server.Url("/a/../b?x=1")});
    ASSERT_TRUE(response) << response.error().Text();
    EXPECT_EQ((*response)->Status, 200);
    EXPECT_EQ((*response)->Headers.Get("x-one"), "1");
    EXPECT_EQ((*response)->Headers.Get("X-Two"), "2");
    EXPECT_EQ(readAll(ctx, response), "answer");
    // Lets go of the first response before the next request starts, since the test expects one
    // connection to carry all four.
    response->reset();
    const std::string body(3 << 20, 'x');
    // The caller's length of 7 has to give way to the true one, 3 << 20 = 3145728, and a header
    // with an empty value must still be sent. Comparing the whole request also shows that no
    // Expect header is added, which curl tends to do for large bodies.
    readAll(ctx, client.Do(ctx, {.Method = "PUT",
                                 .Url = server.Url(),
                                 .Headers = {{"X-Empty", ""}, {"content-length", "7"}},
                                 .Body = body}));
    // A caller's Accept-Encoding replaces the client's own, and a POST without a body still states
    // a length of 0.
    readAll(
        ctx,
        client.Do(ctx, {.Method = "POST", .Url = server.Url(), .Headers = {{"Accept-Encoding", "identity"}}}));
    readAll(ctx, client.Do(ctx, {.Method = "HEAD", .Url = server.Url()}));

    const auto host = "Host: " + server.Address() + "\r\n";
    ASSERT_EQ(seen.size(), 4u);
    EXPECT_EQ(seen[0], "GET /a/../b?x=1 HTTP/1.1\r\n" + host + "Accept-Encoding: gzip\r\n\r\n");
    EXPECT_EQ(seen[1], "PUT / HTTP/1.1\r\n" + host +
                           "Accept-Encoding: gzip\r\nX-Empty:\r\nContent-Length: 3145728\r\n\r\n" + body);
    EXPECT_EQ(seen[2], "POST / HTTP/1.1\r\n" + host + "Accept-Encoding: identity\r\nContent-Length: 0\r\n\r\n");
    // HEAD carries neither a length nor an Accept-Encoding.
    EXPECT_EQ(seen[3], "HEAD / HTTP/1.1\r\n" + host + "\r\n");
    EXPECT_EQ(server.Connections(), 1);
}

TEST_F(ClientTest, RefusesRequestsThatWouldBecomeOthers) {
    // The first three addresses have a foreign scheme, no scheme and no host. The others hide a
    // line break in the method, a header's value and a header's name, where it would begin a
    // header line of its own.
    const ClientRequest cases[] = {
        {.Url = "ftp://127.0.0.1/"},
        {.Url = "/path"},
        {.Url = "http:///path"},
        {.Method = "GET / HTTP/1.1\r\nX:", .Url = "http://127.0.0.1:1/"},
        {.Url = "http://127.0.0.1:1/", .Headers = {{"X", "1\r\nAuthorization: me"}}},
        {.Url = "http://127.0.0.1:1/", .Headers = {{"X: 1\r\nY", "1"}}},
    };
    for (const auto& request : cases) {
        auto response = client.Do(ctx, request);
        ASSERT_FALSE(response);
        // An error of the network kind would mean that the client had tried to connect; these
        // requests must be turned down before that.
        EXPECT_FALSE(response.error().Is(ErrNetwork)) << response.error().Text();
    }
}

TEST_F(ClientTest, HandsOutEachPieceAsItArrives) {
    Signal next{0};
    RawServer server([&](RawConnection& connection) {
        connection.Request();
        // The interim 100 answer has to be skipped: the response the caller sees is the 200 after
        // it.
        connection.Send("HTTP/1.1 100 Continue\r\n\r\nHTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n");
        for (std::string_view piece : {"3\r\none\r\n", "3\r\ntwo\r\n", "0\r\nTrailer: x\r\n\r\n"}) {
            // Each piece waits for the reader's signal, so a client that held back "one" until
            // more had come would get stuck here and fail.
            if (waitFor(next)) connection.Send(piece);
        }
        // Keeps the connection open, so the end of the body has to be recognised by its last chunk
        // and not by a close.
        connection.WaitForEnd();
    });
    auto response = client.Do(ctx, {.Url = server.Url()});
    ASSERT_TRUE(response) << response.error().Text();
    // An empty piece means the end, and reading once more after the end gives another empty piece,
    // not an error. Each Read returns only after the server has used up the signal before it, so
    // the semaphore does not go above its maximum of one.
    for (std::string_view want : {"one", "two", "", ""}) {
        next.release();
        auto piece = (*response)->Read(ctx);
        ASSERT_TRUE(piece) << piece.error().Text();
        EXPECT_EQ(*piece, want);
    }
}

TEST_F(ClientTest, GoesOnSendingWhenTheAnswerComesEarly) {
    // 30 MB is meant to be more than the socket buffers take at once, so the client is still
    // sending when the answer's headers reach it.
    const std::string body(30 << 20, 'x');
    RawServer server([&](RawConnection& connection) {
        char first;
        // Waits for the first byte without taking it out of the stream, so that Request below
        // still reads the request from its beginning.
        recv(connection.Socket(), &first, 1, MSG_PEEK);
        connection.Send("HTTP/1.1 200 OK\r\nContent-Length: 4\r\n\r\n");
        // The body of the answer tells whether the request arrived whole, although the headers had
        // gone out long before its end.
        connection.Send(connection.Request().ends_with("\r\n\r\n" + body) ? "same" : "else");
    });
    EXPECT_EQ(readAll(ctx, client.Do(ctx, {.Method = "POST", .Url = server.Url(), .Body = body})), "same");
}

// The packed text is given with its length of 28 because it contains zero bytes, where a
// string_view made from the bare literal would stop.
TEST_F(ClientTest, UnpacksCompressedAnswers) {
    // "hello hello hello hello"
    constexpr std::string_view packed(
        "\x1f\x8b\x08\x00\x00\x00\x00\x00\x02\x03\xcb\x48\xcd\xc9\xc9\x57\xc8\x40\x27\x01\xe3\x51\x3d\x8d\x17"
        "\x00\x00\x00",
        28);
    RawServer server([&](RawConnection& connection) {
        while (!connection.Request().empty()) connection.Answer(packed, "Content-Encoding: gzip\r\n");
    });
    auto response = client.Do(ctx, {.Url = server.Url()});
    EXPECT_EQ(readAll(ctx, response), "hello hello hello hello");
    // Both headers would describe the packed bytes, which no longer match what the caller reads.
    EXPECT_FALSE((*response)->Headers.Has("Content-Encoding"));
    EXPECT_FALSE((*response)->Headers.Has("Content-Length"));
    // Who asks for an encoding gets it as it is.
    response = client.Do(ctx, {.Url = server.Url(), .Headers = {{"Accept-Encoding", "gzip"}}});
    EXPECT_EQ(readAll(ctx, response), packed);
    EXPECT_EQ((*response)->Headers.Get("Content-Encoding"), "gzip");
}

TEST_F(ClientTest, UnpacksNoMoreThanIsRead) {
    // Deflate shrinks a run of equal bytes to about a thousandth, so these 64 MB travel as some
    // tens of kilobytes and can reach the client in one go.
    const std::string large(64 << 20, 'x');
    const auto packed = base::Run(ctx, {.Arguments = {"gzip", "-9"}, .Input = large});
    ASSERT_TRUE(packed && packed->Status == 0);
    RawServer server([&](RawConnection& connection) {
        connection.Request();
        connection.Answer(packed->Output, "Content-Encoding: gzip\r\n");
    });
    const auto response = client.Do(ctx, {.Url = server.Url()}).value();
    std::string all;
    for (auto piece = response->Read(ctx); piece && !piece->empty(); piece = response->Read(ctx)) {
        // The limit is on the unpacked size: a client that unpacked all it had received at once
        // would hand out 64 MB here.
        EXPECT_LT(piece->size(), 8u << 20);
        all += *piece;
    }
    // Compared inside EXPECT_TRUE so that a failure prints the size and not two strings of 64 MB.
    EXPECT_TRUE(all == large) << all.size();
}

TEST_F(ClientTest, EndsWithItsContextWhereverItWaits) {
    // The first leaves the client waiting for headers, the second for the rest of a body: 9 bytes
    // are promised and 3 sent.
    const std::string_view beginnings[] = {"", "HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nabc"};
    for (auto beginning : beginnings) {
        Signal sent{0}, closed{0};
        RawServer server([&](RawConnection& connection) {
            connection.Request();
            connection.Send(beginning);
            sent.release();
            connection.WaitForEnd();
            closed.release();
        });
        // A context of its own below ctx: cancelling it must leave ctx usable for the deadline
        // check and the next round.
        base::Context request(ctx);
        std::jthread person([&] {
            // Cancelling only after the server has sent its part makes sure that the request is
            // under way by then.
            waitFor(sent);
            request.Cancel(base::Error("enough"));
        });
        EXPECT_EQ(readAll(request, client.Do(request, {.Url = server.Url()})), "error: enough");
        // Cancelling must also close the connection; that is what lets the server's WaitForEnd
        // return.
        EXPECT_TRUE(waitFor(closed));

        base::Context brief(ctx, 20ms);
        auto late = client.Do(brief, {.Url = server.Url()});
        // The deadline can strike before the headers or during the body, depending on the
        // beginning, so the error is taken from whichever step failed.
        auto failed = late ? ReadAll(brief, **late).error() : late.error();
        EXPECT_TRUE(failed.Is(base::ErrDeadline)) << failed.Text();
    }
}

TEST_F(ClientTest, EachWaitHasItsLimit) {
    RawServer silent([](RawConnection& connection) { connection.WaitForEnd(); });
    auto response = client.Do(ctx, {.Url = silent.Url(), .HeaderTimeout = 20ms});
    ASSERT_FALSE(response);
    EXPECT_TRUE(response.error().Is(ErrHeaderTimeout));
    // One error answers to both kinds, so callers may test for the narrow or the wide one.
    EXPECT_TRUE(response.error().Is(ErrNetwork));
    EXPECT_EQ(response.error().Text(), silent.Address() + ": timeout awaiting response headers");

    // Without a length the body lasts until the connection closes, so after "abc" the client has
    // to go on waiting.
    RawServer stopping([](RawConnection& connection) {
        connection.Request();
        connection.Send("HTTP/1.1 200 OK\r\n\r\nabc");
        connection.WaitForEnd();
    });
    // The generous limit for the headers leaves the 20 ms of silence as the one that runs out.
    response = client.Do(ctx, {.Url = stopping.Url(), .HeaderTimeout = 20s, .SilenceTimeout = 20ms});
    ASSERT_TRUE(response);
    EXPECT_EQ((*response)->Read(ctx).value(), "abc");
    EXPECT_TRUE((*response)->Read(ctx).error().Is(ErrSilence));

    // A copy, so the limit set below does not touch the fixture's client.
    Client hasty = client;
    // The headers must come in time, however busy the machine is.
    for (auto limit = 100ms; limit < test::Limit; limit *= 2) {
        // Timeout covers the body as well as the headers. It grows 100 ms, 200 ms, 400 ms until
        // the headers make it in time; the body then never ends, and the same limit has to stop
        // the read.
        hasty.Timeout = limit;
        response = hasty.Do(ctx, {.Url = stopping.Url()});
        if (response) break;
    }
    ASSERT_TRUE(response);
    EXPECT_TRUE(ReadAll(ctx, **response).error().Is(base::ErrDeadline));
}

TEST_F(ClientTest, TellsWhatWentWrong) {
    std::string closedPort;
    {
        // Opened and closed at once, to get a port where nobody listens any more.
        RawServer gone([](RawConnection&) {});
        closedPort = gone.Address();
    }
    auto refused = client.Do(ctx, {.Url = "http://me:secret@" + closedPort + "/?token=secret"});
    ASSERT_FALSE(refused);
    EXPECT_TRUE(refused.error().Is(ErrRefused));
    // The whole text is compared because neither the password nor the query of the address may
    // turn up in a message.
    EXPECT_EQ(refused.error().Text(), "connect to " + closedPort + ": connection refused");

    const auto longHeader = "HTTP/1.1 200 OK\r\nX: " + std::string(1 << 20, 'x') + "\r\n\r\n";
    const struct {
        std::string_view answer, want;
        bool reset;
    } cases[] = {
        {"", "closed without an answer: EOF", false},
        {"HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nabc", "unexpected EOF", false},
        {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n3\r\nabc\r\n", "unexpected EOF", false},
        {"HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nabc", "connection reset", true},
        {"this is no HTTP\r\n\r\n", "", false},
        {longHeader, "headers are too long", false},
    };
    for (const auto& c : cases) {
        RawServer server([&](RawConnection& connection) {
            // The request is read even where no answer follows: closing a socket with unread input
            // can reset the connection, and then the EOF cases would look like the reset one.
            connection.Request();
            connection.Send(c.answer);
            if (c.reset) connection.Reset();
        });
        auto text = get(server.Url());
        EXPECT_THAT(text, testing::StartsWith("error: " + server.Address() + ": ")) << c.answer;
        EXPECT_THAT(text, HasSubstr(c.want)) << c.answer;
    }
}

// The server may have carried out what it did not answer.
TEST_F(ClientTest, SendsNoChangeTwice) {
    for (std::string method : {"POST", "DELETE", "GET"}) {
        // Atomic because the repeated GET arrives on a second connection while the first may still
        // be finishing.
        std::atomic<int> seen = 0;
        RawServer server([&](RawConnection& connection) {
            if (connection.Request().empty()) return;
            connection.Answer("kept");
            // Takes the second request on the kept connection and then closes without a word, so
            // the client cannot know whether it was carried out.
            if (!connection.Request().empty()) ++seen;
        });
        EXPECT_EQ(get(server.Url()), "kept");
        auto response = client.Do(ctx, {.Method = method, .Url = server.Url()});
        // A GET may be repeated: it goes out on a new connection, whose first request is answered
        // with "kept". A repeated POST or DELETE would get the same answer, so the error shows
        // that there was no second attempt.
        EXPECT_EQ(readAll(ctx, response),
                  method == "GET"
                      ? "kept"
                      : "error: " + server.Address() + ": the connection closed without an answer: EOF");
        EXPECT_EQ(seen, 1);
    }
}

TEST_F(ClientTest, NoticesThatAKeptConnectionHasDied) {
    Signal closed{0};
    RawServer server([&](RawConnection& connection) {
        connection.Request();
        connection.Answer("x");
        // Closing comes before the signal, so the next round starts when the connection is already
        // dead. A POST must not be sent twice, so the client has to notice this before it sends.
        connection.Close();
        closed.release();
    });
    for (int round = 0; round < 3; round++) {
        EXPECT_EQ(readAll(ctx, client.Do(ctx, {.Method = "POST", .Url = server.Url(), .Body = "change"})), "x");
        EXPECT_TRUE(waitFor(closed));
    }
}

TEST_F(ClientTest, KeepsConnectionsForAWhile) {
    // Counts instead of flagging, as several connections may end before the test looks.
    std::counting_semaphore<> closed{0};
    RawServer server([&](RawConnection& connection) {
        while (!connection.Request().empty()) connection.Answer("x");
        closed.release();
    });
    auto ended = [&] { return closed.try_acquire_for(test::Limit); };
    // With 50 ms the pool's own thread closes the idle connection; no further request is needed to
    // set that off.
    client.Transport = NewTransport({.IdleTimeout = 50ms});
    EXPECT_EQ(get(server.Url()), "x");
    EXPECT_TRUE(ended());

    client.Transport = NewTransport();
    EXPECT_EQ(get(server.Url()) + get(server.Url()), "xx");
    // One connection from the first transport and one that both later requests shared.
    EXPECT_EQ(server.Connections(), 2);
    client.Transport->CloseIdleConnections();
    EXPECT_TRUE(ended());
    EXPECT_EQ(get(server.Url()), "x");
    // Letting go of the transport closes the connections it kept.
    client.Transport.reset();
    EXPECT_TRUE(ended());
}

TEST_F(ClientTest, ClosingIdleConnectionsLeavesBusyOnes) {
    Signal go{0};
    RawServer server([&](RawConnection& connection) {
        connection.Request();
        connection.Send("HTTP/1.1 200 OK\r\nContent-Length: 4\r\n\r\n");
        waitFor(go);
        connection.Send("done");
    });
    auto response = client.Do(ctx, {.Url = server.Url()});
    // A connection that is still carrying an answer is not among the pool's idle ones. Neither
    // closing those nor dropping the transport may cut it off, and the body is held back until
    // both have happened.
    client.Transport->CloseIdleConnections();
    client.Transport.reset();
    go.release();
    EXPECT_EQ(readAll(ctx, response), "done");
}

TEST_F(ClientTest, TellsHowFarTheRequestHasCome) {
    std::string events;
    Signal answer{0};
    RawServer server([&](RawConnection& connection) {
        while (!connection.Request().empty()) {
            waitFor(answer);
            connection.Answer("x");
        }
    });
    // No body, a small one, and 8 MB that need many writes: each must report its end exactly once.
    // "connected" is expected in every round, even though the server leaves its connection open
    // for the next.
    for (std::size_t size : {0u, 5u, 8u << 20}) {
        events.clear();
        auto response = client.Do(ctx, {.Method = "POST",
                                        .Url = server.Url(),
                                        .Body = std::string(size, 'x'),
                                        .Connected = [&] { events += "connected "; },
                                        .Written =
                                            [&] {
                                                events += "written ";
                                                // The server holds its answer back for this, so the
                                                // end of the request is reported while no answer has
                                                // come yet.
                                                answer.release();
                                            }});
        EXPECT_EQ(readAll(ctx, response), "x");
        EXPECT_EQ(events, "connected written ") << size;
    }
}

TEST_F(ClientTest, FollowsRedirects) {
    std::string last;
    auto serve = [&](RawConnection& connection) {
        for (auto request = connection.Request(); !request.empty(); request = connection.Request()) {
            last = request;
            // "/302/TARGET"
            const auto target =
                request.substr(request.find(' ') + 1, request.find(" HTTP") - request.find(' ') - 1);
            // "/302/..%2Fend" gives status 302 and Location "../end", which resolves against /302/
            // to "/end". That is too short to count as another redirect and is answered with
            // "end".
            if (target.size() > 5 && target[4] == '/')
                connection.Send("HTTP/1.1 " + target.substr(1, 3) + " x\r\nLocation: " +
                                *Unescape(target.substr(5)) + "\r\nContent-Length: 0\r\n\r\n");
            else
                connection.Answer("end");
        }
    };
    RawServer server(serve), other(serve);
    // POST turns into GET at 301, 302 and 303, while PUT does so only at 303. HEAD stays HEAD, and
    // 307 and 308 change nothing.
    const struct {
        std::string method;
        int status;
        std::string want;
    } cases[] = {
        {"POST", 301, "GET"}, {"POST", 302, "GET"},  {"PUT", 302, "PUT"},   {"POST", 303, "GET"},
        {"PUT", 303, "GET"},  {"HEAD", 303, "HEAD"}, {"POST", 307, "POST"}, {"POST", 308, "POST"},
    };
    for (const auto& c : cases) {
        const auto name = c.method + " " + std::to_string(c.status);
        auto response = client.Do(ctx, {.Method = c.method,
                                        .Url = server.Url("/" + std::to_string(c.status) + "/..%2Fend"),
                                        .Headers = {{"Content-Type", "a/b"}, {"Authorization", "me"}},
                                        .Body = c.method == "HEAD" ? "" : "body"});
        ASSERT_TRUE(response) << name;
        EXPECT_THAT(last, testing::StartsWith(c.want + " /end HTTP")) << name;
        EXPECT_THAT(last, HasSubstr("Authorization: me")) << name;
        // The body goes along only where the method is kept; HEAD had none to begin with.
        const bool keeps = c.want == c.method && c.method != "HEAD";
        EXPECT_EQ(last.ends_with("\r\n\r\nbody"), keeps) << name;
    }

    const Headers secrets{
        {"Authorization", "me"}, {"Cookie", "me"}, {"X-Kovo-Wenlo-Token", "me"}, {"User-Agent", "we"}};
    // The other server differs only in its port, and that is enough to count as another host.
    const auto away = server.Url("/302/" + EscapePath(other.Url("/x")));
    EXPECT_EQ(readAll(ctx, client.Do(ctx, {.Url = away, .Headers = secrets})), "end");
    EXPECT_THAT(last, HasSubstr("User-Agent: we"));
    // All three secrets have the value "me", so one search covers them, the token with a header
    // name of its own included.
    EXPECT_THAT(last, Not(HasSubstr(": me")));

    client.Redirects = Redirects::SameHost;
    EXPECT_EQ(get(server.Url("/302/%2Fx")), "end");
    EXPECT_THAT(get(away), HasSubstr("redirects to " + other.Url("")));
    client.Redirects = Redirects::Refuse;
    // Refusing is no error: the caller gets the 302 itself.
    EXPECT_EQ(client.Do(ctx, {.Url = away}).value()->Status, 302);

    client.Redirects = Redirects::Follow;
    RawServer endless([](RawConnection& connection) {
        while (!connection.Request().empty())
            connection.Send("HTTP/1.1 302 x\r\nLocation: /\r\nContent-Length: 0\r\n\r\n");
    });
    EXPECT_EQ(get(endless.Url()), "error: stopped after 10 redirects");
}

TEST_F(ClientTest, UsesTheProxyExceptForThisMachine) {
    RawServer proxy([](RawConnection& connection) {
        while (!connection.Request().empty()) connection.Answer("proxy");
    });
    RawServer direct([](RawConnection& connection) {
        while (!connection.Request().empty()) connection.Answer("direct");
    });
    // Keeps the colon, so it can be put straight after a host name.
    const auto port = direct.Address().substr(direct.Address().find(':'));
    for (std::string name : {"http_proxy", "HTTP_PROXY"}) {
        test::Variable set(name, proxy.Address());
        // Entries are separated by commas or spaces. other.test is excepted for port 81 only, so
        // the request to port 80 below still takes the proxy.
        test::Variable except("no_proxy", "*.inside.test,10.0.0.0/8 other.test:81");
        EXPECT_EQ(get("http://some.test/"), "proxy");
        EXPECT_EQ(get("http://other.test/"), "proxy");
        EXPECT_EQ(get("http://127.0.0.1" + port), "direct");
        EXPECT_EQ(get("http://localhost" + port), "direct");
        // Whether this spelling can be looked up depends on the system, so the check is just that
        // the proxy was not asked.
        EXPECT_NE(get("http://LocalHost." + port), "proxy");
    }
    {
        std::string seen;
        RawServer tunnel([&](RawConnection& connection) {
            seen = connection.Request();
            // Refusing the tunnel ends the attempt before any TLS, so the test needs no
            // certificate.
            connection.Send("HTTP/1.1 403 No\r\nContent-Length: 0\r\n\r\n");
        });
        test::Variable set("HTTPS_PROXY", "http://me:secret@" + tunnel.Address());
        EXPECT_THAT(get("https://some.test/"), testing::StartsWith("error: some.test: connect tunnel failed"));
        EXPECT_THAT(seen, testing::StartsWith("CONNECT some.test:443 HTTP/1.1\r\n"));
        EXPECT_THAT(seen, HasSubstr("Proxy-Authorization: Basic "));
    }
    test::Variable broken("http_proxy", "http://me:secret@[x/");
    // The message names the variable and not its value, which holds a password.
    EXPECT_EQ(get("http://some.test/"), "error: the address in http_proxy is not valid");
}

TEST_F(ClientTest, AsksElsewhereWhenTheSystemKnowsNoAddress) {
    RawServer server([](RawConnection& connection) {
        while (!connection.Request().empty()) connection.Answer("found");
    });
    test::SystemLookup lookup([](const std::string&) { return EAI_AGAIN; });
    const auto url = "http://some.test" + server.Address().substr(server.Address().find(':'));
    auto response = client.Do(ctx, {.Url = url});
    ASSERT_FALSE(response);
    EXPECT_TRUE(response.error().Is(ErrNoHost));
    EXPECT_EQ(response.error().Text(), "look up some.test: no such host");

    std::vector<IpAddress> answer{*IpAddress::Parse("::1"), *IpAddress::Parse("127.0.0.1")};
    std::vector<std::string> asked;
    client.Transport =
        NewTransport({.Lookup = [&](base::Context&, const std::string& host, const std::string& error) {
            asked.push_back(host + "; " + error);
            return answer;
        }});
    EXPECT_EQ(get(url) + get(url), "foundfound");
    // Asked once for two requests, and told the system's own error.
    EXPECT_THAT(asked, testing::ElementsAre("some.test; look up some.test: no such host"));
    // The lookup refers to this list, so from here on it finds nothing, and the system's error is
    // what the caller gets.
    answer.clear();
    EXPECT_EQ(get("http://else.test/"), "error: look up else.test: no such host");

    client.Transport =
        NewTransport({.Lookup = [&](base::Context& asking, const std::string&, const std::string&) {
            asking.Cancel();  // the person has had enough
            return answer;
        }});
    // The lookup also returned no address, but the cancellation has to win over "no such host".
    EXPECT_EQ(get("http://else.test/"), "error: cancelled");
}

TEST_F(ClientTest, DoesNotWaitForAHangingNameLookup) {
    std::promise<void> asked, release, ended;
    // The shared future keeps the lambda copyable, which a plain future would not.
    test::SystemLookup lookup([&, released = release.get_future().share()](const std::string&) {
        asked.set_value();
        released.wait();
        ended.set_value();
        return EAI_AGAIN;
    });
    base::Context request(ctx);
    std::jthread person([&] {
        // Cancels once the lookup is known to hang, not before it has begun.
        asked.get_future().wait();
        request.Cancel();
    });
    EXPECT_EQ(readAll(request, client.Do(request, {.Url = "http://some.test/"})), "error: cancelled");
    client.Transport.reset();  // does not wait either
    release.set_value();
    // The lookup still uses the promises above, so the test must not return before it has finished
    // with them.
    ended.get_future().wait();
}

}  // namespace
}  // namespace net
