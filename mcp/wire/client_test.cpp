#include "mcp/wire/client.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <future>

#include "base/descriptor.h"
#include "mcp/wire/stdio.h"
#include "testing/outcome.h"
#include "testing/tool_server.h"

namespace mcp {
namespace {

using namespace std::chrono_literals;
using test::Failure;
using testing::HasSubstr;

// The test is the server, at the other end of two pipes.
class ClientTest : public testing::Test {
protected:
    void Start(ClientHooks hooks = {}) {
        client.emplace("docs", NewIOTransport(down.Read.Number(), up.Write.Number()), std::move(hooks));
    }
    std::string Hear() { return server->Receive(ctx).value(); }
    void Say(const std::string& line) { ASSERT_TRUE(server->Send(ctx, line)); }
    // Gives the request's params.
    std::string Answer(const std::string& result) {
        const auto request = DecodeMessage(Hear()).value();
        Say(test::RpcAnswer(request.Id.Text, result));
        return request.Params.Text;
    }
    std::string Ask(const std::string& method, const std::string& params = "{}") {
        Say(fmt::format(R"({{"jsonrpc":"2.0","id":"a-1","method":"{}","params":{}}})", method, params));
        return Hear();
    }
    template <typename Method, typename... Values>
    auto Begin(Method method, Values... values) {
        return std::async(std::launch::async,
                          [=, this] { return std::invoke(method, *client, ctx, values...); });
    }
    std::string ShakeHands(const std::string& result = R"({"capabilities":{"tools":{},"prompts":{}}})") {
        auto done = Begin(&Client::Initialize);
        auto offered = Answer(result);
        EXPECT_EQ(Hear(), R"({"jsonrpc":"2.0","method":"notifications/initialized"})");
        EXPECT_EQ(Failure(done.get()), "");
        return offered;
    }

