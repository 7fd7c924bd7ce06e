#include "orchestrator/cloud/model_list.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "base/files/files.h"
#include "config/home.h"
#include "internal/wenloconfig/wenloconfig.h"
#include "orchestrator/cloud/cloud.h"
#include "testing/cloud.h"

namespace orchestrator {
namespace {

using namespace std::chrono_literals;

class ModelList : public testing::Test {
protected:
    void answer(int status, std::string body = "") {
        cloud.Server.Answer("GET", "/v1/models", status, std::move(body));
    }
    std::size_t fetches() const { return cloud.Server.Requests("/v1/models").size(); }
    sdk::ServerlessStatusResponse after(std::chrono::nanoseconds time) {
        now = now + time;
        return list.Get(ctx);
    }

    test::TemporaryHome home;
    test::Cloud cloud;
    base::Context ctx;
    base::Time now = base::Time::Unix(1'800'000'000, 5);
    int pauses = 0;
    const cloudAccess access = chooseCloud();
    wenloconfig::Cache remoteConfig;
    serverlessStatusCache list{access,
                               remoteConfig,
                               {.Now = [this] { return now; },
                                .Sleep = [this](base::Context&, std::chrono::nanoseconds) -> base::Result<> {
                                    pauses++;
                                    return {};
                                }}};
};

TEST_F(ModelList, ReadsTheCloudsDocument) {
    answer(200, R"({"object":"list","data":[{"id":""},{"id":"a","supports_vision":true,"supports_tools":true},
        {"id":"b:7b","default":true,"reasoning_mode":"effort","available_efforts":["low","high"],
         "default_effort":"low","supports_video":true,"context_length":9},{"id":"c","default":true}]})");
    EXPECT_EQ(
        json::Write(after(0s)),
        R"({"available":true,"default_model":"b:7b","models":["a","b:7b","c"],"model_details":[)"
        R"({"name":"a","capabilities":["completion","vision","tools"]},)"
        R"({"name":"b:7b","reasoning_mode":"effort","available_efforts":["low","high"],"default_effort":"low",)"
        R"("context_length":9,"capabilities":["completion","video"]},)"
        R"({"name":"c","capabilities":["completion"]}],"checked_at":"2027-01-15T08:00:00Z"})");

