// Carries out a recipe's steps until one needs somebody's decision. Begin with ReplayRecipe.
#pragma once
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "assistant/browser/page/records.h"
#include "assistant/skills/recipe.h"
#include "base/context.h"

namespace tools {

// What a replay needs of the browser.
class RecipeDriver {
public:
    virtual ~RecipeDriver() = default;

    virtual std::string Address(base::Context& ctx) = 0;
    // Waits until the address holds `part` and its page has settled.
    virtual bool AtAddress(base::Context& ctx, const std::string& part, browser::Duration limit) = 0;
    // Acts, lets the page settle, and says what it did. It is logged as `own`, the recipe's step; without one
    // it only clears the way for another.
    virtual base::Result<std::string> Do(base::Context& ctx, const assistant::RecipeStep& step,
                                         const browser::Target& target, const assistant::RecipeStep* own) = 0;
    virtual browser::Identity Identify(base::Context& ctx, const browser::Target& target,
                                       browser::Purpose purpose) = 0;
    // Waits until one element or several fit.
    virtual bool TargetShows(base::Context& ctx, const browser::Target& target, browser::Duration limit) = 0;
    virtual base::Result<> Open(base::Context& ctx, const std::string& address,
                                const assistant::RecipeStep& own) = 0;
    virtual base::Result<> Finish(base::Context& ctx) = 0;  // looks again at what was filled in this call
    virtual std::string Options(base::Context& ctx, const assistant::RecipeStep& decide) = 0;
    virtual bool PersonHolds() = 0;
    virtual std::string Dialog() = 0;  // which the page is showing; empty: none
    // That the run was there and had nothing to do: a recipe that is saved of it keeps the step.
    virtual void Note(base::Context& ctx, const assistant::RecipeStep& own) = 0;
    // Whether the last press has changed nothing and sent nothing, up to now.
    virtual bool WasInVain(base::Context& ctx) = 0;
    virtual bool Shows(base::Context& ctx, const std::string& text, browser::Duration limit) = 0;
    virtual std::string State(base::Context& ctx) = 0;  // the page, for the model
};

enum class ReplayStop {
    End,
    Decide,
    HandOver,
    Person,     // they hold the tab
    Dialog,     // the page is showing one, and the step has to wait for its answer
    Refused,    // the step is theirs
    Deviation,  // the step failed
    Check,      // the page is not what was expected
};

// Steps count from 0.
struct ReplayOutcome {
    std::size_t Start = 0, At = 0;
    ReplayStop Stop = ReplayStop::End;
    std::string Reason{};  // at a hand-over, the page's address; at a dialog, what it says
    std::string PageText{};
    std::vector<std::string> Ran{}, Healed{};
    std::map<std::size_t, assistant::RecipeStep> Fixed{};  // the recipe's own steps, as they should be now
};

// Whether it would pay to do `action` to the element at that step. Fails when nobody can tell.
using PaymentReader = std::function<base::Result<bool>(std::size_t step, const std::string& action,
                                                       const browser::Identity& element)>;

// `steps` are the recipe's own with one run's values in them. Every failure is a stop.
ReplayOutcome ReplayRecipe(base::Context& ctx, RecipeDriver& driver, const assistant::Recipe& recipe,
                           const std::vector<assistant::RecipeStep>& steps, std::size_t from,
                           const PaymentReader& pays);

// The target, made to refuse what only the person may do to it: on whichever element it turns out to mean, and
// however late that comes. Every press and fill of a recipe is aimed through this. `pays` must outlive it.
browser::Target Guarded(browser::Target target, const std::string& action, std::size_t step,
                        const PaymentReader& pays);

}  // namespace tools
