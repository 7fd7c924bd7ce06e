#include <fmt/format.h>
#include <gmock/gmock.h>

#include "desktop/ui/rooms.h"
#include "identity/identity.h"
#include "identity/workspace.h"
#include "testing/desktop/desktop.h"
#include "testing/outcome.h"

namespace ui {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::StartsWith;

constexpr auto walletPath = "/api/wenlo/wallet", workspacesPath = "/api/wenlo/workspaces",
               boardPath = "/api/wenlo/status/serverless", usagePath = "/api/wenlo/usage/models";

class AccountTest : public testing::Test {
protected:
    AccountTest() { EXPECT_TRUE(identity::EnsureKey()); }
    ~AccountTest() override { identity::SetCloudWorkspaceID(""); }

    base::Context Ctx;
    test::ScriptedServer Service;
    test::Variable Host{"KOVOWENLO_ACCOUNT_HOST", Service.Url() + "/"};
    test::Desktop Desktop;
};

TEST_F(AccountTest, SignsTheMethodThePathAndTheTime) {
    Service.Answer("GET", usagePath, 200, R"({"signed_in":false,"models":[{"b":1,"a":9007199254740993}]})");
    EXPECT_EQ(Desktop.Get("/api/v1/usage/models?window=+7+d+&other=1").Text(),
              R"(200 {"models":[{"b":1,"a":9007199254740993}],"signed_in":true})");

    const auto seen = Service.WaitFor(usagePath);
    const std::string stamp(net::Query::Parse(seen.Query).Get("ts"));
    EXPECT_EQ(seen.Query, "ts=" + stamp + "&window=7+d");
    EXPECT_EQ(seen.Headers.Get("Authorization"),
              *identity::Sign(Ctx, fmt::format("GET,{}?ts={}", usagePath, stamp)));
    EXPECT_THAT(std::string(seen.Headers.Get("User-Agent")), StartsWith("kovowenlo/v0.0.0 ("));
    EXPECT_FALSE(seen.Headers.Has("X-Workspace-ID") || seen.Headers.Has("Cookie"));
}

TEST_F(AccountTest, TellsSignedOutFromFailed) {
    const struct {
        std::string route, path;
        int status;
        std::string body, want;
    } cases[] = {
        {"wallet", walletPath, 200,
         R"({"effective_balance_cents":-5,"balance_dollars":"-0.05","currency":"usd"})",
         R"(200 {"signedIn":true,"balanceCents":-5,"balanceDollars":"-0.05","currency":"usd"})"},
        {"wallet", walletPath, 403, "",
         R"(200 {"signedIn":false,"balanceCents":0,"balanceDollars":"","currency":""})"},
        {"wallet", walletPath, 200, "<html>", R"(500 {"error":"failed to parse wallet: )"},
        {"wallet", walletPath, 502, "",
         R"(500 {"error":"orvanta.example/api/wenlo/wallet returned 502 Bad Gateway"})"},
        {"usage/models", usagePath, 401, "", R"(200 {"signed_in":false})"},
        {"usage/models", usagePath, 200, "[]",
         R"(500 {"error":"failed to parse orvanta.example/api/wenlo/usage)"},
        {"workspaces", workspacesPath, 401, "", R"(200 {"signed_in":false})"},
        {"workspaces", workspacesPath, 200, R"({"total":0,"page":1,"per_page":9,"workspaces":null})",
         R"(200 {"page":1,"per_page":9,"selected_workspace_id":"","selected_workspace_name":"",)"
         R"("signed_in":true,"total":0,"workspaces":[]})"},
    };
    for (const auto& c : cases) {
        Service.Answer("GET", c.path, c.status, c.body);
        EXPECT_THAT(Desktop.Get("/api/v1/" + c.route).Text(), StartsWith(c.want));
    }
}

TEST_F(AccountTest, AnOwnCloudAsksNobody) {
    const test::Variable none("KOVOWENLO_ACCOUNT_HOST", std::nullopt), key("KOVOWENLO_API_KEY", "key"),
        cloud("KOVOWENLO_CLOUD_BASE_URL", "http://127.0.0.1:1");
    EXPECT_FALSE(Desktop.Get("/api/v1/wallet").As<WalletResponse>().SignedIn);
    EXPECT_EQ(Desktop.Get("/api/v1/workspaces").Text(), R"(200 {"signed_in":false})");
    EXPECT_EQ(Desktop.Get("/api/v1/status/serverless").Status, 401);
    EXPECT_EQ(Desktop.Post("/api/v1/workspaces", R"({"name":"n"})").Status, 401);
    EXPECT_FALSE(Desktop.Rooms().Account.UserData(Ctx));
    EXPECT_EQ(Service.Requests().size(), 0);
}

TEST_F(AccountTest, TheUsersPictureLiesOnTheWebsite) {
    EXPECT_EQ(test::Failure(Desktop.Rooms().Account.UserData(Ctx)), "unexpected status code: 404");
    const test::Variable website("KOVOWENLO_DOT_COM_URL", "http://site");
    Service.Answer("POST", "/api/me", 200, R"({"name":"Ada","avatarurl":"ada.png"})");
    EXPECT_EQ(Desktop.Rooms().Account.UserData(Ctx)->AvatarURL, "http://site/ada.png");
}

TEST_F(AccountTest, ASlugCannotLeadElsewhere) {
    for (const auto* slug : {"a%2F..%2Fwallet", "a%2F%2Fb", "%2Fa", "a%2F."})
        for (const std::string route : {"/api/v1/status/serverless/", "/api/v1/serverless/models/"})
            EXPECT_EQ(Desktop.Get(route + slug).Text(), "400 invalid model id") << route << slug;
    EXPECT_EQ(Desktop.Get("/api/v1/serverless/models/maker%2Fa%3Fb").Text(), "204");
    ASSERT_EQ(Service.Requests().size(), 1);
    EXPECT_EQ(Service.Requests()[0].Path, "/api/wenlo/serverless/models/maker/a%3Fb");
}

TEST_F(AccountTest, TheStatusBoardKeepsWholeGoodAnswersForAMinute) {
    auto now = base::Time::Now();
    StatusBoard board(Desktop.Rooms().AccountService, [&] { return now; });
    const auto afterAnswer = [&](int status, std::string body) {
        Service.Answer("GET", boardPath, status, std::move(body));
        net::Request request{Ctx};
        test::RecordingWriter writer;
        Call call{Ctx, request, writer};
        const auto done = board.GetServerlessStatusBoard(call);
        return done ? fmt::format("{} {}", writer.Status(), writer.Body()) : done.error().Text();
    };
    EXPECT_EQ(afterAnswer(500, "down"), "500 down");
    EXPECT_THAT(afterAnswer(200, std::string((8 << 20) + 1, ' ')), HasSubstr("larger than 8 MiB"));
    EXPECT_EQ(afterAnswer(200, "1"), "200 1");
    now = now + 59s;
    EXPECT_EQ(afterAnswer(200, "2"), "200 1");
    now = now + 1s;
    EXPECT_EQ(afterAnswer(200, "3"), "200 3");
}

TEST_F(AccountTest, ACreatedWorkspaceIsSelected) {
    const auto create = [&](int status, std::string body) {
        Service.Answer("POST", workspacesPath, status, std::move(body));
        return Desktop.Post("/api/v1/workspaces", R"({"name":" Lab ","description":" d "})").Text();
    };
    EXPECT_EQ(Desktop.Post("/api/v1/workspaces", R"({"name":"  "})").Text(), "400 name is required");
    EXPECT_EQ(create(400, R"({"error":"taken"})"), R"(400 {"error":"taken"})");
    EXPECT_THAT(create(201, "{}"), HasSubstr("returned a workspace with no id"));
    EXPECT_EQ(create(201, R"({"id":"w1","name":"Lab","more":1})"), R"(201 {"id":"w1","name":"Lab"})");
    EXPECT_EQ(Service.WaitFor(workspacesPath).Body, R"({"name":"Lab","description":" d "})");

    Service.Answer("GET", workspacesPath, 200, R"({"workspaces":[{"id":"w1"}]})");
    EXPECT_EQ(Desktop.Get("/api/v1/workspaces").As<WorkspacesResponse>().SelectedName, "Lab");
    EXPECT_EQ(Service.Requests().back().Headers.Get("X-Workspace-ID"), "w1");
}

TEST_F(AccountTest, SigningOutStopsTheRunsAndEndsTheSelection) {
    ASSERT_TRUE(Desktop.Rooms().Settings.SelectWorkspace("w1", "Lab"));
    base::Context run;
    const auto stoppable = Desktop.Rooms().Stops.Register("a", run);
    auto& engine = Desktop.Engine.Server;
    engine.On("POST", "/api/signout", [&](net::Request&, net::ResponseWriter& writer) {
        EXPECT_TRUE(run.Cancelled());
        writer.Status(500);
    });
    EXPECT_THAT(Desktop.Post("/api/signout").Text(), StartsWith(R"(502 {"error":"Couldn't sign out: )"));
    EXPECT_EQ(identity::CloudWorkspaceID(), "w1");

    engine.Answer("POST", "/api/signout", 200, "null");
    EXPECT_EQ(Desktop.Post("/api/signout").Text(), R"(200 {"signedOut":true,"stoppedTasks":1})");
    const auto settings = Desktop.Store.Settings().value();
    EXPECT_EQ(identity::CloudWorkspaceID() + settings.CloudWorkspaceID + settings.CloudWorkspaceName, "");
}

}  // namespace
}  // namespace ui
