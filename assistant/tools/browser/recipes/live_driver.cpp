#include "assistant/tools/browser/recipes/live_driver.h"

#include <fmt/format.h>

#include "assistant/tools/browser/core/action_log.h"
#include "assistant/tools/browser/core/admission.h"
#include "assistant/tools/browser/core/cycle.h"
#include "assistant/tools/browser/core/report.h"
#include "assistant/tools/browser/core/steps.h"
#include "assistant/tools/browser/recipes/making/patterns.h"
#include "assistant/tools/browser/recipes/making/values.h"
#include "base/text.h"

namespace tools {
namespace {

using namespace std::chrono_literals;
using assistant::RecipeStep;
using browser::Target;
using pattern::In;

constexpr auto tabIsGone = "The tab is gone.";
constexpr auto quickSettle = 600ms;
constexpr std::size_t mostChoices = 30;

const re2::LazyRE2 recordedOption{R"~(^\s*(\S+) "([^"]*)")~"};

base::Result<Done> perform(base::Context& ctx, browser::Page& page, const RecipeStep& step,
                           const Target& target) {
    browser::Acted acted;
    if (step.Action == "type" || step.Action == "check") {
        const auto text = step.Action == "check" && step.Text.empty() ? "yes" : step.Text;
        auto sentence = TRY(FillField(ctx, page, {text, step.Choose}, target, acted));
        if (sentence.ends_with('.')) sentence.pop_back();
        return Done{sentence};
    }
    if (step.Action == "click") {
        TRY(page.ClickTarget(ctx, target, acted));
        return Done{DismissedNote(acted.Dismissed) + "pressed " + acted.Label(),
                    PressLingerFor(acted.Role, acted.Name)};
    }
    if (step.Action == "press") {
        const auto keys = SplitKeys(step.Text);
        TRY(page.PressKeys(ctx, keys, target, acted));
        return Done{"pressed " + text::Join(keys, ", "), KeysLinger(keys)};
    }
    return base::Error("a recipe step cannot " + text::Quote(step.Action));
}

// Those that are like what was chosen when the recipe was recorded.
std::vector<std::string> choicesAmong(const std::vector<browser::SnapItem>& items, const std::string& options) {
    std::string role, prefix;
    RE2::PartialMatch(options, *recordedOption, &role, &prefix);
    if (In(options, pattern::Price) || options.contains("(with a price)") || prefix.contains("{{"))
        prefix.clear();
    prefix = text::Trim(std::string_view(prefix).substr(0, prefix.find("…")));

    std::vector<std::string> lines;
    for (const auto& item : items) {
        const bool fits = prefix.empty() ? In(item.Name, pattern::Price) || In(item.Context, pattern::Price)
                                         : text::Lower(item.Name).starts_with(text::Lower(prefix));
        if (fits && (role.empty() || item.Role == role) && lines.size() < mostChoices)
            lines.push_back(item.Line());
    }
    return lines;
}

std::string decisionView(base::Context& ctx, browser::Page& page, const RecipeStep& decide) {
    base::Context brief(ctx, 6s);
    const auto snapshot = page.Snapshot(brief, {.Limit = 400});
    if (!snapshot) return PageSummary(ctx, page);

    auto view = fmt::format("Now at {} ({}).", text::Quote(snapshot->Title), snapshot->URL);
    if (const auto preview = page.Preview(brief, 2600); !preview.empty()) view += "\nText: " + preview;
    auto lines = choicesAmong(snapshot->Items, decide.Options);
    view += lines.empty() ? "\nElements (act with mark=N):\n" : "\nThe choices (pick with mark=N):\n";
    if (lines.empty())
        for (const auto& item : snapshot->Items)
            if (lines.size() < mostChoices) lines.push_back(item.Line());
    return std::string(text::Trim(view + text::Join(lines, "\n")));
}

RecordedStep entryOf(const std::string& action, const browser::Identity& identity, const RecipeStep& own) {
    return {.Action = action,
            .Role = identity.Role,
            .Name = identity.Name,
            .Same = identity.Same,
            .Context = identity.Context,
            .Template = own};
}

}  // namespace

// After a crash the page comes back with empty fields: going on would send half a form.
base::Result<browser::TabPtr> LiveRecipeDriver::agentTab(base::Context& ctx) {
    if (PersonHolds()) return browser::ErrHeld;  // waiting here would act on a page that they have changed
    const auto last = chat.CurrentTab();
    const bool crashed = last && last->Info().Crashed;
    auto tab = TRY(chat.AgentTab(ctx));
    const int now = chat.Host.Generation();
    if (generation && (crashed || *generation != now))
        return base::Error("the page stopped and was opened again: what earlier steps typed is gone");
    generation = now;
    return tab;
}

base::Result<std::string> LiveRecipeDriver::Press(base::Context& ctx, const Target& target,
                                                  const RecipeStep& decide) {
    const auto tab = TRY(chat.AgentTab(ctx));
    auto entry = entryOf("click", IdentifyQuick(ctx, tab->Page(), target), decide);
    entry.Before = PageAddress(ctx, tab->Page());
    const auto done = Do(ctx, {.Action = "click"}, Guarded(target, "click"));
    if (!done) return ExplainTargetError(ctx, tab->Page(), done.error());
    entry.After = Address(ctx);
    entry.Decision = true;
    chat.Log.Add(chat.SessionID, std::move(entry));

    constexpr std::string_view verb = "pressed ";
    return done->starts_with(verb) ? done->substr(verb.size()) : *done;
}

bool LiveRecipeDriver::AtAddress(base::Context& ctx, const std::string& part, browser::Duration limit) {
    for (base::Context waiting(ctx, limit); !ContainsFold(Address(ctx), part);)
        if (!waiting.Sleep(150ms)) return false;
    const auto tab = chat.CurrentTab();
    if (!tab) return false;
    tab->Page().AwaitContent(ctx, SettleBudget);
    tab->Page().Begin(ctx).Settle(ctx, SettleBudget);
    return true;
}

base::Result<std::string> LiveRecipeDriver::Do(base::Context& ctx, const RecipeStep& step,
                                               const Target& target) {
    const auto tab = TRY(agentTab(ctx));
    auto& page = tab->Page();
    auto watch = page.Begin(ctx);
    const auto done = TRY(perform(ctx, page, step, target));
    const bool leadsOn = step.Expect || done.Linger == Linger::Submits;
    if (!leadsOn) watch.Quick();
    const auto change = leadsOn ? SettleOn(ctx, page, watch, SettleBudget, done.Linger)
                                : SettleOn(ctx, page, watch, quickSettle, Linger::None);
    return done.Sentence + StepNote(ctx, chat, *tab, change);
}

browser::Identity LiveRecipeDriver::Identify(base::Context& ctx, const Target& target,
                                             browser::Purpose purpose) {
    const auto tab = chat.CurrentTab();
    return tab ? IdentifyQuick(ctx, tab->Page(), target, purpose) : browser::Identity{};
}

bool LiveRecipeDriver::TargetShows(base::Context& ctx, const Target& target, browser::Duration limit) {
    const auto tab = chat.CurrentTab();
    return tab && tools::TargetShows(ctx, tab->Page(), limit, target);
}

base::Result<> LiveRecipeDriver::Open(base::Context& ctx, const std::string& address) {
    TRY(CheckBrowsableURL(ctx, address, ""));  // a recipe may be a stranger's: it opens no file
    const auto tab = TRY(agentTab(ctx));
    auto watch = tab->Page().Begin(ctx);
    TRY(tab->Page().Navigate(ctx, address));
    SettleOn(ctx, tab->Page(), watch, SettleBudget, Linger::None);
    return {};
}

std::string LiveRecipeDriver::Options(base::Context& ctx, const RecipeStep& decide) {
    const auto tab = chat.CurrentTab();
    return tab ? decisionView(ctx, tab->Page(), decide) : tabIsGone;
}

bool LiveRecipeDriver::PersonHolds() {
    const auto tab = chat.CurrentTab();
    return tab && tab->HeldByPerson();
}

void LiveRecipeDriver::Record(base::Context& ctx, const RecipeStep& own, const browser::Identity& identity,
                              const std::string& before) {
    auto entry = entryOf(own.Action, identity, own);
    entry.Text = own.Text;
    entry.Before = before;
    entry.After = Address(ctx);
    chat.Log.Add(chat.SessionID, std::move(entry));
}

bool LiveRecipeDriver::Shows(base::Context& ctx, const std::string& text, browser::Duration limit) {
    const auto tab = chat.CurrentTab();
    return tab && tab->Page().WaitPresent(ctx, "", text, limit);
}

std::string LiveRecipeDriver::State(base::Context& ctx) {
    const auto tab = chat.CurrentTab();
    return tab ? PageSummary(ctx, tab->Page()) : tabIsGone;
}

}  // namespace tools
