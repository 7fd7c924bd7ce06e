/*
 * Starts real servers on free local ports and talks to them in raw bytes, so that framing, limits,
 * timeouts and threads are seen as a client sees them. Each test that needs a server starts its
 * own, mostly through serve(), with a handler that echoes or reports what happened to it. Local
 * variables that a handler captures are declared before the server, because they must outlive the
 * handler calls that it waits for when it closes.
 */
#include "net/server/server.h"

#include <gmock/gmock.h>
#include <sys/resource.h>

#include <atomic>
#include <future>
#include <list>
#include <thread>

#include "net/server/body_limit.h"
#include "net/server/router.h"
#include "net/url.h"
#include "testing/server.h"
#include "testing/sockets/wire.h"

namespace net {
namespace {

using namespace std::literals;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

std::unique_ptr<Server> serve(Handler handler, ServerOptions options = {}) {
    return std::move(
        Server::Serve(std::move(Listener::Open("127.0.0.1:0").value()), std::move(handler), options).value());
}

// An empty query and body leave their separators, so a plain GET of /c gives "GET /c" and two
// spaces.
void echo(Request& request, ResponseWriter& writer) {
    writer.Write(request.Method + " " + request.Path + " " + request.Query + " " + request.Body);
}

// Each of `fields` brings its own line end. The blank line is already included, so a body can
// simply be appended.
std::string get(std::string_view path, std::string_view fields = "") {
    return "GET " + std::string(path) + " HTTP/1.1\r\nHost: x\r\n" + std::string(fields) + "\r\n";
}

TEST(Server, AnswersManyRequestsOnOneConnection) {
    auto server = serve(echo);
    test::Wire client(server->Address());
    client.Send(get("/a?b=c"));
    auto first = client.ReadUntil("GET /a b=c ");
    EXPECT_THAT(first, StartsWith("HTTP/1.1 200 OK\r\n"));
    // "GET /a b=c " has 11 characters, counting the space before the empty body.
    EXPECT_THAT(first, HasSubstr("Content-Length: 11\r\n"));
    // The body is cut in two, and its second half arrives together with two further requests.
    client.Send("POST /b HTTP/1.1\r\nHost: x\r\nContent-Length: 5\r\n\r\nhel");
    client.Send("lo" + get("/c") + get("/d"));  // the next ones come before their turn
    EXPECT_THAT(client.ReadUntil("/b  hello"), StartsWith("HTTP/1.1 200 OK\r\n"));
    EXPECT_THAT(client.ReadUntil("GET /c  "), StartsWith("HTTP/1.1 200 OK\r\n"));
    // Closing only the sending side must not cost the client the answer to its last complete
    // request.
    client.EndSending();
    EXPECT_THAT(client.ReadAll(), EndsWith("GET /d  "));
}

TEST(Server, EndsTheThreadsOfARushWhenItIsOver) {
    constexpr int rush = 12;
    // Static, because a local class cannot use the test's automatic variables.
    static std::atomic<int> living;  // threads that have run the handler
    struct counted {
        counted() { living++; }
        ~counted() { living--; }
    };
    std::atomic<int> arrived = 0;
    auto server = serve([&](Request& request, ResponseWriter& writer) {
        // Made in a thread's first handler call and destroyed when the thread ends, so `living`
        // counts threads and not calls.
        thread_local const counted thread;
        arrived++;
        // No handler goes on before all 12 have arrived, which forces the server to run them on 12
        // threads at once.
        EXPECT_TRUE(test::Eventually([&] { return arrived >= rush; }));
        echo(request, writer);
    });
    std::list<test::Wire> clients;
    for (int i = 0; i < rush; i++) clients.emplace_back(server->Address()).Send(get("/a"));
    for (auto& client : clients) EXPECT_THAT(client.ReadUntil("GET /a"), StartsWith("HTTP/1.1 200"));

    // Twelve are fewer than the spared threads, so they do not end at once but are dismissed one
    // after the other once the time for spares is over.
    EXPECT_TRUE(test::Eventually([&] { return living <= 2; })) << living;
    // The threads that rest must still notice and answer a new request.
    clients.front().Send(get("/b"));
    EXPECT_THAT(clients.front().ReadUntil("GET /b"), HasSubstr("HTTP/1.1 200"));
}

TEST(Server, AnswersInTurnHoweverTheRequestsArrive) {
    std::atomic<int> atOnce = 0;
    auto server = serve([&](Request& request, ResponseWriter& writer) {
        // Fails if two requests of the same connection are ever handled at the same time.
        EXPECT_EQ(++atOnce, 1);
        writer.Write("answer to " + request.Path);
        atOnce--;
    });
    test::Wire client(server->Address());
    constexpr int count = 20'000;
    // Sends from a thread of its own while the test reads; otherwise unread answers could fill the
    // buffers and block both sides.
    std::jthread sender([&] {
        for (int i = 0; i < count; i++) client.Send(get("/" + std::to_string(i)));
    });
    for (int i = 0; i < count; i++) {
        client.ReadUntil("\r\n\r\n");
        const auto body = "answer to /" + std::to_string(i);
        // Right after the blank line only this body may follow, so a swapped or mixed answer shows
        // at its first byte.
        ASSERT_EQ(client.ReadUntil(body), body);
    }
}

TEST(Server, FramesTheAnswerAsTheClientCanReadIt) {
    auto server = serve([](Request& request, ResponseWriter& writer) {
        if (request.Path == "/empty") return writer.Status(204);
        if (request.Path == "/exact") writer.Headers().Set("Content-Length", "10");
        writer.Write("hello");
        // Flushing before the end means the length is not yet known: HTTP/1.1 gets chunks, and
        // HTTP/1.0 can tell the end only by the close. With its own Content-Length, /exact needs
        // neither.
        if (request.Path != "/short") (void)writer.Flush();
        writer.Write("world");
    });
    const struct {
        std::string_view request, fields, body;
    } cases[] = {
        {"GET /short HTTP/1.1", "Content-Length: 10\r\nConnection: close\r\n", "helloworld"},
        {"GET /long HTTP/1.1", "Transfer-Encoding: chunked\r\nConnection: close\r\n",
         "5\r\nhello\r\n5\r\nworld\r\n0\r\n\r\n"},
        {"GET /exact HTTP/1.1", "Content-Length: 10\r\nConnection: close\r\n", "helloworld"},
        {"GET /long HTTP/1.0", "Connection: close\r\n", "helloworld"},
        {"HEAD /short HTTP/1.1", "Content-Length: 10\r\nConnection: close\r\n", ""},
        {"HEAD /long HTTP/1.1", "Connection: close\r\n", ""},
        {"GET /empty HTTP/1.1", "Connection: close\r\n", ""},
    };
    for (const auto& c : cases) {
        test::Wire client(server->Address());
        client.Send(std::string(c.request) + "\r\nHost: x\r\nConnection: close\r\n\r\n");
        auto answer = client.ReadAll();
        // Skips everything through the Date line, whose value changes; 5 is the length of "GMT"
        // with its line end. The rest must match exactly, which also shows that HEAD and 204
        // answers carry no body.
        auto afterDate = answer.substr(answer.find("GMT\r\n") + 5);
        EXPECT_EQ(afterDate, std::string(c.fields) + "\r\n" + std::string(c.body)) << c.request;
    }
}

TEST(Server, RefusesWhatItCannotTake) {
    auto server = serve(echo, {.MaxBody = 1000, .MaxHeader = 2000});
    // What is appended to this is the chunked body. Chunk sizes are hexadecimal: "5000" announces
    // 20480 bytes, well over the 1000 allowed.
    const auto chunked = get("/", "Transfer-Encoding: chunked\r\n");
    const struct {
        std::string request;
        std::string_view status;
    } cases[] = {
        {"\x16\x03\x01 hello\r\n\r\n", "400 Bad Request"},
        {get("/", "X: " + std::string(3000, 'x') + "\r\n"), "431 "},
        {"POST / HTTP/1.1\r\nHost: x\r\nContent-Length: 50000000\r\n\r\n" + std::string(50'000'000, 'x'),
         "413 "},
        {chunked + "5000\r\n" + std::string(0x5000, 'x') + "\r\n0\r\n\r\n", "413 "},
        {chunked + std::string(3000, 'a'), "431 "},
        {chunked + "1;" + std::string(3000, 'a') + "\r\nx\r\n0\r\n\r\n", "431 "},
        {chunked + "0\r\nX: " + std::string(70'000, 'a') + "\r\n\r\n", "431 "},
        {get("/", "Transfer-Encoding: gzip\r\n") + get("/smuggled"), "400 "},
        {get("/", "Transfer-Encoding: gzip, chunked\r\n") + "0\r\n\r\n", "400 "},
        {get("/", "Transfer-Encoding: gzip\r\nTransfer-Encoding: chunked\r\n") + "0\r\n\r\n", "400 "},
        {"POST / HTTP/1.0\r\nTransfer-Encoding: chunked\r\n\r\n0\r\n\r\n", "400 "},
        {"GET / HTTP/1.1\r\n\r\n", "400 "},
        {get("/", "Host: y\r\n"), "400 "},
        {"POST / HTTP/1.1\r\nContent-Length: -1\r\n\r\n", "400 "},
    };
    for (const auto& c : cases) {
        test::Wire client(server->Address());
        client.Send(c.request);  // also a client that does not look before it has sent everything
        client.EndSending();
        // No 200 may follow the refusal either: the bytes behind a refused request, such as the
        // one for /smuggled, must not be answered as a request of their own.
        EXPECT_THAT(client.ReadAll(),
                    testing::AllOf(StartsWith("HTTP/1.1 " + std::string(c.status)), Not(HasSubstr("200 OK"))))
            << c.request.substr(0, 60);
    }
}

TEST(Server, TakesAsMuchBodyAsTheHeadEarns) {
    // The limit depends on the request's own headers: 5 bytes with the field Friend, otherwise 2.
    const auto limit = [](const Headers& head) { return head.Has("Friend") ? 5u : 2u; };
    const auto server = ServeWithBodyLimit(Listener::Open("127.0.0.1:0").value(), echo, limit).value();
    // An announced length over the limit is refused from the head alone, even where the client
    // waits for permission. Chunks announce no total, so that request is refused only when 2 and 1
    // add up to 3.
    const struct {
        std::string rest, status;
    } cases[] = {
        {"Content-Length: 2\r\n\r\nab", "200"},
        {"Content-Length: 3\r\n\r\n", "413"},
        {"Content-Length: 3\r\nExpect: 100-continue\r\n\r\n", "413"},
        {"Transfer-Encoding: chunked\r\n\r\n2\r\nab\r\n1\r\n", "413"},
        {"Friend: yes\r\nContent-Length: 5\r\n\r\nabcde", "200"},
        {"Friend: yes\r\nTransfer-Encoding: chunked\r\n\r\n5\r\nabcde\r\n0\r\n\r\n", "200"},
    };
    for (const auto& c : cases) {
        test::Wire client(server->Address());
        client.Send("POST / HTTP/1.1\r\nHost: x\r\n" + c.rest);
        EXPECT_THAT(client.ReadUntil("\r\n\r\n"), StartsWith("HTTP/1.1 " + c.status)) << c.rest;
    }
}

TEST(Server, ReadsChunksButTakesNoHeaderFromTheirTrailer) {
    auto server = serve(
        [](Request& request, ResponseWriter& writer) {
            // Tells the size of the body and whether Token, which is sent only in the trailer, got
            // among the headers.
            writer.Write(std::to_string(request.Body.size()) +
                         (request.Headers.Has("Token") ? " let in" : " out"));
        },
        {.MaxHeader = 100'000});
    // The capital letter is deliberate: the name of the coding is compared without regard to case.
    const auto chunked = get("/", "Transfer-Encoding: Chunked\r\n");
    test::Wire client(server->Address());
    client.Send(chunked + "30000\r\n" + std::string(0x30000, 'x') + "\r\n2;a=b\r\nxx\r\n0\r\nToken: 1\r\n\r\n");
    // 0x30000 is 196608, and the second chunk adds 2. Its extension ";a=b" must not count as body.
    EXPECT_THAT(client.ReadUntil("196610 out"), EndsWith("196610 out"));

    // Within our limit, and more than the parser can keep.
    client.Send(chunked + "0\r\nX: " + std::string(70'000, 'a') + "\r\n\r\n");
    EXPECT_THAT(client.ReadAll(), StartsWith("HTTP/1.1 431 "));
}

TEST(Server, DoesNotListenForeverToAClientItRefused) {
    auto server = serve(echo, {.MaxBody = 1000});
    test::Wire client(server->Address());
    client.Send("POST / HTTP/1.1\r\nContent-Length: 1000000000000\r\n\r\n");
    const std::string piece(1 << 20, 'x');
    // Ends only when sending fails, so a server that went on reading the announced 10^12 bytes
    // would keep the test here.
    while (client.Send(piece)) {
    }
    server->Close();
}

TEST(Server, PermitsABodyThatWaitsForIt) {
    auto server = serve(echo);
    test::Wire client(server->Address());
    client.Send("POST /b HTTP/1.1\r\nHost: x\r\nExpect: 100-continue\r\nContent-Length: 2\r\n\r\n");
    // The body is not sent before this arrives; a server that silently waited for it would leave
    // both sides waiting.
    EXPECT_EQ(client.ReadUntil("\r\n\r\n"), "HTTP/1.1 100 Continue\r\n\r\n");
    client.Send("ok");
    EXPECT_THAT(client.ReadUntil("POST /b  ok"), StartsWith("HTTP/1.1 200 OK\r\n"));
}

TEST(Server, TellsTheHandlerThatTheClientLeft) {
    std::promise<base::Error> why;
    auto server = serve([&](Request& request, ResponseWriter& writer) {
        (void)writer.Flush();
        // Returns early with an error once the context ends. Sleeping through the whole limit
        // means that the handler was never told.
        auto end = request.Ctx.Sleep(test::Limit);
        why.set_value(end ? base::Error("nobody told") : end.error());
    });
    test::Wire client(server->Address());
    client.Send(get("/"));
    // The flushed head proves that the handler is running before the client closes.
    client.ReadUntil("\r\n\r\n");
    client.Close();
    EXPECT_TRUE(why.get_future().get().Is(ErrClientGone));
}

TEST(Server, BreaksOffWhenAHandlerThrows) {
    auto server = serve([&](Request& request, ResponseWriter& writer) {
        writer.Headers().Set("X-Secret", "half an answer");
        writer.Write("some");
        // Without a flush nothing has been sent, so the whole answer can still become a 500. After
        // it, the status is out and the server can only break off.
        if (request.Path == "/late") (void)writer.Flush();
        throw std::runtime_error("broken");
    });
    test::Wire early(server->Address()), late(server->Address());
    early.Send(get("/early"));
    auto answer = early.ReadUntil("Internal Server Error\r\n");
    EXPECT_THAT(answer, StartsWith("HTTP/1.1 500 "));
    // What the handler had gathered before it threw must not reach the client.
    EXPECT_THAT(early.ReadAll(), AllOf(HasSubstr("Connection: close\r\n"), Not(HasSubstr("some"))));
    late.Send(get("/late"));
    EXPECT_THAT(late.ReadAll(), EndsWith("4\r\nsome\r\n"));  // the last chunk is missing
}

TEST(Server, KeepsForeignTextOutOfTheAnswersStructure) {
    auto server = serve([&](Request&, ResponseWriter& writer) {
        writer.Headers().Set("Location", "/x\r\nSet-Cookie: a=b\r\n\r\n<p>");
        writer.Headers().Set("Bad\r\nName", "x");
    });
    test::Wire client(server->Address());
    client.Send(get("/", "Connection: close\r\n"));
    auto answer = client.ReadAll();
    // Each CR and LF in a value becomes a space, so the text stays within its own field. A field
    // whose name contains them is left out altogether.
    EXPECT_THAT(answer, HasSubstr("\r\nLocation: /x  Set-Cookie: a=b    <p>\r\n"));
    EXPECT_THAT(answer, Not(HasSubstr("Name")));
}

TEST(Server, GivesUpOnAClientThatNeverReads) {
    std::promise<bool> failed;
    auto server = serve(
        [&](Request& request, ResponseWriter& writer) {
            const std::string piece(1 << 20, 'x');
            base::Result<> sent;
            // A gigabyte is far more than the socket buffers take, so some Flush has to wait for
            // the client and then time out. The loop stops at the first failure.
            for (int i = 0; i < 1000 && sent; i++) {
                writer.Write(piece);
                sent = writer.Flush();
            }
            // Both ways of learning it must agree: the error from Flush and the cancelled context.
            failed.set_value(!sent && sent.error().Is(ErrClientGone) && request.Ctx.Cancelled());
        },
        {.WriteTimeout = 1s});
    test::Wire client(server->Address());
    client.Send(get("/"));
    EXPECT_TRUE(failed.get_future().get());
}

TEST(Server, EndsConnectionsOnWhichNothingArrives) {
    auto server = serve(echo, {.IdleTimeout = 1s});
    // Three states in which a request is due: nothing sent yet, a request line cut short, and the
    // pause after an answer. Each connection must be closed without another byte.
    test::Wire silent(server->Address()), halfway(server->Address()), between(server->Address());
    halfway.Send("GET / HT");
    between.Send(get("/"));
    between.ReadUntil("GET /  ");
    EXPECT_EQ(silent.ReadAll(), "");
    EXPECT_EQ(halfway.ReadAll(), "");
    EXPECT_EQ(between.ReadAll(), "");
}

TEST(Server, CloseEndsEverythingAndWaitsForTheHandlers) {
    std::atomic<int> running = 0, ended = 0;
    auto server = serve([&](Request& request, ResponseWriter& writer) {
        if (request.Path == "/stuck") {  // in the middle of sending
            running++;
            // The client does not read, so Flush soon blocks; Close has to wake it there and make
            // it fail.
            while (true) {
                writer.Write(std::string(1 << 20, 'x'));
                if (!writer.Flush()) break;
            }
        } else {
            (void)writer.Flush();
            // Counted after the flush, so these handlers are at or just before their sleep when
            // Close comes.
            running++;
            auto end = request.Ctx.Sleep(test::Limit);
            EXPECT_TRUE(!end && end.error().Is(ErrServerClosed));
        }
        ended++;
    });
    std::vector<std::unique_ptr<test::Wire>> clients;
    for (int i = 0; i < 100; i++) {
        clients.push_back(std::make_unique<test::Wire>(server->Address()));
        clients.back()->Send(get(i == 0 ? "/stuck" : "/"));
    }
    test::Wire idle(server->Address());
    // Close must find all 100 handlers running, not requests that are still on their way.
    ASSERT_TRUE(test::Eventually([&] { return running == 100; }));
    server->Close();
    // Checked without waiting: Close itself may return only after the last handler has ended.
    EXPECT_EQ(ended, 100);
    for (auto& client : clients) client->ReadAll();
    EXPECT_EQ(idle.ReadAll(), "");
    // The port must be free again as soon as Close has returned.
    EXPECT_TRUE(Listener::Open(server->Address()));
}

TEST(Server, GoesOnAfterItRanOutOfDescriptors) {
    auto server = serve(echo);
    // `late` is constructed now and connected later, because no new descriptor can be had once the
    // limit is down.
    test::Wire first(server->Address()), late;
    first.Send(get("/"));
    first.ReadUntil("GET /  ");

    rlimit before{};
    getrlimit(RLIMIT_NOFILE, &before);
    // The limit is one above the highest number a new descriptor may get. 0 to 2 are normally
    // taken, so opening any fails, while those already open go on working.
    const rlimit none{3, before.rlim_max};
    ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &none), 0);
    // The system completes the connection without the server's accept, so it sits in the queue.
    late.Connect(server->Address());
    late.Send(get("/late"));
    first.Send(get("/again"));  // answered after the server has tried to accept the other one
    EXPECT_THAT(first.ReadUntil("GET /again  "), StartsWith("HTTP/1.1 200"));
    // Nothing new arrives at the listener after this, so only the server's own retry can get
    // `late` accepted.
    setrlimit(RLIMIT_NOFILE, &before);
    EXPECT_THAT(late.ReadUntil("GET /late  "), StartsWith("HTTP/1.1 200"));
}

TEST(Listener, SaysWhereItIsAndWhyItIsNot) {
    auto first = Listener::Open("localhost:0");
    ASSERT_TRUE(first) << first.error().Text();
    // The name has become a number, and port 0 the port that was really assigned.
    EXPECT_EQ(first->Address(), "127.0.0.1:" + std::to_string(first->Port()));
    auto second = Listener::Open(first->Address());
    ASSERT_FALSE(second);
    EXPECT_TRUE(second.error().Is(ErrAddressInUse));
    EXPECT_EQ(second.error().Text(), "listen on " + first->Address() + ": bind: address already in use");
    // Without a port, or with one that is not a number, an address is refused.
    EXPECT_FALSE(Listener::Open("127.0.0.1"));
    EXPECT_FALSE(Listener::Open("127.0.0.1:x1"));
    EXPECT_TRUE(Listener::Open(":0"));
}

}  // namespace
}  // namespace net
