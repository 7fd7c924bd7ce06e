#include "assistant/tools/args/arguments.h"
#include "assistant/tools/browser/recipes/recipes.h"
#include "assistant/tools/browser/texts.h"
#include "assistant/tools/browser/tools.h"
#include "base/text_forms.h"
#include "base/threads.h"

namespace tools {
namespace {

constexpr std::size_t longestTitle = 60;

// The reason's first sentence, cut between words.
std::string askTitle(std::string_view reason) {
    auto title = text::OneLine(reason);
    title = title.substr(0, title.find_first_of(".!?", 1));
    if (text::CountRunes(title) <= longestTitle) return title;
    title.resize(text::CutRunes(title, longestTitle).size());
    if (const auto blank = title.rfind(' '); blank != title.npos && blank > 30) title.resize(blank);
    return title.substr(0, title.find_last_not_of(" ,;:") + 1) + "…";
}

class browserAskUser : public UnaskedBrowserTool, public NeverConcurrent {
public:
    browserAskUser(const BrowserChat& chat, RecipeMemory& recipes)
        : UnaskedBrowserTool(chat, "browser_ask_user", std::string(texts::browser_ask_user),
                             {"title", "reason"}, properties()),
          recipes(recipes) {}

    Classification Classify(const ToolContext&, const Arguments&) const override {
        return {.Summary = "ask the person to take over the browser"};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        const auto reason = TRY(RequiredString(arguments, "reason"));
        const auto title = OptionalString(arguments, "title", askTitle(reason));
        const bool pays = IsPaymentHandOver(ctx, Chat, title + " " + reason);
        std::string kept;
        const auto keep = [&, path = pays ? PathToHere(Chat) : std::vector<RecordedStep>()] {
            kept = KeepRecipeAtHandOver(ctx, Chat, recipes, path);
        };
        base::Threads keeper;  // asks the model about the path while the person pays
        if (pays && !keeper.Start(keep)) keep();
        auto answer = TRY(Chat.Host.AgentAskUser(ctx, Chat.SessionID, title, reason));
        keeper.Join();
        if (pays)
            answer +=
                "\nIf they paid, finish the booking with browser_finish_booking (the outcome, the PNR and "
                "details, the e-ticket saved).";
        return ToolResult{.Content = kept.empty() ? answer : answer + "\n" + kept};
    }

private:
    static std::vector<Property> properties() {
        return {
            {"title", schema::String("What you need them to do, in a few words, as a heading: 'Sign in to the "
                                     "booking site', 'Solve the CAPTCHA', 'Choose a seat and pay'.")},
            {"reason", schema::String("How, in one to three short sentences: 'Click VIEW PRICES on the flight "
                                      "you want, sign in and pay. Hand back when you are done.'")},
        };
    }

    RecipeMemory& recipes;
};

}  // namespace

BrowserToolPtr NewBrowserAskUser(const BrowserChat& chat, RecipeMemory& recipes) {
    return std::make_shared<browserAskUser>(chat, recipes);
}

}  // namespace tools
