#include "assistant/tools/browser/recipes/live_driver.h"

#include <fmt/format.h>

#include "assistant/tools/browser/core/admission.h"
#include "assistant/tools/browser/core/noting.h"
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
constexpr std::size_t mostChoices = 30;

const re2::LazyRE2 recordedOption{R"~(^\s*(\S+) "([^"]*)")~"};

base::Result<Deed> deedOf(const RecipeStep& step, const Target& target) {
    if (step.Action == "click") return Deed{.Target = target};
    if (step.Action == "press") return Deed{.Kind = DeedKind::Keys, .Target = target, .Text = step.Text};
    const bool ticks = step.Action == "check";
    if (!ticks && step.Action != "type") return base::Error("a recipe step cannot " + text::Quote(step.Action));
    return Deed{.Kind = DeedKind::Fill,
                .Target = target,
                .Text = ticks && step.Text.empty() ? "yes" : step.Text,
                .Choose = step.Choose};
}

std::string inWords(const RecipeStep& step, const Done& done) {
    if (step.Action == "click") return DismissedNote(done.Acted.Dismissed) + "pressed " + done.Acted.Label();
    return done.Sentence.ends_with('.') ? done.Sentence.substr(0, done.Sentence.size() - 1) : done.Sentence;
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

// Those that the step may mean, by the one name that they have: none.
std::vector<std::string> namelessAmong(const std::vector<browser::SnapItem>& items, const RecipeStep& asked) {
    std::vector<std::string> lines;
    for (const auto& item : items)
        if (item.Role == asked.Role &&
            (item.Name.empty() || IsCalledByItsText(item.Role, item.Name, item.Value)))
            lines.push_back(item.Line());
    for (std::size_t at = 0; at < lines.size(); at++)
        if (asked.Place == fmt::format("{} of {}", at + 1, lines.size())) return {lines[at]};
    return lines;
}

std::string decisionView(base::Context& ctx, browser::Page& page, const RecipeStep& decide) {
    base::Context brief(ctx, 6s);
    const auto snapshot = page.Snapshot(brief, {.Limit = 400});
    if (!snapshot) return PageSummary(ctx, page);

    auto view = fmt::format("Now at {} ({}).", text::Quote(snapshot->Title), snapshot->URL);
    if (const auto preview = page.Preview(brief, 2600); !preview.empty()) view += "\nText: " + preview;
    if (const auto meant = namelessAmong(snapshot->Items, decide); !decide.Role.empty() && !meant.empty())
        return view + (meant.size() == 1 ? "\nIt is this one:\n" : "\nIt is one of these:\n") +
               text::Join(meant, "\n");
    auto lines = choicesAmong(snapshot->Items, decide.Options);
    view += lines.empty() ? "\nElements (act with mark=N):\n" : "\nThe choices (pick with mark=N):\n";
    if (lines.empty())
        for (const auto& item : snapshot->Items)
            if (lines.size() < mostChoices) lines.push_back(item.Line());
    return std::string(text::Trim(view + text::Join(lines, "\n")));
}

}  // namespace

base::Result<std::string> LiveRecipeDriver::Press(base::Context& ctx, const Target& target,
                                                  const RecipeStep& decide) {
    TRY(chat.AgentTab(ctx));  // waits for the person, who may have it since the run stopped
    const auto done = acting.Do(ctx, {.Target = target, .Template = decide, .Decision = true});
    if (!done) return acting.Explain(ctx, done.error());
    acting.Settle(ctx, done->Linger == Linger::Submits ? Pace::Patient : Pace::Brisk);
    return DismissedNote(done->Acted.Dismissed) + done->Acted.Label();
}

bool LiveRecipeDriver::AtAddress(base::Context& ctx, const std::string& part, browser::Duration limit) {
    for (base::Context waiting(ctx, limit); !ContainsFold(Address(ctx), part);)
        if (!Dialog().empty() || !waiting.Sleep(150ms)) return false;
    const auto tab = chat.CurrentTab();
    if (!tab) return false;
    tab->Page().AwaitContent(ctx, SettleBudget);
    tab->Page().Begin(ctx).Settle(ctx, SettleBudget);
    return true;
}

base::Result<std::string> LiveRecipeDriver::Do(base::Context& ctx, const RecipeStep& step, const Target& target,
                                               const RecipeStep* own) {
    auto deed = TRY(deedOf(step, target));
    deed.Aside = !own;
    if (own) deed.Template = *own;
    since.reset();
    const auto done = TRY(acting.Do(ctx, deed));
    const bool leadsOn = step.Expect || done.Linger == Linger::Submits;
    const auto change = acting.Settle(ctx, leadsOn ? Pace::Patient : Pace::Brisk);
    wasInVain = change.Nothing();
    if (step.Expect && wasInVain) since.emplace(acting.Tab().Page().Begin(ctx));
    return inWords(step, done) + StepNote(ctx, chat, acting.Tab(), change);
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

base::Result<> LiveRecipeDriver::Open(base::Context& ctx, const std::string& address, const RecipeStep& own) {
    TRY(CheckBrowsableURL(ctx, address, ""));  // a recipe may be a stranger's: it opens no file
    TRY(acting.Do(ctx, {.Kind = DeedKind::Open, .Text = address, .Template = own}));
    acting.Settle(ctx, Pace::Patient);
    return {};
}

base::Result<> LiveRecipeDriver::Finish(base::Context& ctx) {
    TRY(acting.Finish(ctx));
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

std::string LiveRecipeDriver::Dialog() {
    const auto tab = chat.CurrentTab();
    const auto dialog = tab ? tab->PendingDialog() : std::nullopt;
    return dialog ? fmt::format("{} dialog: {}", dialog->Type, text::Quote(dialog->Message)) : "";
}

void LiveRecipeDriver::Note(base::Context& ctx, const RecipeStep& own) {
    const auto address = Address(ctx);
    chat.Log.Add(chat.SessionID, {.Action = own.Action,
                                  .Before = address,
                                  .After = address,
                                  .Template = own,
                                  .Decision = true,
                                  .Asked = chat.Asked});
}

bool LiveRecipeDriver::WasInVain(base::Context& ctx) {
    return wasInVain && since && since->Settle(ctx, 100ms).Nothing();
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
