#include <fmt/format.h>
#include <unistd.h>

#include "base/random.h"
#include "identity/identity.h"
#include "identity/workspace.h"
#include "net/url.h"
#include "orchestrator/test_engine.h"

namespace orchestrator {
namespace {

class Account : public testing::Test {
protected:
    Account() { EXPECT_TRUE(identity::ReplaceKey()); }

    answered me(int status, std::string body) {
        engine.Cloud.Server.Answer("POST", "/api/me", status, std::move(body));
        return engine.Ask("POST", "/api/me");
    }
    // Whom a report would name now.
    std::string reportedUser() {
        base::Context ctx;
        engine.Server.Usage->Record("m", "", "cloud", 1, 1, {}, {});
        engine.Server.UsageReporter.ReportOnce(ctx);
        auto sent = engine.Cloud.Server.Requests("/api/wenlo/telemetry/reports").back();
        auto reports = json::Read<sdk::WenloTelemetryRequest>(sent.Body);
        return reports ? reports->Reports[0].UserID : "";
    }

    test::TemporaryHome home;
    orchestrator::engine engine;
};

constexpr auto id = R"("id":"7d9f2f0e-6d0a-4f53-9d3b-0d5f8f3f9b11")";

TEST_F(Account, IsShownUnderTheBestNameItHas) {
    const struct {
        const char *fields, *want;
    } cases[] = {
        {R"("name":" Ada ","firstname":"X")", "Ada"},
        {R"("firstname":"Ada","lastname":"")", "Ada"},
        {R"("firstname":" Ada","lastname":"Byron ")", "Ada Byron"},
        {R"("email":"ada@example.org")", "ada"},
        {R"("email":"@example.org")", "@example.org"},
        {R"("email":"ada")", "ada"},
        {R"("name":"")", "Orvanta account"},
    };
    for (const auto& c : cases) {
        auto answer = me(200, fmt::format("{{{},{}}}", id, c.fields));
        EXPECT_EQ(answer.Status, 200);
        auto user = json::Read<sdk::UserResponse>(answer.Body);
        ASSERT_TRUE(user) << answer.Body;
        EXPECT_EQ(user->Name, c.want);
        EXPECT_EQ(user->Plan, "free");
    }
}

TEST_F(Account, SendsThePersonToTheConsoleWhenNobodyIsSignedIn) {
    EXPECT_EQ(me(200, fmt::format("{{{}}}", id)).Status, 200);
    for (auto& [status, body] : std::vector<std::pair<int, std::string>>{
             {401, "{}"}, {200, R"({"id":"00000000-0000-0000-0000-000000000000","email":" "})"}}) {
        auto answer = me(status, body);
        EXPECT_EQ(answer.Status, 401);
        EXPECT_EQ(answer.Error(), "unauthorized");
        auto address = json::Parse(answer.Body);
        auto url = net::Url::Parse(json::Text(json::Find(*address, "signin_url")));
        ASSERT_TRUE(url) << answer.Body;
        EXPECT_EQ(url->Path, "/connect");
        char host[256] = "";
        gethostname(host, sizeof host);
        EXPECT_EQ(net::Query::Parse(url->Query).Get("name"), host);
        EXPECT_EQ(base::FromBase64(net::Query::Parse(url->Query).Get("key"), base::Base64::Url).value_or(""),
                  *identity::GetPublicKey());
    }
    EXPECT_EQ(reportedUser(), "7d9f2f0e-6d0a-4f53-9d3b-0d5f8f3f9b11")
        << "an answer without a user says nothing";

    ASSERT_TRUE(files::RemoveAll(home.File(".kovowenlo")));
    EXPECT_EQ(me(401, "{}").Status, 500);
    EXPECT_EQ(me(401, "{}").Error(), "error getting authorization details");
}

TEST_F(Account, IsUnavailableWhileItsServiceIs) {
    for (auto& [status, body] : std::vector<std::pair<int, std::string>>{
             {500, "no"}, {403, "{}"}, {200, "<html>"}, {200, R"({"id":"x"})"}}) {
        auto answer = me(status, body);
        EXPECT_EQ(answer.Status, 503) << body;
        EXPECT_EQ(answer.Error(), "account unavailable");
    }
    test::Variable broken("KOVOWENLO_ACCOUNT_HOST", "http://a b");
    EXPECT_EQ(engine.Ask("POST", "/api/me").Error(), "URL parse error");
}

TEST_F(Account, SigningOutGivesTheDeviceANewKey) {
    me(200, fmt::format("{{{}}}", id));
    identity::SetCloudWorkspaceID("team");
    auto before = *identity::GetPublicKey();
    auto answer = engine.Ask("POST", "/api/signout");  // the service answers 404
    EXPECT_EQ(answer.Status, 200);
    EXPECT_EQ(answer.Body, "null");
    EXPECT_NE(*identity::GetPublicKey(), before);
    EXPECT_EQ(identity::CloudWorkspaceID(), "");
    EXPECT_EQ(reportedUser(), "");
    auto forgotten = "/api/user/keys/" + base::ToBase64(before, base::Base64::Url);
    ASSERT_EQ(engine.Cloud.Server.Requests(forgotten).size(), 1u);
    EXPECT_EQ(engine.Cloud.Server.Requests(forgotten)[0].Method, "DELETE");

    ASSERT_TRUE(files::RemoveAll(home.File(".kovowenlo")));
    ASSERT_TRUE(files::Write(home.File(".kovowenlo"), "in the way"));
    answer = engine.Ask("POST", "/api/signout");
    EXPECT_EQ(answer.Status, 500);
    EXPECT_TRUE(answer.Error().starts_with("couldn't sign out: ")) << answer.Body;
}

TEST_F(Account, TellsWhetherTheCloudIsOff) {
    EXPECT_EQ(engine.Ask("GET", "/api/status").Body, R"({"cloud":{"disabled":false,"source":"none"}})");
    test::Variable off("KOVOWENLO_NO_CLOUD", "1");
    EXPECT_EQ(engine.Ask("GET", "/api/status").Body, R"({"cloud":{"disabled":true,"source":"env"}})");
}

}  // namespace
}  // namespace orchestrator
