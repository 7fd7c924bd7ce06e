#include "assistant/browser/page/watch.h"

#include <fmt/format.h>

#include "assistant/browser/devtools/values.h"
#include "assistant/browser/page/frames.h"
#include "base/text.h"

namespace browser {
namespace {

using namespace devtools;
using namespace std::chrono_literals;

constexpr Duration quietTime = 120ms, quietTimeOfNewPage = 300ms;
constexpr Duration step = 25ms;
constexpr auto longestSettle = 45s;

Duration since(Clock::time_point time) {
    return time == Clock::time_point{} ? Duration(1h)
                                       : std::chrono::duration_cast<Duration>(Clock::now() - time);
}

// A changed document counts as `ifChanged`.
std::string askWord(base::Context& ctx, PageCore& page, ScriptCall call, Duration limit,
                    std::string ifChanged) {
    base::Context brief(ctx, limit);
    const auto answer = page.Ask(brief, std::move(call));
    if (!answer) return answer.error().Is(ErrDocumentChanged) ? ifChanged : "";
    return std::string(json::Text(&*answer));
}

}  // namespace

base::Hold TrackRequests(PageCore& page) {
    std::lock_guard lock(page.NetworkMutex);
    if (page.NetworkUsers++ == 0)
        page.Session.Tell("Network.enable", {{"maxTotalBufferSize", 0}, {"maxResourceBufferSize", 0}});
    return base::Hold([&page] {
        std::lock_guard lock(page.NetworkMutex);
        if (--page.NetworkUsers > 0) return;
        page.Session.Tell("Network.disable");
        page.Progress.ForgetRequests();
    });
}

Observation::Observation(base::Context& ctx, PageCore& page)
    : page(page), id(++page.LastWatch), start(page.Progress.Now()), requests(TrackRequests(page)) {
    base::Context brief(ctx, 2s);
    (void)AskFrames(brief, page, {"beginWatch", {{"id", id}}});  // else it begins with the first question
}

bool Observation::PageMovedOn() const {
    const auto now = page.Progress.Now();
    return now.Navigating || now.Dialog || now.Commits != start.Commits ||
           now.SameDocument != start.SameDocument || now.Windows != start.Windows;
}

base::Result<bool> Observation::AnyFrame(base::Context& ctx, std::string_view question) {
    base::Context brief(ctx, 1s);
    const auto answers = TRY(AskFrames(brief, page, {question, {{"id", id}}}));
    return std::ranges::any_of(answers, [](const FrameAnswer& each) { return each.Value == true; });
}

base::Result<Duration> Observation::DocumentQuietFor(base::Context& ctx) {
    base::Context brief(ctx, 1s);
    Duration quiet = 1h;
    for (const auto& answer : TRY(AskFrames(brief, page, {"quietFor", {{"id", id}}})))
        quiet = std::min(quiet, Duration(IntAt(answer.Value, "ms")));
    return quiet;
}

// How much longer nothing has to happen.
base::Result<Duration> Observation::timeToQuiet(base::Context& ctx, const Moment& now, Clock::time_point from) {
    if (now.Navigating) return step;
    const auto needed = now.Commits != start.Commits ? quietTimeOfNewPage : quietTime;
    const auto quiet = std::min({TRY(DocumentQuietFor(ctx)), since(from), since(now.LastRequest)});
    const bool typed = !quick && now.LastKey > start.LastKey;
    const auto left = std::max(needed - quiet, typed ? TypingPause - since(now.LastKey) : Duration(0));
    // Looked at again: the question's answer has brought the events that came before it.
    const auto after = page.Progress.Now();
    const bool busy = after.Navigating || after.YoungRequests > 0 || after.LastRequest != now.LastRequest;
    return busy ? std::max(left, step) : left;
}

// False when the time ran out.
bool Observation::awaitQuiet(base::Context& ctx, Duration budget) {
    const auto first = page.Progress.Now();
    const auto from = first.LastInput > start.LastInput ? first.LastInput : Clock::now();
    for (auto deadline = Clock::now() + budget;;) {
        const auto now = page.Progress.Now();
        if (now.Dialog || page.Session.Obstacle()) return true;
        if (now.Navigating)
            deadline = std::max(deadline, std::min(Clock::now() + budget, began + longestSettle));
        const auto left = timeToQuiet(ctx, now, from).value_or(step);
        if (left <= 0ms) return true;
        if (Clock::now() >= deadline) return false;
        if (!page.Progress.AwaitNews(ctx, now.Version, std::min(left, step))) return false;
    }
}

void Observation::awaitSuggestions(base::Context& ctx, Duration budget) {
    const auto deadline = Clock::now() + 2s;
    bool waited = false;
    while (Clock::now() < deadline && !PageMovedOn() && AnyFrame(ctx, "awaitsSuggestions").value_or(false)) {
        waited = true;
        if (!page.Pause(ctx, 60ms)) return;
    }
    if (waited) awaitQuiet(ctx, budget);
}

void Observation::report(base::Context& ctx, Change& change) {
    base::Context brief(ctx, 2s);
    const auto answers = AskFrames(brief, page, {"endWatch", {{"id", id}}});
    if (!answers) return;
    change.Title = TextAt(answers->front().Value, "title");
    for (const auto& [frame, seen] : *answers) {
        change.Mutations += IntAt(seen, "mutations");
        change.Removed += IntAt(seen, "removed");
        for (const auto& text : ListAt(seen, "texts")) change.Texts.emplace_back(json::Text(&text));
    }
}

Change Observation::Settle(base::Context& ctx, Duration budget) {
    Change change{.StillChanging = !awaitQuiet(ctx, budget)};
    if (!quick && page.Progress.Now().LastKey > start.LastKey) awaitSuggestions(ctx, budget);
    const auto now = page.Progress.Now();
    change.Navigated = now.Commits != start.Commits;
    change.SameDocument = now.SameDocument != start.SameDocument;
    change.Opened = now.Windows != start.Windows;
    change.Dialog = now.Dialog;
    change.Asked = now.Sent != start.Sent;
    if (!change.Navigated && !change.Dialog) report(ctx, change);
    change.Took = since(began);
    End();
    return change;
}

struct Watch::state : Observation {
    using Observation::Observation;
};

Watch::Watch(std::unique_ptr<state> self) : self(std::move(self)) {}
Watch::Watch(Watch&&) noexcept = default;
Watch::~Watch() = default;
Change Watch::Settle(base::Context& ctx, Duration budget) { return self->Settle(ctx, budget); }
void Watch::Quick() { self->Quick(); }
void Watch::End() { self->End(); }

Watch Page::Begin(base::Context& ctx) { return Watch(std::make_unique<Watch::state>(ctx, *core)); }

base::Hold Page::HoldNetwork(base::Context&) {
    auto tracked = std::make_shared<base::Hold>(TrackRequests(*core));
    return base::Hold([alive = core, tracked] { tracked->Release(); });
}

std::optional<Change> Page::AwaitChange(base::Context& ctx, Duration budget, Duration wait, bool heard) {
    Observation observation(ctx, *core);
    for (const auto deadline = Clock::now() + wait; Clock::now() < deadline;) {
        if (observation.PageMovedOn()) return observation.Settle(ctx, budget);
        const auto came = observation.AnyFrame(ctx, heard ? "heard" : "hasNews");
        if (came ? *came : came.error().Is(ErrDocumentChanged)) return observation.Settle(ctx, budget);
        if (!core->Pause(ctx, 60ms) && !observation.PageMovedOn()) break;
    }
    return std::nullopt;
}

std::optional<Change> Page::AwaitLoaded(base::Context& ctx, Duration budget, Duration most, bool thin) {
    const auto reason = [&] { return askWord(ctx, *core, {"loading", {{"thin", thin}}}, 1s, "document"); };
    if (reason().empty()) return std::nullopt;
    Observation observation(ctx, *core);
    for (const auto deadline = Clock::now() + most; Clock::now() < deadline && core->Pause(ctx, 100ms);) {
        const auto why = reason();
        if (why.empty()) break;
        // Some pages simply have little on them.
        if (why == "thin" && core->Progress.Now().Requests == 0 &&
            observation.DocumentQuietFor(ctx).value_or(0s) >= 1s)
            break;
    }
    return observation.Settle(ctx, budget);
}

bool Page::AwaitContent(base::Context& ctx, Duration budget) {
    const auto isBlank = [&] { return !askWord(ctx, *core, {"blank"}, 2s, "document").empty(); };
    if (!isBlank()) return false;
    const auto deadline = Clock::now() + 8s;
    while (Clock::now() < deadline && core->Pause(ctx, 150ms) && isBlank()) continue;
    Begin(ctx).Settle(ctx, budget);
    return true;
}

bool Page::HasNews(base::Context& ctx) {
    base::Context brief(ctx, 2s);
    const auto answers = AskFrames(brief, *core, {"hasNews"});
    return !answers ||
           std::ranges::any_of(*answers, [](const FrameAnswer& each) { return each.Value == true; });
}

base::Result<> Page::WaitPresent(base::Context& ctx, const std::string& selector, const std::string& text,
                                 Duration limit) {
    if (limit <= 0ms) limit = 15s;
    const auto css = text::Trim(selector);
    for (const auto deadline = Clock::now() + limit;;) {
        base::Context brief(ctx, 2s);
        const auto answers = AskFrames(brief, *core, {"present", {{"selector", css}, {"text", text}}});
        for (const auto& [frame, answer] : answers.value_or(std::vector<FrameAnswer>())) {
            if (answer == true) return {};
            if (answer.is_string())
                return base::Error(
                    fmt::format("{} is not a valid CSS selector: {}", text::Quote(css), json::Text(&answer)));
        }
        if (Clock::now() >= deadline) break;
        TRY(ctx.Sleep(50ms));
        if (const auto why = core->Session.Obstacle()) return *why;
    }
    return base::Error(fmt::format("{} did not appear within {}",
                                   css.empty() ? "the text " + text::Quote(text) : text::Quote(css),
                                   base::DurationText(limit)));
}

}  // namespace browser
