/*
 * Tests WebSockets over real connections to a server that echoes messages. Most tests use the
 * library's own client, so both sides of the code run against each other; the last one writes raw
 * frames to reach what that client would not send. The server's handler loops until reading fails
 * and passes the error of the first finished connection to the test through a promise.
 */
#include "net/server/websocket.h"

#include <gmock/gmock.h>

#include <future>
#include <thread>

#include "net/server/server.h"
#include "testing/server.h"
#include "testing/sockets/wire.h"

namespace net {
namespace {

using namespace std::literals;
using testing::HasSubstr;

// A server that gives back what it gets, until its client leaves.
class WebSockets : public testing::Test {
protected:
    std::unique_ptr<WebSocket> connect(WebSocketOptions options = {}) {
        return std::move(
            Connect(ctx, "ws://" + server.Address() + "/echo?x=1", {{"Cookie", "token=1"}}, options).value());
    }

    base::Context ctx;
    std::promise<base::Error> end;  // how the server's side saw the first connection end
    std::once_flag once;
    // Declared last and so destroyed first, before the promise and the flag that its handler uses.
    test::ScriptedServer server;

    WebSockets() {
        server.On("GET", "/echo", [this](Request& request, ResponseWriter& writer) {
            // Far below the client's default of 16 MiB, so the server is the one to refuse a big
            // message.
            auto socket = writer.Upgrade({.MaxMessage = 1 << 20});
            if (!socket) {
                writer.Status(400);
                return writer.Write(socket.error().Text());
            }
            auto got = (*socket)->Read(request.Ctx);
            for (; got; got = (*socket)->Read(request.Ctx)) {
                // The Write that follows fails, which is ignored, and the next Read reports the
                // end and leaves the loop.
                if (got->Data == "bye") (*socket)->Close({4000, "as you say"});
                (void)(*socket)->Write(request.Ctx, got->Data, got->Binary);
            }
            // A promise takes only one value, and a test may open several connections.
            std::call_once(once, [&] { end.set_value(got.error()); });
        });
    }
};

TEST_F(WebSockets, CarryMessagesOfEverySize) {
    auto socket = connect();
    // The sizes lie around the changes in how a length is written, after 125 and after 65535, and
    // end with exactly the server's limit. Even sizes go as binary and odd ones as text.
    for (std::size_t size : {0, 1, 125, 126, 127, 128, 65535, 65536, 1 << 20}) {
        const std::string data(size, 'x');
        const bool binary = size % 2 == 0;
        ASSERT_TRUE(socket->Write(ctx, data, binary)) << size;
        auto back = socket->Read(ctx);
        ASSERT_TRUE(back) << size << back.error().Text();
        EXPECT_TRUE(back->Data == data && back->Binary == binary) << size;
    }
    EXPECT_EQ(server.WaitFor("/echo").Headers.Get("Cookie"), "token=1");
}

TEST_F(WebSockets, TellEachOtherWhyTheyEnd) {
    auto socket = connect();
    socket->Close({4001, "enough"});
    auto seen = end.get_future().get();
    ASSERT_TRUE(seen.As<CloseReason>());
    EXPECT_EQ(seen.Text(), "the WebSocket was closed (4001): enough");
    EXPECT_FALSE(socket->Write(ctx, "late"));

    // Now the server closes. This second connection no longer touches the promise, which already
    // has its value.
    auto other = connect();
    ASSERT_TRUE(other->Write(ctx, "bye"));
    EXPECT_EQ(other->Read(ctx).error().Text(), "the WebSocket was closed (4000): as you say");
}

TEST_F(WebSockets, RefuseWhatIsTooBig) {
    auto socket = connect();
    // One byte over the limit. The Write still succeeds, as MaxMessage bounds only what an end
    // reads, and the refusing server keeps reading what is under way.
    ASSERT_TRUE(socket->Write(ctx, std::string((1 << 20) + 1, 'x')));
    auto answer = socket->Read(ctx);
    ASSERT_FALSE(answer);
    ASSERT_TRUE(answer.error().As<CloseReason>());
    EXPECT_EQ(answer.error().As<CloseReason>()->Code, 1009);
}

TEST_F(WebSockets, AnswerPingsWhileSomebodyReads) {
    auto socket = connect();
    // This Read gets no message; it is there to take the pongs, and fails once the socket is
    // closed.
    std::thread reader([&] { EXPECT_FALSE(socket->Read(ctx)); });
    EXPECT_TRUE(socket->Ping(ctx));
    EXPECT_TRUE(socket->Ping(ctx));
    socket->Close();
    reader.join();
    EXPECT_FALSE(socket->Ping(ctx));
}

TEST_F(WebSockets, StopWaitingWhenTheContextEnds) {
    auto socket = connect();
    base::Context reading(ctx), soon(ctx, 10ms);
    // The pong stays unread, so Ping runs into its deadline. The connection survives that and is
    // used by the Read below.
    EXPECT_TRUE(socket->Ping(soon).error().Is(base::ErrDeadline));  // nobody reads here
    std::thread canceller([&] { reading.Cancel(base::Error("enough")); });
    // The caller gets the context's own error, whether it is cancelled before or during the Read.
    EXPECT_EQ(socket->Read(reading).error().Text(), "enough");
    canceller.join();
    // The client left without a goodbye, which the server's side sees as 1006.
    EXPECT_EQ(end.get_future().get().As<CloseReason>()->Code, 1006);
}

TEST_F(WebSockets, SayWhyThereIsNoConnection) {
    EXPECT_THAT(Connect(ctx, "ws://127.0.0.1:1/").error().Text(), HasSubstr("connection refused"));
    // No connection can go to all, which the system says at once.
    EXPECT_THAT(Connect(ctx, "ws://127.255.255.255:1/").error().Text(), HasSubstr(": connect: "));
    // Comes last because it ends the context that the whole fixture shares.
    ctx.Cancel(base::Error("enough"));
    EXPECT_EQ(Connect(ctx, "ws://127.0.0.1:1/").error().Text(), "connect to 127.0.0.1:1: enough");
}

// Frames by hand, as other clients send them.
TEST_F(WebSockets, FollowTheProtocol) {
    const std::string question =
        "GET /echo HTTP/1.1\r\nHost: x\r\nConnection: keep-alive, Upgrade\r\nUpgrade: WebSocket\r\n"
        "Sec-WebSocket-Version: 13\r\nSec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n\r\n";
    // The suffix makes a std::string that keeps its NUL bytes; from a plain literal they would end
    // the text.
    const auto key = "\0\0\0\0"s;
    // In the first case 01 starts a text of 3 bytes, 89 is a ping, and 80 ends the text with 2
    // more; the pong comes back before the joined message. Where an answer gives a length, it
    // counts the code and our words: 0x21 is 33, for 2 bytes of code 1002 and the 31 of "a goodbye
    // without a proper code". Changing those words changes the expected bytes.
    const struct {
        std::string name, frames, answer;
    } cases[] = {
        {"a message in pieces with a ping within",
         "\x01\x83"s + key + "abc\x89\x81" + key + "!\x80\x82" + key + "de", "\x8a\x01!\x81\x05"s + "abcde"},
        {"an unmasked frame", "\x81\x01x"s, "\x88"},
        {"a continuation of nothing", "\x80\x81"s + key + "x", "\x88"},
        {"a message that is no text", "\x81\x81"s + key + "\xff", "\x88"},
        {"an unknown kind", "\x83\x81"s + key + "x", "\x88"},
        {"a reserved bit", "\xc1\x81"s + key + "x", "\x88"},
        {"a goodbye without a reason", "\x88\x80"s + key, "\x88\0"s},
        {"a goodbye of one byte", "\x88\x81"s + key + "\x03", "\x88\x21\x03\xea"},
        {"a goodbye with the code 1005", "\x88\x82"s + key + "\x03\xed", "\x88\x21\x03\xea"},
        {"a goodbye that is no text", "\x88\x83"s + key + "\x03\xe8\xff", "\x88\x17\x03\xef"},
    };
    for (const auto& c : cases) {
        test::Wire client(server.Address());
        // Request and frames go out together, so the server may receive frames before it has
        // agreed.
        client.Send(question + c.frames);
        EXPECT_THAT(client.ReadUntil("\r\n\r\n"),
                    HasSubstr("Sec-WebSocket-Accept: s3pPLMBiTxaQ9kYGzzhZRbK+xOo=\r\n"));
        // Equality also proves that nothing came before the expected bytes.
        EXPECT_EQ(client.ReadUntil(c.answer), c.answer) << c.name;
    }
    test::Wire client(server.Address());
    // Without the upgrade fields Upgrade fails before it changes the answer, so the handler can
    // still send its error as an ordinary one.
    client.Send("GET /echo HTTP/1.1\r\nHost: x\r\nConnection: close\r\n\r\n");
    EXPECT_THAT(client.ReadAll(), HasSubstr("not a request for a WebSocket"));
}

}  // namespace
}  // namespace net
