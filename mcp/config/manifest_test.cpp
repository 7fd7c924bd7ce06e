#include "mcp/config/manifest.h"

#include <gmock/gmock.h>

#include "base/files/files.h"
#include "testing/home.h"
#include "testing/outcome.h"
#include "testing/server.h"

namespace mcp {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::Pair;

TEST(Catalog, EveryEntryGivesAServerOnceItsFieldsAreFilled) {
    for (const auto& entry : Catalog()) {
        std::map<std::string, std::string> answers;
        for (const auto& field : entry.Fields) answers[field.Key] = "x";
        EXPECT_EQ(test::Failure(entry.BuildServerConfig(answers)), "") << entry.ID;
        EXPECT_EQ(entry.Auth == "fields", !entry.Fields.empty()) << entry.ID;
        EXPECT_EQ(entry.RequiresNode, entry.Template.Command == "npx") << entry.ID;
    }
}

TEST(Catalog, AnswersGoWhereTheServerLooksForThem) {
    const auto postgres = CatalogEntryByID(Catalog(), "Postgres").value();
    const auto missing = postgres.BuildServerConfig({{"POSTGRES_CONNECTION_STRING", " "}});
    EXPECT_EQ(test::Failure(missing), "Connection string is required");
    EXPECT_TRUE(missing.error().As<MissingFieldError>()->Field.Secret);
    EXPECT_THAT(
        postgres.BuildServerConfig({{"POSTGRES_CONNECTION_STRING", " db "}, {"__args", " a   b"}})->Args,
        ElementsAre("-y", "@modelcontextprotocol/server-postgres", "db", "a", "b"));

    const auto aws = CatalogEntryByID(Catalog(), "aws")
                         ->BuildServerConfig({{"AWS_ACCESS_KEY_ID", "i"},
                                              {"AWS_SECRET_ACCESS_KEY", "s"},
                                              {"AWS_REGION", "r"},
                                              {"PATH", "p"}});
    EXPECT_EQ(aws.value().Env.size(), 3u);

    const CatalogEntry remote{.Fields = {{.Key = "X-Key"}}, .Template = {.URL = "https://a.example"}};
    EXPECT_THAT(remote.BuildServerConfig({{"X-Key", "k"}})->Headers, ElementsAre(Pair("X-Key", "k")));
}

TEST(Manifest, ReplacesAddsAndSwitchesOff) {
    const auto manifest = json::Read<Manifest>(R"({
        "catalog": [{"id": "GITHUB", "name": "New", "template": {"url": "https://a.example"}},
                    {"id": "clear", "template": {"url": "http://localhost"}},
                    {"id": "invalid"}, {"template": {"command": "x"}},
                    {"id": "last", "template": {"command": "x"}}],
        "disabled": [" ", " Postgres ", "https://MCP.linear", "sentry.dev"],
        "registryUrl": "https://r.example//"})")
                              .value();
    const auto catalog = manifest.EffectiveCatalog();
    EXPECT_EQ(catalog.size(), 26u);
    EXPECT_EQ(catalog.front().Name, "New");
    EXPECT_EQ(catalog.back().ID, "last");
    EXPECT_FALSE(CatalogEntryByID(catalog, "postgres") || CatalogEntryByID(catalog, "linear"));

    EXPECT_EQ(manifest.BlockedReason({.Name = "POSTGRES"}),
              "this connection is disabled by Kovo Wenlo policy (Postgres)");
    EXPECT_NE(manifest.BlockedReason({.URL = " https://mcp.LINEAR.app", .Name = "mine"}), "");
    EXPECT_EQ(manifest.BlockedReason({.URL = "https://mcp.sentry.dev"}), "");
    EXPECT_EQ(manifest.EffectiveRegistryURL("other"), "https://r.example");
    EXPECT_EQ(manifest.EffectiveCategories().size(), 10u);
}

class ManifestSourceTest : public testing::Test {
protected:
    void Serve(int status, const std::string& body = "") {
        service.Answer("GET", path, status, body, {{"ETag", "v1"}});
    }

    const std::string path = "/api/wenlo/mcp-manifest";
    test::TemporaryHome home;
    const std::string cache = home.File(".kovowenlo/mcp-manifest.json");
    test::ScriptedServer service;
    test::Variable account{"KOVOWENLO_ACCOUNT_HOST", service.Url()};
    base::Context ctx;
};

TEST_F(ManifestSourceTest, KeepsTheLastAnswerAlsoForTheNextStart) {
    ManifestSource eager(0s);
    Serve(200, R"({"version":3})");
    EXPECT_EQ(eager.Current(ctx).Version, 3);
    EXPECT_EQ(files::Read(cache), R"({"etag":"v1","manifest":{"version":3}})");
    for (const int status : {304, 500, 200}) {
        Serve(status, status == 200 ? "rubbish" : "");
        EXPECT_EQ(eager.Current(ctx).Version, 3) << status;
        EXPECT_EQ(ManifestSource().Current(ctx).Version, 3) << status;
    }
    EXPECT_EQ(service.WaitFor(path, 2).Headers.Get("If-None-Match"), "v1");
    ASSERT_TRUE(files::Write(cache, R"({"version":4})"));
    EXPECT_EQ(ManifestSource().Current(ctx).Version, 4);
}

TEST_F(ManifestSourceTest, WaitsAfterAFailureButNotAfterACallerWhoLeft) {
    ManifestSource source;
    base::Context left;
    left.Cancel();
    source.Current(left);
    const auto before = service.Requests().size();
    source.Current(ctx);
    source.Current(ctx);
    EXPECT_EQ(service.Requests().size(), before + 1);
}

TEST_F(ManifestSourceTest, WithAnOwnCloudOnlyAGivenAddressIsAsked) {
    Serve(200, R"({"version":3})");
    EXPECT_EQ(ManifestSource().Current(ctx).Version, 3);
    const test::Variable noAccount("KOVOWENLO_ACCOUNT_HOST", std::nullopt), key("KOVOWENLO_API_KEY", "k"),
        cloud("KOVOWENLO_CLOUD_BASE_URL", "https://own.example/v1");
    EXPECT_EQ(ManifestSource().Current(ctx).Version, 0);
    const test::Variable given("KOVOWENLO_MCP_MANIFEST_URL", service.Url() + path);
    EXPECT_EQ(ManifestSource().Current(ctx).Version, 3);
}

}  // namespace
}  // namespace mcp
