#include "orchestrator/test_engine.h"

namespace orchestrator {
namespace {

class Models : public testing::Test {
protected:
    Models() {
        engine.Cloud.Server.Answer(
            "GET", "/v1/models", 200,
            R"({"data":[{"id":"Plain"},{"id":"big:70b","reasoning_mode":" Effort","default":true,
                                       "supports_tools":true,"context_length":9}]})");
    }
    answered show(std::string body) { return engine.Ask("POST", "/api/show", std::move(body)); }

    orchestrator::engine engine{{.Makers = true}};
};

TEST_F(Models, AreListedAsCloudModels) {
    auto list = json::Read<sdk::ListResponse>(engine.Ask("GET", "/api/tags").Body);
    ASSERT_EQ(list->Models.size(), 2u);
    EXPECT_EQ(list->Models[1].Name, "big:70b:cloud");
    EXPECT_EQ(list->Models[1].RemoteModel, "big:70b");
    EXPECT_EQ(list->Models[1].RemoteHost, engine.Cloud.Server.Url());
    EXPECT_EQ(engine.Ask("GET", "/api/experimental/model-recommendations").Body,
              R"({"recommendations":[{"model":"Plain:cloud","description":"Orvanta cloud model",)"
              R"("capabilities":["completion"]},{"model":"big:70b:cloud","description":"Orvanta cloud model",)"
              R"("context_length":9,"capabilities":["completion","tools"],"default":true}]})");
}

TEST(OwnModels, AreNotCalledTheMakers) {
    orchestrator::engine engine;
    engine.Cloud.Server.Answer("GET", "/v1/models", 200, R"({"data":[{"id":"mine"}]})");
    const auto listed = engine.Ask("GET", "/api/experimental/model-recommendations").Body;
    EXPECT_TRUE(listed.contains("mine:cloud") && !listed.contains("Orvanta")) << listed;
    orchestrator::engine refusing;
    refusing.Cloud.Server.Answer("GET", "/v1/models", 401, "");
    EXPECT_EQ(refusing.Ask("POST", "/api/show", R"({"model":"none"})").Error(),
              "model 'none' is not available on your own cloud");
}

TEST_F(Models, AreShownByAnyOfTheirNames) {
    for (auto body :
         {R"({"model":"BIG:70b"})", R"({"name":"big:70b:cloud"})", R"({"model":"big:70b-cloud","name":"x"})"}) {
        auto answer = json::Read<sdk::ShowResponse>(show(body).Body);
        ASSERT_TRUE(answer) << body;
        EXPECT_EQ(answer->RemoteModel, "big:70b") << body;
        EXPECT_EQ(json::Write(answer->ModelInfo), R"({"context_length":9})");
        EXPECT_EQ(answer->Capabilities, (std::vector<std::string>{"completion", "tools", "thinking"}));
    }
    EXPECT_NE(show(R"({"model":"plain"})").Body.find(R"("model_info":{},"capabilities":["completion"])"),
              std::string::npos);
}

TEST_F(Models, AreRefusedInWords) {
    const struct {
        const char* body;
        int status;
        const char* error;
    } cases[] = {
        {"", 400, "missing request body"},
        {"{}", 400, "model is required"},
        {R"({"model":" "})", 400, "model is required"},
        {R"({"model":"a b"})", 400, "invalid model name"},
        {R"({"model":"m:local:cloud"})", 400, R"(use either :local or :cloud, not both: "m:local:cloud")"},
        {R"({"model":"none:cloud"})", 404, "model 'none:cloud' is not available on Orvanta"},
    };
    for (const auto& c : cases) {
        auto answer = show(c.body);
        EXPECT_EQ(answer.Status, c.status) << c.body;
        EXPECT_EQ(answer.Error(), c.error);
    }
    EXPECT_TRUE(show(R"({"model":"m:local"})").Error().starts_with("local models are not available: "));
    test::Variable off("KOVOWENLO_NO_CLOUD", "1");
    EXPECT_EQ(show(R"({"model":"plain"})").Status, 403);
    EXPECT_EQ(show(R"({"model":"plain"})").Error(),
              "Kovo Wenlo cloud is disabled: remote model details are unavailable");
}

}  // namespace
}  // namespace orchestrator