    base::Context root;
    base::Context ctx{root, test::Limit};
    base::Pipe up = base::NewPipe().value(), down = base::NewPipe().value();
    std::unique_ptr<Transport> server = NewIOTransport(up.Read.Number(), down.Write.Number());
    std::optional<Client> client;
};

TEST_F(ClientTest, ShakesHandsInAVersionThatItKnows) {
    Start();
    auto refused = Begin(&Client::Initialize);
    Answer(R"({"protocolVersion":"1999-01-01","instructions":"no"})");
    EXPECT_EQ(
        Failure(refused.get()),
        "mcp: docs speaks protocol 1999-01-01, which this client does not support (supported: 2025-06-18, "
        "2025-03-26, 2024-11-05)");
    EXPECT_EQ(client->Instructions(), "");

    EXPECT_EQ(
        ShakeHands(R"({"protocolVersion":"2024-11-05","instructions":"Ask.","serverInfo":{"version":"7"}})"),
        R"({"protocolVersion":"2025-06-18","capabilities":{},)"
        R"("clientInfo":{"name":"kovo-wenlo","version":"0.0.0"}})");
    EXPECT_EQ(client->Instructions(), "Ask.");
    EXPECT_EQ(client->ServerInfo().Version, "7");
    EXPECT_TRUE(client->ListTools(ctx)->empty());  // none were announced, so nobody is asked
}

TEST_F(ClientTest, AnswersFindTheirCallsInAnyOrderAndAmongRubbish) {
    Start();
    auto first = Begin(&Client::ReadResource, std::string("a"));
    EXPECT_EQ(Hear(), R"({"jsonrpc":"2.0","id":1,"method":"resources/read","params":{"uri":"a"}})");
    auto second = Begin(&Client::Ping);
    Hear();
    for (const auto* line : {"Welcome!", "[]", "null", R"({"id":1})", R"({"id":1.5,"result":{}})",
                             R"({"id":"1","result":{}})", R"({"id":9,"result":{}})"})
        Say(line);
    Say(R"({"id":2,"error":{"code":7,"message":"busy"}})");
    EXPECT_EQ(Failure(second.get()), "mcp error 7: busy");
    Say(R"({"id":1,"result":{"contents":[{"text":"A"}]}} and more)");
    EXPECT_EQ(first.get().value().at(0).Text, "A");
}

TEST_F(ClientTest, FollowsPagesButNotForEver) {
    Start();
    ShakeHands();
    auto repeated = Begin(&Client::ListTools);
    EXPECT_EQ(Answer(R"({"tools":[{"name":"a"}],"nextCursor":"x"})"), "{}");
    EXPECT_EQ(Answer(R"({"tools":[{"name":"b"}],"nextCursor":"x"})"), R"({"cursor":"x"})");
    EXPECT_EQ(repeated.get()->size(), 2u);

    auto endless = Begin(&Client::ListTools);
    for (int page = 0; page < 100; page++) Answer(fmt::format(R"({{"tools":[{{}}],"nextCursor":"{}"}})", page));
    EXPECT_EQ(endless.get()->size(), 100u);

    auto unknown = Begin(&Client::ListTools);
    Answer(R"({"tools":[{"name":"a"}],"nextCursor":"x"})");
    Say(EncodeAnswer(DecodeMessage(Hear())->Id, Refusal(CodeMethodNotFound, "what?")));
    EXPECT_TRUE(unknown.get().value().empty());

    auto prompts = Begin(&Client::ListPrompts);
    Answer(R"({"prompts":[{"name":"a"}],"nextCursor":"x"})");
    EXPECT_EQ(prompts.get()->size(), 1u);
}

TEST_F(ClientTest, WaitsForAToolAsLongAsItMakesProgressOrAsks) {
    base::Queue<bool> answered(1);
    const auto ask = [&](base::Context& each, const ElicitParams&) -> base::Result<ElicitResult> {
        TRY(answered.Pop(each));
        return ElicitResult{"accept"};
    };
    Start({.ElicitationHandler = ask, .Patience = 1s});
    auto call = Begin(&Client::CallTool, std::string("slow"), json::Object());
    const auto request = DecodeMessage(Hear()).value();
    EXPECT_EQ(request.Params.Text, R"({"name":"slow","arguments":{},"_meta":{"progressToken":1}})");
    const auto stillWaits = [&] { return call.wait_for(100ms) == std::future_status::timeout; };
    for (int step = 0; step < 12; step++) {
        Say(R"({"method":"notifications/progress","params":{"progressToken":1,"progress":1}})");
        EXPECT_TRUE(stillWaits());
    }
    Say(R"({"id":"q","method":"elicitation/create","params":{"message":"Sure?"}})");
    for (int step = 0; step < 12; step++) EXPECT_TRUE(stillWaits());
    answered.TryPush(true);
    EXPECT_THAT(Hear(), HasSubstr("accept"));
    EXPECT_EQ(Failure(call.get()), "mcp: docs did not answer tools/call: deadline exceeded");
}

TEST_F(ClientTest, RefusesWhatNoHookAnswers) {
    Start();
    EXPECT_EQ(Ask("ping"), R"({"jsonrpc":"2.0","id":"a-1","result":{}})");
    const std::pair<std::string, std::string> refusals[] = {
        {"roots/list", "roots are not available"},
        {"sampling/createMessage", "sampling is not enabled for this server"},
        {"elicitation/create", "elicitation is not available"},
        {"dance", "unsupported request: dance"},
    };
    for (const auto& [method, why] : refusals)
        EXPECT_THAT(Ask(method), HasSubstr(R"("error":{"code":-32601,"message":")" + why + "\"}"));
}

TEST_F(ClientTest, OffersItsHooksAndTellsTheirFailures) {
    std::promise<std::string> progress;
    Start({.RootsProvider = [] { return std::vector<Root>(); },
           .SamplingHandler = [](auto&, auto&) { return base::Error("no model"); },
           .ElicitationHandler = [](auto&, auto&) { return base::Error("nobody there"); },
           .OnProgress =
               [&](auto& token, double done, double total, auto& message) {
                   progress.set_value(fmt::format("{} {}/{} {}", token, done, total, message));
               }});
    EXPECT_THAT(ShakeHands(), HasSubstr(R"("capabilities":{"roots":{},"sampling":{},"elicitation":{}})"));
    EXPECT_THAT(Ask("roots/list"), HasSubstr(R"("result":{"roots":[]})"));
    EXPECT_THAT(Ask("sampling/createMessage"), HasSubstr(R"({"code":-32603,"message":"no model"})"));
    EXPECT_THAT(Ask("sampling/createMessage", "[]"),
                HasSubstr(R"(-32602,"message":"invalid sampling params: )"));
    EXPECT_THAT(Ask("elicitation/create"), HasSubstr(R"("result":{"action":"cancel"})"));
    Say(R"({"method":"notifications/progress","params":{"progressToken":4,"progress":1,"total":2,"message":"m"}})");
    EXPECT_EQ(progress.get_future().get(), "4 1/2 m");
    client->Close();
}

TEST_F(ClientTest, AChangeDuringTheFirstListingIsNotLost) {
    Start();
    ShakeHands();
    auto listed = Begin(&Client::ListTools);
    const auto id = DecodeMessage(Hear())->Id.Text;
    Say(R"({"method":"notifications/tools/list_changed"})");
    Say(test::RpcAnswer(id, "{}"));
    listed.wait();
    std::atomic<int> changes = 0;
    client->OnToolsChanged([&](base::Context&) { changes++; });
    EXPECT_TRUE(test::Eventually([&] { return changes == 1; }));
    client->Close();
}

TEST_F(ClientTest, TellsHowACallEnded) {
    Start();
    base::Context brief(ctx);
    auto waiting = std::async(std::launch::async, [&] { return client->Ping(brief); });
    const auto request = DecodeMessage(Hear()).value();
    brief.Cancel(base::ErrDeadline);
    const auto late = waiting.get();
    EXPECT_EQ(Failure(late), "mcp: docs did not answer ping: deadline exceeded");
    EXPECT_TRUE(late.error().Is(base::ErrDeadline));
    Say(test::RpcAnswer(request.Id.Text, "{}"));  // to nobody

    auto inFlight = Begin(&Client::Ping);
    Hear();
    down.Write.Close();
    const auto dropped = inFlight.get();
    EXPECT_EQ(Failure(dropped), "mcp error -32000: mcp: the server connection closed");
    EXPECT_TRUE(dropped.error().Is(ErrDropped));
    EXPECT_FALSE(dropped.error().Is(ErrConnectionClosed));
    EXPECT_TRUE(client->Ping(ctx).error().Is(ErrConnectionClosed));
}

TEST_F(ClientTest, CloseEndsCallsAndHooks) {
    std::promise<void> asked;
    Start({.ElicitationHandler = [&](base::Context& waiting, auto&) {
        asked.set_value();
        return waiting.Sleep(1h).error();
    }});
    auto waiting = Begin(&Client::Ping);
    Hear();
    Say(R"({"id":1,"method":"elicitation/create","params":{}})");
    asked.get_future().wait();
    client->Close();
    client->Close();
    EXPECT_EQ(Failure(waiting.get()), "mcp: the client was closed");
}

TEST(TextContent, NamesWhatIsNoText) {
    const std::pair<std::string, std::string> cases[] = {
        {R"({"content":[{"type":"text","text":"a"},{"type":"image","mimeType":"image/png","data":"12345678"},
                        {"type":"text"}]})",
         "a\n[image omitted: image/png, 8 base64 bytes]\n"},
        {R"({"content":[{"type":"audio"},{"type":"resource"},{"type":"new"},{"type":"new","text":"b"}]})",
         "[audio omitted: unknown type, 0 base64 bytes]\nb"},
        {R"({"content":[{"type":"resource","resource":{"uri":"u","text":"t"}},
                        {"type":"resource","resource":{"uri":"v","blob":"1234"}}]})",
         "u:\nt\n[resource v omitted: unknown type, 4 base64 bytes]"},
        {R"({"structuredContent":{"b":1,"a":2}})", R"({"a":2,"b":1})"},
        {"{}", ""},
    };
    for (const auto& [result, want] : cases)
        EXPECT_EQ(TextContent(json::Read<CallToolResult>(result).value()), want);
}

}  // namespace
}  // namespace mcp
