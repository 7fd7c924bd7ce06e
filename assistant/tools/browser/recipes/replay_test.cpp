// The rules of a replay, on a page that is only a table. ../recipes_test.cpp has the real browser.
#include "assistant/tools/browser/recipes/replay.h"

#include <gmock/gmock.h>

namespace tools {
namespace {

using assistant::RecipeStep;
using browser::Duration;
using browser::Identity;
using browser::Target;
using testing::ElementsAre;
using testing::IsEmpty;
using enum ReplayStop;

class Replay : public testing::Test, RecipeDriver {
protected:
    ReplayOutcome run(const std::vector<RecipeStep>& steps) {
        recipe.Steps = steps;
        return ReplayRecipe(ctx, *this, recipe, recipe.Bind({{"what", "Big red round button"}}).value(), 0,
                            [](auto, auto&, auto& element) { return element.Name == "Zamawiam"; });
    }
    void show(const std::string& target, const std::string& name, const std::string& kind = "") {
        elements[target] = {.State = "found", .Role = "button", .Name = name, .Kind = kind};
    }

    base::Context ctx;
    assistant::Recipe recipe{.Params = {{.Name = "what"}}};
    std::map<std::string, Identity> elements;  // by the words of the target that finds each
    std::vector<base::Error> failures;         // of the next actions on what is there
    std::vector<std::string> done, recorded;
    std::string leadsTo = "/here";  // once something has been done
    bool held = false;
    std::string dialog;

private:
    static std::string wordsOf(const Target& target) {
        return target.Describe() + (target.Front ? " in front" : "");
    }
    base::Result<std::string> Do(base::Context&, const RecipeStep& step, const Target& target,
                                 const RecipeStep* own) override {
        if (!target.Empty()) {
            const auto found = elements.find(wordsOf(target));
            if (found == elements.end())
                return base::Error::Of(browser::TargetError{.Message = "missing", .Missing = true});
            TRY(target.Vet(found->second));
        }
        if (!failures.empty()) {
            const auto failure = failures.front();
            failures.erase(failures.begin());
            return failure;
        }
        if (own) recorded.push_back(own->Words());
        return done.emplace_back(step.Action + " " + (step.Text.empty() ? wordsOf(target) : step.Text));
    }
    Identity Identify(base::Context&, const Target& target, browser::Purpose) override {
        return elements.contains(wordsOf(target)) ? elements[wordsOf(target)] : Identity{};
    }
    bool TargetShows(base::Context&, const Target& target, Duration) override {
        return elements.contains(wordsOf(target));
    }
    std::string Address(base::Context&) override { return done.empty() ? "/here" : leadsTo; }
    bool AtAddress(base::Context&, const std::string& part, Duration) override { return part == "/here"; }
    bool Shows(base::Context&, const std::string& text, Duration) override { return text == "Hello"; }
    base::Result<> Open(base::Context&, const std::string&, const RecipeStep& own) override {
        recorded.push_back(own.Words());
        return {};
    }
    base::Result<> Finish(base::Context&) override { return {}; }
    std::string Options(base::Context&, const RecipeStep&) override { return "options"; }
    std::string State(base::Context&) override { return "state"; }
    bool PersonHolds() override { return held; }
    std::string Dialog() override { return dialog; }
    void Note(base::Context&, const RecipeStep& own) override { recorded.push_back(own.Words()); }
    bool WasInVain(base::Context&) override { return leadsTo == "/here"; }
};

TEST_F(Replay, SaysWhatItRanAndRecordsWhatActed) {
    const auto outcome = run({{.Action = "open", .Text = "/a"},
                              {.Action = "click", .Name = "Banner", .Optional = true},
                              {.Action = "wait", .Text = "Hello"},
                              {.Action = "press", .Text = "Enter", .Optional = true}});
    EXPECT_EQ(outcome.Stop, End);
    EXPECT_THAT(outcome.Ran, ElementsAre("1. opened /a", R"(2. skipped "Banner" (not shown))",
                                         R"(3. the page shows "Hello")", "4. press Enter"));
    EXPECT_THAT(recorded, ElementsAre("Open /a", "Press the keys Enter (when it shows)"));
}

TEST_F(Replay, StopsAndSaysWhy) {
    show(R"("Go")", "Go");
    show(R"("Pay")", "Pay now");
    show(R"("Code")", "Code", "otp");
    show(R"("PIN")", "PIN");
    show(R"("Order")", "Zamawiam");
    show(R"("Finish" in front)", "Place order");
    const auto pays = R"(button "Pay now" would pay or order: that press is the person's)";
    const struct {
        RecipeStep step;
        ReplayStop stop;
        std::string reason;
    } cases[] = {
        {{.Action = "decide"}, Decide, ""},
        {{.Action = "handover"}, HandOver, "/here"},
        {{.Action = "click", .Name = "Gone"}, Deviation, "missing"},
        {{.Action = "wait", .Text = "Bye", .Optional = true}, Check, R"(the page never showed "Bye")"},
        {{.Action = "click", .Name = "Go", .Expect = {{.URL = "/there"}}},
         Check,
         R"(after it the address should hold "/there", and it is /here)"},
        {{.Action = "click", .Name = "Go", .Expect = {{"/here", "Bye"}}},
         Check,
         R"(after it the page should show "Bye", and does not)"},
        {{.Action = "click", .Name = "Pay"}, Refused, pays},
        {{.Action = "press", .Name = "Pay", .Text = "Enter"}, Refused, pays},
        {{.Action = "click", .Name = "Order"},
         Refused,
         R"(button "Zamawiam" would pay or order: that press is the person's)"},
        {{.Action = "type", .Name = "Pay", .Text = "x"}, Refused, pays},
        {{.Action = "click", .Name = "Finish"},
         Refused,
         R"(button "Place order" would pay or order: that press is the person's)"},
        {{.Action = "type", .Name = "Code"},
         Refused,
         R"(button "Code" takes a one-time code, which only the person enters: recipes never do)"},
        {{.Action = "type", .Name = "PIN"},
         Refused,
         R"(button "PIN" takes payment details, a password or a code: only the person enters those)"},
    };
    for (const auto& c : cases) {
        const auto outcome = run({c.step, {.Action = "open"}});
        EXPECT_EQ(outcome.Stop, c.stop) << c.step.Words();
        EXPECT_EQ(outcome.Reason, c.reason);
        EXPECT_EQ(outcome.At, 0);
    }
    EXPECT_THAT(done, testing::Each(R"(click "Go")"));

    const RecipeStep go{.Action = "click", .Name = "Go"};
    failures = {browser::ErrHeld};
    EXPECT_EQ(run({go}).Stop, Person);
    held = true;
    EXPECT_EQ(run({go}).Stop, Person);
    ctx.Cancel();
    EXPECT_EQ(run({go}).Reason, "cancelled");
}

TEST_F(Replay, StopsForASignInOnlyWhereItIsAskedFor) {
    const RecipeStep signIn{
        .Action = "decide", .Optional = true, .Ask = "sign in and hand back", .Deed = "sign in"};
    auto onTwoPages = signIn;
    onTwoPages.Name = "Email";
    EXPECT_THAT(run({signIn, onTwoPages}).Ran, ElementsAre("1. skipped the sign-in (not asked for)",
                                                           "2. skipped the sign-in (not asked for)"));
    EXPECT_EQ(recorded.size(), 2);
    show("input[type=password]", "Passwort");
    EXPECT_EQ(run({signIn}).Reason, "sign in and hand back");
    show(R"("Email")", "Email");
    EXPECT_EQ(run({onTwoPages}).Stop, Refused);
}

TEST_F(Replay, FindsWhatHasChanged) {
    const struct {
        std::string name, foundAs, how, fixed;
    } cases[] = {
        {"Go", R"("Go")", "the same name in another role", R"(Press "Go")"},
        {"Go", R"(link "Go" in front)", "the one in front of several alike", ""},
    };
    for (const auto& c : cases) {
        elements.clear();
        show(c.foundAs, "New");
        auto outcome = run({{.Action = "click", .Role = "link", .Name = c.name}});
        EXPECT_THAT(outcome.Healed, ElementsAre(testing::EndsWith(c.how + R"( fitted (button "New"))")));
        EXPECT_EQ(outcome.Fixed.empty() ? "" : outcome.Fixed[0].Words(), c.fixed);
    }
    // What is left of its name finds another control on a day without it.
    show(R"(link "Delete")", "Delete account");
    EXPECT_EQ(run({{.Action = "click", .Role = "link", .Name = "Delete draft"}}).Stop, Deviation);
}

TEST_F(Replay, ClosesCoversButNeverByPaying) {
    show(R"("Go")", "Go");
    show(R"("Close")", "Close");
    show(R"("Later")", "Buy now");
    recipe.Dismiss = {"Absent", "Close", "Later"};
    failures = {browser::ErrCovered};
    EXPECT_THAT(run({{.Action = "click", .Name = "Go"}}).Healed,
                ElementsAre(R"(closed a pop-up with "Close" before "Go")"));
    EXPECT_THAT(std::exchange(done, {}), ElementsAre(R"(click "Close")", R"(click "Go")"));

    recipe.Dismiss = {"Later"};
    failures = {browser::ErrCovered};
    EXPECT_EQ(run({{.Action = "click", .Name = "Go"}}).Stop, Refused);
    EXPECT_THAT(done, IsEmpty());
}

TEST_F(Replay, TypesLessForASuggestionAndPressesAgainInFront) {
    show(R"("From")", "From");
    failures = {browser::ErrNoSuggestion, browser::ErrNoSuggestion};
    EXPECT_THAT(run({{.Action = "type", .Name = "From", .Choose = "Jaipur, Rajasthan, India"}}).Healed,
                ElementsAre(R"(no suggestion came for "Jaipur, Rajasthan, India"; it did for "Jaipur")"));

    show(R"("From" in front)", "From");
    EXPECT_THAT(run({{.Action = "click", .Name = "From", .Expect = {{.URL = "/there"}}}}).Healed,
                ElementsAre(R"(step 1's press went nowhere; pressed again, the "From" in front)"));

    done.clear();
    leadsTo = "/sign-in";
    EXPECT_EQ(run({{.Action = "click", .Name = "From", .Expect = {{.URL = "/there"}}}}).Stop, Check);
    EXPECT_THAT(done, ElementsAre(R"(click "From")"));
}

}  // namespace
}  // namespace tools