    std::string many = R"({"data":[{"id":"0"})";
    for (int i = 1; i < 600; i++) many += fmt::format(R"(,{{"id":"{}"}})", i);
    answer(200, many + "]}");
    EXPECT_EQ(after(1h).Models.size(), 512u);
    EXPECT_EQ(after(0s).DefaultModel, "0");
}

TEST_F(ModelList, ReadsOtherProvidersDocuments) {
    const struct {
        std::string entry, want;
    } cases[] = {
        {R"("object":"model")", R"("capabilities":["completion","vision","tools"])"},
        {R"("supported_parameters":["tools"],"architecture":{"input_modalities":["text"]})",
         R"("capabilities":["completion","tools"])"},
        {R"("supported_parameters":["seed"],"architecture":{"input_modalities":["text","image"]})",
         R"("capabilities":["completion","vision"])"},
        {R"("capabilities":{"function_calling":false,"vision":false},"max_context_length":9)",
         R"("context_length":9,"capabilities":["completion"])"},
        {R"("context_length":null,"max_model_len":9)",
         R"("context_length":9,"capabilities":["completion","vision","tools"])"},
        {R"("capabilities":["chat"],"architecture":"dense","supported_parameters":null,"max_context_length":"9k")",
         R"("capabilities":["completion","vision","tools"])"},
    };
    for (const auto& c : cases) {
        const auto entries = R"([{"id":"m",)" + c.entry + "}]";
        for (const auto& document : {entries, R"({"data":)" + entries + "}"}) {
            answer(200, document);
            EXPECT_EQ(json::Write(after(1h).ModelDetails), R"([{"name":"m",)" + c.want + "}]") << document;
        }
    }
}

TEST_F(ModelList, TakesAModelForChatsAsTheDefault) {
    answer(
        200,
        R"({"data":[{"id":"text-embedding-3"},{"id":"ocr","capabilities":{"completion_chat":false}},{"id":"big"}]})");
    EXPECT_EQ(after(0s).DefaultModel, "big");
    answer(200, R"({"data":[{"id":"whisper"}]})");
    EXPECT_EQ(after(1h).DefaultModel, "whisper");
    answer(200,
           R"({"data":[{"id":"a-instruct","created":2},{"id":"a","created":1},{"id":"ft:a:b","created":3}]})");
    EXPECT_EQ(after(2h).DefaultModel, "a-instruct");
}

TEST_F(ModelList, SaysWhyThereIsNone) {
    const struct {
        int status;
        std::string reason;
        bool mayHaveUnlisted;
    } cases[] = {
        {401, "the cloud refused the key in KOVOWENLO_API_KEY (401 Unauthorized)", false},
        {404, access.apiURL + "/models answered 404 Not Found; check KOVOWENLO_CLOUD_BASE_URL", true},
        {200, "reading the model list at " + access.apiURL + "/models: ", true},
        {503, "the platform answered 503 Service Unavailable", true},
    };
    for (const auto& c : cases) {
        answer(c.status, "<html>");
        EXPECT_THAT(after(1h).Reason, testing::StartsWith(c.reason));
        EXPECT_EQ(list.MayHaveUnlisted(), c.mayHaveUnlisted) << c.status;
    }
    answer(200, "{}");
    EXPECT_FALSE(after(1h).Available);
    EXPECT_THAT(list.Snapshot().Reason, testing::HasSubstr("lists no models"));
    auto keyAlone = access;
    keyAlone.overridden = false;
    EXPECT_THAT((serverlessStatusCache{keyAlone, remoteConfig, {}}.Get(ctx).Reason),
                testing::HasSubstr("https://api.openai.com/v1"));
    // Beside an account service the address stands for the maker's cloud, which takes this device's key.
    test::Variable noKey("KOVOWENLO_API_KEY", std::nullopt),
        account("KOVOWENLO_ACCOUNT_HOST", "http://127.0.0.1:9");
    ASSERT_TRUE(config::PrivateKeyFile.Write(""));
    const auto makers = chooseCloud();
    EXPECT_THAT((serverlessStatusCache{makers, remoteConfig, {}}.Get(ctx).Reason),
                testing::HasSubstr("id_ed25519 cannot be used"));
}

TEST_F(ModelList, AsksAgainOnlyWhenTheListIsOld) {
    EXPECT_TRUE(after(0s).Available);
    after(59s);
    list.GetFresh(ctx);
    EXPECT_EQ(fetches(), 2u) << "forced";
    list.GetFresh(ctx);
    EXPECT_EQ(fetches(), 2u) << "less than a second old";
    after(60s);
    EXPECT_EQ(fetches(), 3u);
    after(-1h);
    EXPECT_EQ(fetches(), 4u) << "the clock was set back";

    answer(404);
    EXPECT_FALSE(after(60s).Available);
    after(4s);
    EXPECT_EQ(fetches(), 5u);
    after(1s);
    EXPECT_EQ(fetches(), 6u);
}

TEST_F(ModelList, ServesTheLastGoodListThroughAnOutage) {
    after(0s);
    for (int status : {503, 429, 500}) {
        answer(status);
        EXPECT_TRUE(after(60s).Stale);
        EXPECT_EQ(list.Snapshot().Models.size(), 1u);
    }
    EXPECT_EQ(pauses, 1) << "only the first failure is looked at twice at once";
    for (int minutes = 3; minutes < 31; minutes++) EXPECT_TRUE(after(1min).Available) << minutes;
    after(90s);
    EXPECT_FALSE(list.Snapshot().Available);
    EXPECT_TRUE(list.Snapshot().Models.empty());

    answer(200, R"({"data":[{"id":"new"}]})");
    EXPECT_EQ(after(5s).DefaultModel, "new");
    EXPECT_FALSE(list.Snapshot().Stale);
}

TEST_F(ModelList, CountsAnOutageAnewAfterAGap) {
    after(0s);
    answer(503);
    after(60s);
    for (int i = 0; i < 10; i++) EXPECT_TRUE(after(10min).Stale);
}

TEST_F(ModelList, ForgetsTheListWhenTheCloudHasNone) {
    after(0s);
    answer(404);
    EXPECT_FALSE(after(60s).Available);
    answer(503);
    EXPECT_FALSE(after(60s).Stale);
    EXPECT_EQ(pauses, 0);
}

TEST_F(ModelList, IsUnchangedByARequestThatWasGivenUp) {
    after(0s);
    answer(503);
    base::Context gone;
    gone.Cancel();
    now = now + 60s;
    EXPECT_TRUE(list.Get(gone).Available);
    EXPECT_FALSE(list.Snapshot().Stale);
}

TEST_F(ModelList, ServesNothingWhileTheCloudIsOff) {
    test::Variable off("KOVOWENLO_NO_CLOUD", "1");
    EXPECT_FALSE(after(0s).Available);
    EXPECT_THAT(list.Snapshot().Reason, testing::HasSubstr("KOVOWENLO_NO_CLOUD"));
    EXPECT_EQ(fetches(), 0u);
}

TEST(AdminDefaultModel, IsTakenWhenTheListHasIt) {
    const struct {
        const char *admin, *want;
    } cases[] = {{"", "a"}, {"b", "b:7b"}, {" c ", "c:1"}, {"b:7", "a"}, {"unknown", "a"}};
    for (const auto& c : cases) {
        sdk::ServerlessStatusResponse list{.DefaultModel = "a", .Models = {"a", "b:7b", "b:70b", "c:1", "c"}};
        applyAdminDefaultModel(list, c.admin);
        EXPECT_EQ(list.DefaultModel, c.want) << c.admin;
    }
}

}  // namespace
}  // namespace orchestrator
