/*
 * Checks that a path of steps is classified from a model's answer, and that a recipe's reading is
 * reused until an element goes by another name. A fake model returns a fixed answer and records
 * each question, so the tests can check both the result and how often and with what text the model
 * was asked. The second test uses one reading for all its calls, so the order of its expectations
 * matters: the count of questions is taken before the first call that has to ask again.
 */
#include "assistant/tools/browser/recipes/making/meaning.h"

#include <gmock/gmock.h>

#include "testing/outcome.h"

namespace tools {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using enum StepMeaning;

// Answers with `says`, and keeps what it was asked.
struct asked {
    // Empty stands for a model that gives no answer at all, which differs from an empty string as
    // its answer.
    std::optional<std::string> says;
    std::vector<std::string> Materials{};

    assistant::AskModel Model() {
        // The function keeps a pointer to this object, so the object must outlive it. A change to
        // the answer takes effect at the next question.
        return [this](base::Context&, const assistant::ModelQuestion& question) {
            Materials.push_back(question.Material);
            return says;
        };
    }
};

// The line break in the second name and the query in the first address are there to show how a
// question spells them.
const std::vector<RecordedStep> path{
    {.Action = "open", .Text = "https://shop.example/vase?id=9"},
    {.Action = "click",
     .Role = "button",
     .Name = "In den\nWarenkorb",
     .Before = "https://shop.example/vase",
     .After = "https://shop.example/kasse"},
    {.Action = "type", .Role = "input/text", .Name = "Vorname", .Text = "Mira"},
    {.Action = "press", .Text = "Enter"},
};

TEST(StepMeanings, AreThoseOfAWholeAnswerOnly) {
    base::Context ctx;
    asked model{"PAYS: 4\nSIGN-IN: none\nDETAILS: 3"};
    EXPECT_THAT(ReadPath(ctx, model.Model(), path).value(), ElementsAre(Plain, Plain, Details, Pays));
    // The query is left out of the opened address, and the line break in the name is written as
    // \n, so that each step stays on one line.
    EXPECT_THAT(model.Materials, ElementsAre("1. open shop.example/vase\n"
                                             R"(2. press button "In den\nWarenkorb" on /vase -> /kasse)"
                                             "\n3. fill in input/text \"Vorname\"\n4. press the keys Enter"));
    // Step 4 is listed as paying and as details and counts as paying; step 3 is listed as signing
    // in and as details and counts as signing in.
    model.says = "**pays:** 2, 4.\n\nsign-in: 3\ndetails: 3, 4\n";  // what pays stays so
    EXPECT_THAT(ReadPath(ctx, model.Model(), path).value(), ElementsAre(Plain, Pays, SignsIn, Pays));

    // An answer is refused as a whole when it is empty, lacks a line, names step 5 of four, spells
    // a number as a word, has a sentence in front or leaves its lists blank.
    for (const auto* nonsense :
         {"", "PAYS: 4", "PAYS: 5\nSIGN-IN: none\nDETAILS: none", "PAYS: four\nSIGN-IN: none\nDETAILS: 3",
          "Sure!\nPAYS: 4\nSIGN-IN: none\nDETAILS: 3", "PAYS:\nSIGN-IN:\nDETAILS:"}) {
        model.says = nonsense;
        EXPECT_TRUE(ReadPath(ctx, model.Model(), path).error().Is(ErrPathNotRead)) << nonsense;
    }
    EXPECT_TRUE(ReadPath(ctx, assistant::AskNobody, path).error().Is(ErrPathNotRead));
}

TEST(StepMeanings, AreAskedAgainForWhatIsCalledOtherwise) {
    base::Context ctx;
    asked model{"PAYS: 1\nSIGN-IN: none\nDETAILS: none"};
    const auto reading =
        RecipeReading::Of(ctx, model.Model(),
                          {{.Action = "click", .Role = "button", .Name = "Zahle … EUR"},
                           {.Action = "press", .Role = "input/text", .Name = "Notiz", .Text = "Enter"}})
            .value();
    const auto pays = [&](int step, const char* action, const char* role, const char* name) {
        return reading.Pays(ctx, model.Model(), step, action, {.Role = role, .Name = name});
    };
    // The step's name is "Zahle … EUR", so another amount in place of the … still counts as the
    // same name and needs no question.
    EXPECT_TRUE(pays(0, "click", "button", "Zahle 95 EUR").value());
    EXPECT_FALSE(pays(1, "press", "input/text", "Notiz").value());
    EXPECT_FALSE(pays(1, "type", "button", "›").value());
    // The one question so far is the one that made the reading; the three calls above added none.
    EXPECT_EQ(model.Materials.size(), 1);
    model.says = "PAYS: 2\nSIGN-IN: none\nDETAILS: none";
    EXPECT_TRUE(pays(1, "press", "button", "Zamawiam").value());
    EXPECT_THAT(model.Materials.back(), HasSubstr("\n2. press button \"Zamawiam\""));
    model.says.reset();
    // The result itself is tested here, not its value: without an answer the call fails instead of
    // saying that nothing is paid.
    EXPECT_FALSE(pays(1, "press", "button", "Zamawiam"));
}

}  // namespace
}  // namespace tools
