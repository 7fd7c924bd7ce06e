#include "assistant/browser/page/choose.h"

#include <fmt/format.h>

#include "assistant/browser/devtools/values.h"
#include "assistant/browser/page/click.h"
#include "assistant/browser/page/watch.h"
#include "base/text.h"

namespace browser {
namespace {

using namespace devtools;
using namespace std::chrono_literals;

// An entry that only nearly fits may be of a stale list, with the right one still on its way.
constexpr auto steadyList = 500ms;
constexpr auto timeToTurn = 2s;  // for a calendar to show another month
constexpr int mostTurns = 240, mostScreens = 100, mostRedrawn = 3;

// Covers are not closed here: the way out of one might be the list's own.
base::Result<> pressPart(base::Context& ctx, PageCore& page, const Element& field, const json::Value& part,
                         const std::string& what) {
    Acted scratch{.Dismissed = {"", ""}};
    return Press(ctx, page, {field.Frame, IntAt(part, "ref")}, what, scratch);
}

}  // namespace

base::Result<bool> PickEntry(base::Context& ctx, PageCore& page, const Element& field, const Choice& choice,
                             Acted& acted, std::string& shown) {
    // A look-up that is still due would open the list again after the pick.
    if (const auto left = page.Progress.Now().LastKey + TypingPause - Clock::now(); left > 0s)
        TRY(ctx.Sleep(left));
    const auto deadline = Clock::now() + choice.Wait;
    int redrawn = 0;
    for (auto since = Clock::now();;) {
        const auto list = TRY(AskAbout(ctx, page, field, {"entries", {{"wanted", choice.Wanted}}}));
        if (std::exchange(shown, TextAt(list, "shown")) != TextAt(list, "shown")) since = Clock::now();
        const bool late = Clock::now() >= deadline;
        const bool steady =
            late || (Clock::now() - since >= steadyList && page.Progress.Now().YoungRequests == 0);
        const auto& best = At(list, "best");
        const bool willDo =
            choice.Nearly == Choice::First || (choice.Nearly == Choice::Only && !FlagAt(list, "rivals"));
        if (best.is_object() && (FlagAt(best, "exact") || (steady && willDo))) {
            const auto pressed = pressPart(ctx, page, field, best, "it");
            if (pressed) {
                acted.Picked = TextAt(best, "name");
                return true;
            }
            // Scrolling to an entry makes some lists draw it anew.
            if (WentAway(pressed.error()) && (!late || ++redrawn <= mostRedrawn)) continue;
            return pressed.error().Wrap(
                fmt::format("the suggestion {} could not be picked", text::Quote(choice.Wanted)));
        }
        if (late) return false;
        TRY(page.Pause(ctx, 50ms));
    }
}

base::Result<bool> PickFromLongList(base::Context& ctx, PageCore& page, const Element& field,
                                    const std::string& wanted, Acted& acted) {
    std::string shown;
    if (TRY(PickEntry(ctx, page, field, {wanted, 0ms, Choice::None}, acted, shown))) return true;
    // "Guinea" may stand far below "Equatorial Guinea", so what only nearly fits is left to the caller.
    for (int screens = 0; screens < mostScreens; screens++) {
        const auto scrolled = TRY(AskAbout(ctx, page, field, {"scrollEntries", {{"toTop", screens == 0}}}));
        if (!scrolled.is_object()) return false;
        if (screens > 0 && !FlagAt(scrolled, "moved")) break;
        if (TRY(PickEntry(ctx, page, field, {wanted, 0ms, Choice::None}, acted, shown))) return true;
    }
    TRY(AskAbout(ctx, page, field, {"scrollEntries", {{"toTop", true}}}));
    return false;
}

bool IsDate(std::string_view text) {
    if (text.size() != 10 || text[4] != '-' || text[7] != '-') return false;
    return text::IsDigits(text.substr(0, 4)) && text::IsDigits(text.substr(5, 2)) &&
           text::IsDigits(text.substr(8));
}

base::Result<> PickDate(base::Context& ctx, PageCore& page, const Element& field, const std::string& date,
                        Acted& acted) {
    const auto failure = [&](std::string_view why) {
        return base::Error(
            fmt::format("{} could not be set in the calendar of {}: {}", date, acted.Label(), why));
    };
    int before = 0;  // months to go when it was last turned
    int searchedAt = -1;
    auto deadline = Clock::now() + timeToTurn;
    for (int turns = 0; turns < mostTurns;) {
        const auto step = TRY(AskAbout(ctx, page, field, {"calendarStep", {{"date", date}}}));
        const auto state = TextAt(step, "state");
        const int away = IntAt(step, "away");
        if (state == "turn" && std::abs(away) > mostTurns && !FlagAt(step, "years")) break;
        if (state == "day" || (state == "turn" && away != before)) {
            if (state == "turn" && turns > 0 && std::abs(away) > std::abs(before))
                return failure("its arrows lead away from that month");
            const auto pressed = pressPart(ctx, page, field, step, state == "day" ? "the day" : "its arrow");
            if (pressed && state == "day") {
                acted.Picked = date;
                return {};
            }
            if (!pressed && !pressed.error().As<TargetError>()) return pressed;
            if (!pressed && !WentAway(pressed.error())) return failure(pressed.error().Text());
            if (pressed) before = away;
            deadline = Clock::now() + timeToTurn;
            turns++;
            continue;
        }
        if (state == "end" && std::exchange(searchedAt, turns) != turns) {
            TRY(page.Worlds.Discover(ctx, field.Frame));  // an arrow may be known by its listener only
            continue;
        }
        if (state == "invalid") return failure("there is no such day");
        if (Clock::now() < deadline) {
            TRY(page.Pause(ctx, 20ms));
            continue;
        }
        if (state == "unavailable") return failure("that day is not available");
        if (state == "none") return failure("its months can't be read");
        return failure("it does not go beyond " + TextAt(step, "month"));
    }
    return failure(
        "it is too many months away; type it in the form that the field shows, or choose the year first");
}

}  // namespace browser
