#include "desktop/ui/engine/engine.h"

#include <gmock/gmock.h>

#include "config/gateway_token.h"
#include "desktop/ui/engine/cloud_models.h"
#include "testing/desktop/desktop.h"

namespace ui {
namespace {

using namespace std::chrono_literals;
using testing::StartsWith;

constexpr auto statusPath = "/api/experimental/serverless-status";

void hang(net::Request& request, net::ResponseWriter&) { (void)request.Ctx.Sleep(1h); }

TEST(EngineProxy, PassesOnAllButTheWindowsSecrets) {
    const test::Variable token("KOVOWENLO_GATEWAY_TOKEN", "gate");
    test::Desktop desktop;
    auto& engine = desktop.Engine.Server;
    engine.Answer("POST", "/api/me", 401, R"({"signin_url":"u"})", {{"X-Engine", "1"}});
    auto headers = test::Desktop::Cookie();
    headers.Add("Origin", desktop.Url());
    headers.Add("X-Page", "1");

    const auto reply = desktop.AskWith(headers, "POST", "/api/me?a=b%20c", "{}");
    EXPECT_EQ(reply.Text(), R"(401 {"signin_url":"u"})");
    EXPECT_EQ(reply.Headers.Get("X-Engine"), "1");
    const auto seen = engine.WaitFor("/api/me");
    EXPECT_EQ(seen.Query + seen.Body, "a=b%20c{}");
    EXPECT_FALSE(seen.Headers.Has("Cookie") || seen.Headers.Has("Origin"));
    EXPECT_EQ(seen.Headers.Get("Host"), engine.Address());
    EXPECT_EQ(seen.Headers.Get(config::GatewayTokenHeader), "gate");
    EXPECT_EQ(seen.Headers.Get("X-Forwarded-For"), "127.0.0.1");
    EXPECT_EQ(seen.Headers.Get("X-Page"), "1");
    EXPECT_EQ(desktop.Ask("HEAD", "/api/version").Body, "");
}

TEST(EngineProxy, StreamsAndShowsWhereTheEngineBrokeOff) {
    base::Context whole, ctx(whole, test::Limit), arrived(ctx);
    test::Desktop desktop;
    desktop.Engine.Server.On("GET", "/api/stats", [&](net::Request&, net::ResponseWriter& writer) {
        writer.Write("first");
        (void)writer.Flush();
        (void)arrived.Sleep(1h);
        throw std::runtime_error("broken");
    });
    const auto answer = net::Client{}
                            .Do(ctx, {.Url = desktop.Url() + "/api/stats", .Headers = test::Desktop::Cookie()})
                            .value();
    EXPECT_EQ(answer->Read(ctx).value(), "first");
    arrived.Cancel();
    EXPECT_TRUE(answer->Read(ctx).error().Is(net::ErrNetwork));
}

TEST(EngineProxy, TellsAnEngineThatNeverCameFromOneThatWent) {
    const auto failure = [](EngineProxy& proxy) {
        base::Context ctx;
        net::Request request{ctx, "GET", "/api/version"};
        test::RecordingWriter writer;
        Call call{ctx, request, writer};
        const auto done = proxy.Forward(call);
        return done ? "" : std::to_string(done.error().As<Refused>()->Status) + " " + done.error().Text();
    };
    EngineProxy patient, hasty({.Wait = 20ms, .Pause = 1ms});
    {
        test::Engine engine;
        engine.Server.On("GET", "/api/version", hang);
        EXPECT_EQ(failure(hasty), "503 Kovo Wenlo server is not ready");
        engine.Server.Answer("GET", "/api/version", 200, R"({"version":"1"})");
        EXPECT_EQ(failure(patient), "");
    }
    EXPECT_THAT(failure(patient), StartsWith("502 proxy error: "));
}

TEST(WaitForServer, WaitsUntilTheEngineAnswers) {
    std::atomic<int> asked = 0;
    test::Engine engine;
    engine.Server.On("GET", "/api/version", [&](net::Request&, net::ResponseWriter& writer) {
        writer.Status(++asked < 3 ? 503 : 200);
        writer.Write(R"({"version":"1"})");
    });
    base::Context ctx;
    EXPECT_TRUE(WaitForServer(ctx, 0s).error().Is(ErrEngineNotReady));
    EXPECT_EQ(asked, 0);
    EXPECT_TRUE(WaitForServer(ctx, test::Limit));
    EXPECT_EQ(asked, 3);
}

TEST(CloudModels, AsksAgainForAModelThatItDoesNotKnow) {
    test::Engine engine;
    CloudModels lengths;
    base::Context ctx;
    EXPECT_EQ(lengths.ServerlessContextLength(ctx, " :cloud "), 0);
    EXPECT_EQ(engine.Server.Requests().size(), 0);
    EXPECT_EQ(lengths.ServerlessContextLength(ctx, "big"), 0);

    engine.Server.Answer("GET", statusPath, 200, R"({"model_details":[
        {"name":"Big","context_length":1000}, {"name":"vague"}, {"name":"vague","context_length":5}]})");
    const std::pair<std::string, int> cases[] = {
        {"big", 1000}, {" BIG:cloud ", 1000}, {"vague", 0}, {"big:Cloud", 0}};
    for (const auto& [model, want] : cases)
        EXPECT_EQ(lengths.ServerlessContextLength(ctx, model), want) << model;
    EXPECT_EQ(engine.Server.Requests(statusPath).size(), 3);

    engine.Server.Answer("GET", statusPath, 200, R"({"model_details":[{"name":"new","context_length":2000}]})");
    EXPECT_EQ(lengths.ServerlessContextLength(ctx, "new"), 2000);
    engine.Server.Answer("GET", statusPath, 500, "");
    EXPECT_EQ(lengths.ServerlessContextLength(ctx, "newer"), 0);
    EXPECT_EQ(lengths.ServerlessContextLength(ctx, "new"), 2000);
}

}  // namespace
}  // namespace ui
