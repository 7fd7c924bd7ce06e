/*
 * Runs real clients against scripted HTTP servers on this machine and checks both what the caller
 * gets back and what the server saw. The fixture builds a client for either transport; for the
 * older one, and for streams that a test keeps open, the `outgoing` queue feeds the server's side.
 * Tests replace the handler of a path or a method midway to change how the server behaves. Most
 * waits are bounded by `ctx`, so a hang shows up as a failure.
 */
#include "mcp/wire/http.h"

#include <gmock/gmock.h>

#include <atomic>

#include "mcp/wire/client.h"
#include "mcp/wire/endpoint.h"
#include "testing/outcome.h"
#include "testing/tool_server.h"

namespace mcp {
namespace {

using namespace std::chrono_literals;
using test::Failure;
using testing::EndsWith;
using testing::HasSubstr;

TEST(Endpoint, IsEncryptedOrOnThisMachine) {
    // The second has spaces around it and a scheme in capitals, and both are tolerated.
    for (const auto* good :
         {"https://a.example/x", " HTTP://localhost:1 ", "http://127.9.9.9", "http://[::1]:8/"})
        EXPECT_EQ(Failure(ValidateEndpoint(good)), "") << good;
    // A host in capitals, a name that merely begins like a loopback address, and a private address
    // of another machine all count as remote.
    for (const auto* clear :
         {"http://a.example", "http://LOCALHOST", "http://127.0.0.1.a.example", "http://10.0.0.1"})
        EXPECT_THAT(Failure(ValidateEndpoint(clear)), HasSubstr(" uses plaintext http to a non-loopback host"))
            << clear;
    EXPECT_EQ(Failure(ValidateEndpoint("file:///etc")), R"(mcp: unsupported URL scheme "file")");
    EXPECT_THAT(Failure(ValidateEndpoint("https://a b")),
                HasSubstr(R"(mcp: "https://a b" is not a valid URL: )"));
}

class HttpTest : public testing::Test {
protected:
    Client Streamable(const std::string& path = "/mcp") {
        // The leading space shows that the transport trims its address just as ValidateEndpoint
        // does.
        return {"remote", NewStreamableTransport(" " + server.Http.Url() + path, {{"X-Key", "k"}}).value()};
    }
    // A server of the older kind, which announces this address and then says what is put into `outgoing`.
    Client Older(const std::string& announced) {
        // Captures `announced` by value, because the handler runs after Older's argument may be
        // gone.
        server.Http.On("GET", "/sse", [=, this](net::Request& request, net::ResponseWriter& writer) {
            test::SendEvent(writer, announced, "endpoint");
            // An answer to call 1 under a foreign event name: if the client took it, the first
            // call would get 7 and not the real result.
            test::SendEvent(writer, test::RpcAnswer("1", "7"), "other");
            while (const auto message = outgoing.Pop(request.Ctx)) test::SendEvent(writer, *message);
        });
        return {"older", NewSSETransport(ctx, server.Http.Url() + "/sse", {{"X-Key", "k"}}).value()};
    }
    void Redirect(const std::string& path, const std::string& to) {
        // Status 307 keeps the method and the body, so the redirected request is still the same
        // POST.
        server.Http.Answer("POST", path, 307, "", {{"Location", to}});
    }

    // Has no time limit, so that a test can derive a context that outlasts `ctx`.
    base::Context root;
    base::Context ctx{root, test::Limit};
    // Declared before the server and thus destroyed after it, since the server's handlers read
    // from this queue.
    base::Queue<std::string> outgoing{8};
    test::ToolServer server;
};

TEST_F(HttpTest, KeepsTheSessionAndTheAgreedVersion) {
    server.Answer("initialize", R"({"protocolVersion":"2025-03-26"})");
    auto client = Streamable();
    ASSERT_EQ(Failure(client.Initialize(ctx)), "");
    client.Close();

    auto seen = server.Http.Requests();
    // The client also opens a listening stream by GET, whose place among the requests is not what
    // this test is about.
    std::erase_if(seen, [](const auto& request) { return request.Method == "GET"; });
    // The initialize call, the notification that follows it, and the DELETE with which Close ends
    // the session.
    ASSERT_EQ(seen.size(), 3u);
    // Before anything is agreed the newest version is announced; the next request already carries
    // the one that the server chose.
    EXPECT_EQ(seen[0].Headers.Get("MCP-Protocol-Version"), "2025-06-18");
    EXPECT_EQ(seen[0].Headers.Get("Accept"), "application/json, text/event-stream");
    EXPECT_FALSE(seen[0].Headers.Has("Mcp-Session-Id"));
    EXPECT_EQ(seen[1].Headers.Get("MCP-Protocol-Version"), "2025-03-26");
    EXPECT_EQ(seen[2].Method, "DELETE");
    EXPECT_EQ(seen[2].Headers.Get("Mcp-Session-Id"), seen[1].Headers.Get("Mcp-Session-Id"));
    EXPECT_EQ(seen[2].Headers.Get("X-Key"), "k");
}

TEST_F(HttpTest, ALostSessionIsNotTriedAgain) {
    auto client = Streamable();
    ASSERT_TRUE(client.Initialize(ctx));
    server.ForgetSession();
    EXPECT_EQ(Failure(client.Ping(ctx)), "mcp error -32001: the server session expired");
    EXPECT_TRUE(client.Ping(ctx).error().Is(ErrSessionExpired));
    client.Close();
    // Two for the handshake and one for the first ping. The second ping failed without reaching
    // the server.
    EXPECT_EQ(std::ranges::count(server.Http.Requests(), "POST", &test::SeenRequest::Method), 3);
}

TEST_F(HttpTest, ASessionThatIsRefusedInOtherWordsIsLostToo) {
    auto client = Streamable();
    ASSERT_TRUE(client.Initialize(ctx));
    // Neither the status nor the body is the usual sign of a lost session; it is recognised by the
    // mention of a session while the client holds one.
    server.Http.Answer("POST", "/mcp", 400,
                       R"({"error":{"message":"Bad Request: No valid session ID"},"id":null})");
    EXPECT_TRUE(client.Ping(ctx).error().Is(ErrSessionExpired));
    auto other = Streamable();
    server.Http.Answer("POST", "/mcp", 400, "no session here");
    EXPECT_FALSE(other.Ping(ctx).error().Is(ErrSessionExpired));  // it never had one
}

TEST_F(HttpTest, HearsWhatTheServerAsksByItself) {
    std::atomic isUp = false;
    server.Http.On("GET", "/mcp", [&](net::Request& request, net::ResponseWriter& writer) {
        // The first attempt is turned away with 503, so the request below arrives only if the
        // client tries again.
        if (!isUp.exchange(true)) return writer.Status(503);
        while (const auto message = outgoing.Pop(request.Ctx)) test::SendEvent(writer, *message);
    });
    auto client = Streamable();
    ASSERT_TRUE(client.Initialize(ctx));
    outgoing.TryPush(R"({"id":"q","method":"ping"})");
    EXPECT_TRUE(test::Eventually([&] {
        // The reply travels as a POST of its own, with the server's id "q" kept as a string.
        return std::ranges::count(server.Http.Requests(), R"({"jsonrpc":"2.0","id":"q","result":{}})",
                                  &test::SeenRequest::Body) == 1;
    }));
    client.Close();
}

TEST_F(HttpTest, MakesNoCallBeforeTheServerCanAsk) {
    std::atomic canAsk = false;
    server.Http.On("GET", "/mcp", [&](net::Request& request, net::ResponseWriter& writer) {
        // Becomes true only if the client is still waiting after 100 ms. Had Initialize returned
        // without the server's response to the GET, the check at the end would find it false.
        canAsk = request.Ctx.Sleep(100ms).has_value();
        writer.Status(405);
    });
    auto client = Streamable();
    ASSERT_TRUE(client.Initialize(ctx));
    EXPECT_TRUE(canAsk);
}

TEST_F(HttpTest, AnAnswerCountsBeforeItsStreamEndsAndWhatFollowsItToo) {
    server.On("ping", [&](const std::string& id, net::ResponseWriter& writer) {
        test::SendEvent(writer, test::RpcAnswer(id, "{}"), "any name");
        // Holds the stream open after the answer. Ping has to return while this waits, as the next
        // message is pushed only afterwards.
        if (const auto more = outgoing.Pop(ctx)) test::SendEvent(writer, *more);
    });
    auto client = Streamable();
    EXPECT_EQ(Failure(client.Ping(ctx)), "");
    outgoing.TryPush(R"({"id":"q","method":"ping"})");
    // The second request is the client's reply to a message that came behind the answer on the
    // same stream.
    EXPECT_EQ(server.Http.WaitFor("/mcp", 2).Body, R"({"jsonrpc":"2.0","id":"q","result":{}})");
}

TEST_F(HttpTest, ACallThatCanGetNoAnswerFailsAtOnce) {
    auto client = Streamable();
    // The stream ends having answered only call 99, which nobody made, so the waiting call must
    // fail at once and not at its deadline.
    server.On("ping", [](auto&, auto& writer) { test::SendEvent(writer, test::RpcAnswer("99", "{}")); });
    EXPECT_TRUE(client.Ping(ctx).error().Is(ErrDropped));
    server.On("ping", [](auto&, auto& writer) { writer.Write("<html>Log in</html>\n"); });
    EXPECT_THAT(Failure(client.Ping(ctx)),
                EndsWith("/mcp returned 200 OK without an answer: <html>Log in</html>"));

    // One byte over the limit of 33554432. It is sent once as a plain body and once as an event,
    // since the two are read in different ways.
    static const std::string flood(LongestMessage + 1, 'a');  // the server may outlast the calls
    base::Context patient(root, 5 * test::Limit);             // so many bytes take seconds under the sanitizers
    server.On("ping", [](auto&, auto& writer) { writer.Write(flood); });
    EXPECT_EQ(Failure(client.Ping(patient)), "mcp: message exceeded 33554432 bytes");
    server.On("ping", [](auto&, auto& writer) { test::SendEvent(writer, flood); });
    EXPECT_EQ(Failure(client.Ping(patient)), "mcp: message exceeded 33554432 bytes");
}

TEST_F(HttpTest, TellsARefusalWithItsStatus) {
    server.Http.Answer("POST", "/closed", 401, " who are you?\n");
    const auto refused = Streamable("/closed").Ping(ctx);
    EXPECT_EQ(Failure(refused),
              "mcp: " + server.Http.Url() + "/closed returned 401 Unauthorized: who are you?");
    // Wrapping the error must not hide the status within.
    EXPECT_TRUE(IsAuthError(refused.error().Wrap("later")));
    EXPECT_THAT(Failure(Streamable("/nowhere").Ping(ctx)), HasSubstr("/nowhere returned 404 Not Found"));
    // This address does not serve an event stream, and the failure still carries its status,
    // though not one that asks for a sign-in.
    const auto missing = NewSSETransport(ctx, server.Url(), {});
    EXPECT_FALSE(IsAuthError(missing.error()));
    EXPECT_NE(missing.error().As<HTTPStatusError>(), nullptr);
}

TEST_F(HttpTest, FollowsFourRedirectsAndNoneThatLeaves) {
    server.Answer("ping", "{}");
    // Builds a chain in which /4 leads over /3, /2 and /1 to /mcp, making four redirects; /5 needs
    // a fifth and is refused.
    for (int step = 1; step <= 5; step++)
        Redirect("/" + std::to_string(step), step == 1 ? "/mcp" : "/" + std::to_string(step - 1));
    EXPECT_EQ(Failure(Streamable("/4").Ping(ctx)), "");
    EXPECT_THAT(Failure(Streamable("/5").Ping(ctx)), EndsWith("mcp: too many redirects"));

    test::ScriptedServer other;
    Redirect("/away", other.Url());
    EXPECT_THAT(Failure(Streamable("/away").Ping(ctx)), HasSubstr("mcp: refusing to follow a redirect from "));
    // The refusal has to come before the request leaves, so the other server must have seen
    // nothing at all.
    EXPECT_TRUE(other.Requests().empty());
}

TEST_F(HttpTest, TheOlderWayPostsWhereItIsToldAndEndsWithItsStream) {
    server.Http.On("POST", "/in", [&](net::Request& request, net::ResponseWriter&) {
        // The answer to call 1 goes out on the event stream and not in the response to the POST.
        // The next call closes the queue, which ends that stream.
        if (request.Body.contains(R"("id":1)"))
            outgoing.TryPush(test::RpcAnswer("1", R"({"contents":[{"text":"A"}]})"));
        else
            outgoing.Close();
    });
    // A relative address, resolved against that of the stream: /sse turns it into /in?session=1.
    auto client = Older("in?session=1");
    EXPECT_EQ(client.ReadResource(ctx, "a").value().at(0).Text, "A");
    EXPECT_EQ(server.Http.WaitFor("/in").Query, "session=1");
    EXPECT_EQ(server.Http.WaitFor("/in").Headers.Get("X-Key"), "k");
    // This call was waiting when the stream ended, so it is dropped. The one after it is refused
    // before sending, because the reader marks the connection ended under the same lock with which
    // it drops the waiting calls.
    EXPECT_TRUE(client.Ping(ctx).error().Is(ErrDropped));
    EXPECT_TRUE(client.Ping(ctx).error().Is(ErrConnectionClosed));
}

TEST_F(HttpTest, TheOlderWayPostsNowhereElse) {
    test::ScriptedServer other;
    // The announced address belongs to another server, so the call has to fail without anything,
    // the X-Key header included, being sent there.
    EXPECT_FALSE(Older(other.Url()).Ping(ctx));
    EXPECT_TRUE(other.Requests().empty());
}

TEST_F(HttpTest, AStreamThatNeverOpensIsGivenUp) {
    // Accepts the request but never announces an address, so only the 50 ms of `brief` can end the
    // wait.
    server.Http.On("GET", "/sse", [](net::Request& request, auto&) { (void)request.Ctx.Sleep(1h); });
    base::Context brief(ctx, 50ms);
    EXPECT_THAT(Failure(NewSSETransport(brief, server.Http.Url() + "/sse", {})),
                HasSubstr("mcp: opening the event stream at "));
}

}  // namespace
}  // namespace mcp
