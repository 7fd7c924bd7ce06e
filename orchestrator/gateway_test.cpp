#include "orchestrator/gateway.h"

#include "config/version.h"
#include "internal/wenloconfig/wenloconfig.h"
#include "orchestrator/test_engine.h"
#include "sdk/client.h"

namespace orchestrator {
namespace {

constexpr std::string_view refusal = "This is Kovo Wenlo's private gateway, not an API.";

TEST(Gateway, AsksForItsTokenExceptWhereItOnlyShowsThatItRuns) {
    engine engine({.Token = "secret"});
    const struct {
        const char *method, *path, *header, *value;
        int status;
    } cases[] = {
        {"GET", "/", "X", "", 200},
        {"HEAD", "/api/version", "X", "", 200},
        {"POST", "/api/version", "X", "", 401},
        {"GET", "/api/tags", "X", "", 401},
        {"GET", "/api/tags", "X-Kovo-Wenlo-Token", "wrong", 401},
        {"GET", "/api/nothing", "x-kovo-wenlo-token", "secret", 404},
        {"POST", "/api/version", "X-Kovo-Wenlo-Token", "secret", 405},
        {"GET", "/", "Origin", "http://127.0.0.1", 403},
    };
    for (const auto& c : cases) {
        auto answer = engine.Ask(c.method, c.path, "", {{c.header, c.value}});
        EXPECT_EQ(answer.Status, c.status) << c.method << " " << c.path << " " << c.header;
        if (c.status == 401 || c.status == 403 || c.status == 404) {
            EXPECT_TRUE(answer.Error().starts_with(refusal)) << answer.Body;
        }
    }
    EXPECT_EQ(engine.Ask("GET", "/").Body, "Kovo Wenlo is running");
    EXPECT_EQ(engine.Ask("POST", "/api/version", "", {{"X-Kovo-Wenlo-Token", "secret"}}).Body,
              "405 method not allowed");
    EXPECT_TRUE(json::Parse(engine.Ask("GET", "/api/version").Body)->as_object().contains("version"));
}

TEST(Gateway, RefusesAWrongTokenWithoutAskingToSignIn) {
    engine engine({.Token = "secret"});
    test::Variable token("KOVOWENLO_GATEWAY_TOKEN", "wrong");
    const sdk::Client client{.Base = *net::Url::Parse(engine.Url(""))};
    base::Context ctx;
    for (const auto& error : {client.Signout(ctx).error(), client.Chat(ctx, {}, nullptr).error()}) {
        EXPECT_TRUE(error.Is(sdk::ErrGatewayToken)) << error.Text();
        EXPECT_FALSE(error.As<sdk::AuthorizationError>());
    }
}

TEST(Gateway, RedirectsAPathThatHasASlashTooMany) {
    engine engine;
    auto get = engine.Ask("GET", "/api/version/?a=1");
    EXPECT_EQ(get.Status, 301);
    EXPECT_EQ(get.Headers.Get("Location"), "/api/version?a=1");
    EXPECT_EQ(engine.Ask("POST", "/api/chat/", "{}").Status, 307);
}

TEST(Gateway, AnswersOnlyUnderItsOwnNames) {
    engine engine;
    const struct {
        const char* host;
        int status;
    } cases[] = {
        {"localhost", 200},        {"LOCALHOST:1", 200},
        {"[::1]:11434", 200},      {"192.168.1.2", 200},
        {"app.localhost:80", 200}, {"box.local", 200},
        {"x.internal", 200},       {"example.com", 403},
        {"8.8.8.8:80", 403},       {"localhost.evil.example", 403},
    };
    for (const auto& c : cases) {
        auto answer = engine.Ask("GET", "/", "", {{"Host", c.host}});
        EXPECT_EQ(answer.Status, c.status) << c.host;
        EXPECT_EQ(answer.Body, c.status == 403 ? "" : "Kovo Wenlo is running");
    }
    EXPECT_EQ(engine.Ask("OPTIONS", "/api/chat", "", {{"Host", "localhost"}}).Status, 204);
    EXPECT_EQ(engine.Ask("OPTIONS", "/api/chat").Status, 405);

    auto everywhere = allowedHostsMiddleware("0.0.0.0:11434")([](auto&, auto& writer) { writer.Status(201); });
    auto listener = net::Listener::Open("127.0.0.1:0");
    auto server = *net::Server::Serve(*std::move(listener), everywhere);
    base::Context ctx;
    auto answer =
        net::Client().Do(ctx, {.Url = "http://" + server->Address(), .Headers = {{"Host", "example.com"}}});
    ASSERT_TRUE(answer);
    EXPECT_EQ((*answer)->Status, 201);
}

TEST(Gateway, DemandsAnUpdateWhenTheAdministratorDoes) {
    test::TemporaryHome home;
    auto path = home.File("config.json");
    ASSERT_TRUE(wenloconfig::Save(path, {.MinimumVersion = "2.0.0", .UpdateMessage = "Too old."}));
    wenloconfig::Cache document({.Path = path});
    auto gate = updateRequiredMiddleware(document)([](auto&, auto& writer) { writer.Status(201); });
    auto ask = [&](const std::string& version) {
        auto before = config::Version();
        config::SetVersion(version);
        test::RecordingWriter writer;
        base::Context ctx;
        net::Request request{.Ctx = ctx};
        gate(request, writer);
        EXPECT_TRUE(writer.Flush());
        config::SetVersion(before);
        return std::to_string(writer.Status()) + writer.Body();
    };
    EXPECT_EQ(ask("2.0.0"), "201");
    EXPECT_EQ(ask("1.9.9"),
              R"(426{"error":"Too old. Run `kovowenlo update`, or update from the Kovo Wenlo app.",)"
              R"("minimumVersion":"2.0.0","updateRequired":true})");
}

}  // namespace
}  // namespace orchestrator
