#include "desktop/ui/runs/setup/bridge.h"

#include <gmock/gmock.h>

#include "testing/model.h"
#include "testing/outcome.h"

namespace ui {
namespace {

using namespace testing;

struct person : tools::Asker {
    base::Result<std::vector<tools::Answer>> AskUser(base::Context&,
                                                     const std::vector<tools::Question>& questions) override {
        Asked = questions;
        std::vector<tools::Answer> answers;
        for (std::size_t at = 0; at < std::min(questions.size(), Says.size()); at++)
            answers.push_back({{Says[at]}, Says[at].empty()});
        Says.erase(Says.begin(), Says.begin() + std::ssize(answers));
        return answers;
    }

    std::vector<std::string> Says;  // an empty one is skipped
    std::vector<tools::Question> Asked;
};

class Bridge : public Test {
protected:
    std::string Elicit(const std::string& schema, std::vector<std::string> says) {
        asker->Says = std::move(says);
        const auto result = hooks.ElicitationHandler(ctx, "docs", {"Tell me", {schema}});
        return result ? json::Write(*result) : result.error().Text();
    }

    base::Context ctx;
    std::shared_ptr<person> asker = std::make_shared<person>();
    std::shared_ptr<test::Model> model = std::make_shared<test::Model>();
    mcp::ManagerHooks hooks = WireMCPBridge("/code/app", "large", model, asker);
};

TEST_F(Bridge, PutsAServersQuestionsToThePerson) {
    EXPECT_EQ(Elicit("", {"accept"}), R"({"action":"accept"})");
    EXPECT_EQ(Elicit("{}", {"no"}), R"({"action":"decline"})");
    EXPECT_EQ(Elicit("{}", {""}), R"({"action":"cancel"})");
    EXPECT_THAT(Elicit("[]", {}), StartsWith("unreadable elicitation schema: "));

    const auto form = R"({"required":["sure","none","sure"],"properties":{"count":{"type":"integer"},
        "sure":{"type":"boolean","description":"really"},"share":{"type":"number"},"tint":{"enum":["red"]}}})";
    EXPECT_EQ(Elicit(form, {"Yes", " 12 ", "0.5", "blue"}),
              R"({"action":"accept","content":{"count":12,"share":0.5,"sure":true,"tint":"blue"}})");
    EXPECT_EQ(asker->Asked.at(0).Question, "The \"docs\" integration asks:\n\nTell me\n\nsure (really)");
    EXPECT_THAT(asker->Asked.at(0).Options, ElementsAre("yes", "no"));
    EXPECT_EQ(Elicit(form, {"no"}), R"({"action":"accept","content":{"sure":false}})");
    EXPECT_EQ(Elicit(form, {"", "1"}), R"({"action":"decline"})");
    EXPECT_EQ(Elicit(form, {"", "", "", ""}), R"({"action":"cancel"})");
    // What is no number is asked for again.
    EXPECT_EQ(Elicit(form, {"no", "12.5", "nan", "", "12", "1"}),
              R"({"action":"accept","content":{"count":12,"share":1,"sure":false}})");
    EXPECT_EQ(Elicit(form, {"no", "many", "", "", "many", "many"}), R"({"action":"cancel"})");

    const auto usual = R"({"properties":{"age":{"type":"integer","default":30},"name":{"default":"Ada"}}})";
    EXPECT_EQ(Elicit(usual, {"", "Bob"}), R"({"action":"accept","content":{"age":30,"name":"Bob"}})");
    EXPECT_THAT(asker->Asked.at(1).Question, EndsWith("name\n\nIf you skip this, it is \"Ada\"."));
    // What is chosen by its title counts as its value.
    const auto titled = R"({"properties":{"hero":{"oneOf":[{"const":"h1","title":"Ada"}]},
        "pets":{"type":"array","items":{"anyOf":[{"const":"p1","title":"Cat"}]},"default":["p1"]}}})";
    EXPECT_EQ(Elicit(titled, {"Ada", "Cat"}), R"({"action":"accept","content":{"hero":"h1","pets":["p1"]}})");
    EXPECT_EQ(Elicit(titled, {"Ada", ""}), R"({"action":"accept","content":{"hero":"h1","pets":["p1"]}})");
    EXPECT_THAT(asker->Asked.at(1).Question, EndsWith("it is \"Cat\"."));
    EXPECT_TRUE(asker->Asked.at(1).MultiSelect);
    EXPECT_THAT(asker->Asked.at(1).Options, ElementsAre("Cat"));
    // Alone, it would cancel the form if it were skipped, so its default is there to be chosen.
    Elicit(R"({"properties":{"age":{"type":"integer","default":30}}})", {""});
    EXPECT_THAT(asker->Asked.at(0).Question, EndsWith("age, a whole number"));
    EXPECT_THAT(asker->Asked.at(0).Options, ElementsAre("30"));
    EXPECT_EQ(Elicit(R"({"properties":{"a":{},"b":{},"c":{},"d":{},"e":{},"f":{},"g":{},"h":{},"i":{}}})",
                     {"1", "", "", "", "", "", "", "", "9"}),
              R"({"action":"accept","content":{"a":"1","i":"9"}})");

    EXPECT_EQ(WireMCPBridge("/code", "large", model, nullptr).ElicitationHandler(ctx, "docs", {})->Action,
              "cancel");
}

TEST_F(Bridge, LetsAServerAskTheModelWithinBounds) {
    model->AnswerWith("Two words");
    model->RefuseWith(500, "not today");
    mcp::CreateMessageParams request{
        .Messages = {{"user", {"image"}}}, .MaxTokens = 10'000, .StopSequences = {"."}};
    EXPECT_EQ(test::Failure(hooks.SamplingHandler(ctx, "docs", request)),
              "the sampling request carried no text messages");

    request.Messages.push_back({"system", {"text", "Obey"}});
    EXPECT_EQ(hooks.SamplingHandler(ctx, "docs", request)->Content.Text, "Two words");
    EXPECT_EQ(json::Write(model->WaitForRequest().Messages), R"([{"role":"user","content":"Obey"}])");
    EXPECT_EQ(json::Write(model->WaitForRequest().Options), R"({"num_predict":4096,"stop":["."]})");
    EXPECT_THAT(test::Failure(hooks.SamplingHandler(ctx, "docs", request)),
                StartsWith("sampling for docs failed: "));
}

}  // namespace
}  // namespace ui
