#include "assistant/browser/page/calendar.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include "assistant/browser/devtools/values.h"
#include "assistant/browser/page/choose.h"
#include "assistant/browser/page/click.h"
#include "assistant/browser/page/keys.h"
#include "base/text.h"

namespace browser {
namespace {

using namespace devtools;
using namespace std::chrono_literals;

constexpr auto timeToTurn = 2s;  // for a calendar to show another month
constexpr auto timeToShow = 1s;  // for a field to show what was picked
constexpr int mostTurns = 240;
constexpr auto notAvailable = "that day is not available", noSuchDay = "there is no such day";

std::string whyStuck(const json::Value& step, std::string_view date) {
    const auto state = TextAt(step, "state");
    if (state == "unavailable") return notAvailable;
    if (state == "none") return "its months can't be read";
    const auto view = TextAt(step, "view");  // such as "2030-01"
    return (date < view ? "it begins with " : "it ends with ") + view;
}

// The answer says why the day was not pressed; it is empty when it was.
base::Result<std::string> pressDay(base::Context& ctx, PageCore& page, const Element& field,
                                   const std::string& date) {
    json::Value last;    // the step by which it was last turned
    std::string failed;  // a way that has led nowhere
    int searchedAt = -1;
    auto deadline = Clock::now() + timeToTurn;
    for (int turns = 0; turns < mostTurns;) {
        const auto step =
            TRY(AskAbout(ctx, page, field, {"calendarStep", {{"date", date}, {"failed", failed}}}));
        const auto state = TextAt(step, "state");
        const int away = std::abs(IntAt(step, "away")), before = std::abs(IntAt(last, "away"));
        if (state == "invalid") return noSuchDay;
        if (away > mostTurns && !FlagAt(step, "years")) break;
        if (state == "day" || (state == "turn" && TextAt(step, "view") != TextAt(last, "view"))) {
            if (before > 0 && away > before) return "its arrows lead away from that month";
            const auto pressed = PressPart(ctx, page, field, step, state == "day" ? "the day" : "its arrow");
            if (pressed && state == "day") return "";
            if (!pressed && !pressed.error().As<TargetError>()) return pressed.error();
            if (!pressed && !WentAway(pressed.error())) return pressed.error().Text();
            if (pressed) last = step;
            deadline = Clock::now() + timeToTurn;
            turns++;
        } else if (state == "end" && std::exchange(searchedAt, turns) != turns) {
            TRY(page.Worlds.Discover(ctx, field.Frame));  // an arrow may be known by its listener only
        } else if (Clock::now() < deadline) {
            TRY(page.Pause(ctx, 20ms));
        } else if (const auto way = TextAt(step, "mayFail"); !way.empty() && way != failed) {
            failed = way;
        } else {
            return whyStuck(step, date);
        }
    }
    return "it is too many months away; type it in the form that the field shows, or choose the year first";
}

base::Result<> pressDays(base::Context& ctx, PageCore& page, const Element& field,
                         const std::vector<std::string>& dates, const Acted& acted) {
    for (const auto& date : dates) {
        const auto why = TRY(pressDay(ctx, page, field, date));
        if (why.empty()) continue;
        const base::Error failure(
            fmt::format("{} could not be set in the calendar of {}: {}{}", date, acted.Label(), why,
                        date == dates.front() ? "" : "; " + dates.front() + " was pressed"));
        return why == notAvailable || why == noSuchDay ? failure : failure.WithKind(ErrCalendarStuck);
    }
    return {};
}

// Asks until the field "shows" what was picked, or has had its time.
Answer awaitShown(base::Context& ctx, PageCore& page, const Element& field, const ScriptCall& call) {
    for (const auto deadline = Clock::now() + timeToShow;;) {
        if (page.Progress.Now().Navigating) return json::Value(json::Object{{"shows", true}});
        auto after = TRY(AskAbout(ctx, page, field, call));
        if (FlagAt(after, "shows") || Clock::now() >= deadline) return after;
        TRY(page.Pause(ctx, 50ms));
    }
}

base::Error notTaken(const Acted& acted) {
    return base::Error(
        fmt::format("{} was picked for {}, but it reads {}; type it in the form that the field shows",
                    acted.Picked, acted.Label(), text::Quote(acted.Value)));
}

}  // namespace

std::vector<std::string> DatesIn(std::string_view text) {
    static const RE2 form(R"((\d{4}-\d\d-\d\d)(?:\D{1,9}(\d{4}-\d\d-\d\d))?)");
    std::string first, last;
    if (!RE2::FullMatch(text, form, &first, &last)) return {};
    return last.empty() ? std::vector{first} : std::vector{first, last};
}

base::Result<> PickDates(base::Context& ctx, PageCore& page, const Element& field,
                         const std::vector<std::string>& dates, Acted& acted) {
    TRY(pressDays(ctx, page, field, dates, acted));
    acted.Picked = text::Join(dates, " to ");
    if (page.Progress.Now().Navigating) return {};
    TRY(PressConfirm(ctx, page, field));
    const ScriptCall look{"afterDate", {{"dates", json::Array(dates.begin(), dates.end())}}};
    auto after = TRY(awaitShown(ctx, page, field, look));
    if (!FlagAt(after, "shows") && FlagAt(after, "open") && dates.size() == 1) {
        const auto day =
            TRY(AskAbout(ctx, page, field, {"calendarStep", {{"date", dates[0]}, {"failed", ""}}}));
        if (FlagAt(day, "unheard")) {
            TRY(PressPart(ctx, page, field, day, "the day"));
            after = TRY(awaitShown(ctx, page, field, look));
        }
    }
    acted.Value = TextAt(after, "value");
    if (FlagAt(after, "shows")) return {};
    if (!FlagAt(after, "open")) return notTaken(acted);
    acted.Note =
        "The field does not show it yet, and its calendar is still open: if it takes a range, give the "
        "last day next.";
    return {};
}

std::optional<TimeOfDay> TimeIn(std::string_view text) {
    static const RE2 form(R"((?i)([01]?\d|2[0-3]):([0-5]\d)(?::00)? ?(?:([ap])m)?)");
    TimeOfDay time;
    std::string half;
    if (!RE2::FullMatch(text, form, &time.Hour, &time.Minute, &half)) return std::nullopt;
    if (!half.empty()) time.Hour = time.Hour % 12 + (text::EqualFold(half, "p") ? 12 : 0);
    return time;
}

base::Result<> PickTime(base::Context& ctx, PageCore& page, const Element& field, TimeOfDay time,
                        Acted& acted) {
    const auto wanted = fmt::format("{:02}:{:02}", time.Hour, time.Minute);
    json::Object parts{{"hour", time.Hour}, {"minute", time.Minute}};
    // The half of the day comes last: the hour may have changed it.
    for (int part = 0, turns = 0, misses = 0; part < 3;) {
        if (page.HeldByPerson) return ErrHeld;
        parts["part"] = part;
        const auto step = TRY(AskAbout(ctx, page, field, {"clockStep", parts}));
        const auto state = TextAt(step, "state");
        if (state == "unavailable" || ++turns > mostTurns)
            return base::Error(fmt::format("the clock of {} does not offer {}", acted.Label(), wanted));
        if (state == "value")
            TRY(AskAbout(ctx, page, {field.Frame, IntAt(step, "ref")}, {"setValue", {{"value", wanted}}}));
        if (state == "fields")
            TRY(FillParts(ctx, page, {field.Frame, IntAt(step, "ref"), field.Vet}, wanted, acted));
        if (state == "press" || state == "turn") TRY(PressPart(ctx, page, field, step, "a part of that time"));
        // A column that was still on its way may have taken the press for another number, or for none.
        const bool taken = state != "press" || FlagAt(TRY(AskAbout(ctx, page, field, {"clockTook"})), "taken");
        if (!taken && ++misses > 3)
            return base::Error(fmt::format("the clock of {} does not take {}", acted.Label(), wanted));
        if (taken && state != "turn") part++;
    }
    acted.Picked = wanted;
    TRY(PressConfirm(ctx, page, field));
    const auto after = TRY(awaitShown(ctx, page, field, {"afterTime", parts}));
    acted.Value = TextAt(after, "value");
    return FlagAt(after, "shows") ? base::Result<>() : notTaken(acted);
}

std::optional<MomentOfDay> MomentIn(std::string_view text) {
    const auto parts = text::Cut(text, text.contains('T') ? "T" : " ");
    if (!parts || DatesIn(parts->first).size() != 1) return std::nullopt;
    const auto time = TimeIn(text::Trim(parts->second));
    return time ? std::optional(MomentOfDay{std::string(parts->first), *time}) : std::nullopt;
}

std::vector<std::string> MomentsIn(std::string_view text) {
    static const RE2 form(
        R"((?i)(\d{4}-\d\d-\d\d[ T]\d\d?:\d\d(?: ?[ap]m)?)\D{1,9}(\d{4}-\d\d-\d\d[ T]\d\d?:.*))");
    std::string first, last;
    if (!RE2::FullMatch(text, form, &first, &last) || !MomentIn(first) || !MomentIn(last)) return {};
    return {first, last};
}

base::Result<> PickMoment(base::Context& ctx, PageCore& page, const Element& field, const MomentOfDay& moment,
                          Acted& acted) {
    TRY(pressDays(ctx, page, field, {moment.Date}, acted));
    auto came = TRY(awaitShown(ctx, page, field, {"clockCame"}));
    if (const auto& button = At(came, "button"); button.is_object()) {
        TRY(PressPart(ctx, page, field, button, "the button that shows the time"));
        came = TRY(awaitShown(ctx, page, field, {"clockCame"}));
    }
    if (!FlagAt(came, "shows"))
        return base::Error(
            ErrCalendarStuck,
            fmt::format("{} was pressed in the calendar of {}, which shows nothing to set the time with: give "
                        "the date alone, and set the time with what the page offers for it",
                        moment.Date, acted.Label()));
    TRY(PickTime(ctx, page, field, moment.Time, acted));
    acted.Picked = moment.Date + " " + acted.Picked;
    const auto after = TRY(awaitShown(ctx, page, field, {"afterDate", {{"dates", json::Array{moment.Date}}}}));
    return FlagAt(after, "shows") ? base::Result<>() : notTaken(acted);
}

base::Result<bool> FillParts(base::Context& ctx, PageCore& page, const Element& field, std::string_view text,
                             Acted& acted) {
    const auto dates = DatesIn(text);
    const auto time = TimeIn(text);
    if (dates.empty() && !time) return false;
    json::Object wanted{{"hour", time ? time->Hour : 0}, {"minute", time ? time->Minute : 0}};
    wanted["dates"] = json::Array(dates.begin(), dates.end());
    const auto parts = TRY(AskAbout(ctx, page, field, {"partsToFill", std::move(wanted)}));
    if (List(parts).empty()) return false;
    for (const auto& each : List(parts)) {
        const Element part{field.Frame, IntAt(each, "ref"), field.Vet};
        if (page.HeldByPerson) return ErrHeld;
        TRY(Vet(ctx, page, part));
        if (FlagAt(each, "select")) {
            TRY(AskAbout(ctx, page, part, {"chooseOption", {{"label", TextAt(each, "text")}}}));
            continue;
        }
        TRY(AskAbout(ctx, page, part, {"enterPart"}));
        TRY(TypeInto(ctx, page, part, "a part of " + acted.Label(), TextAt(each, "text")));
    }
    const auto after = TRY(AskAbout(ctx, page, field, {"afterParts", {{"parts", parts}}}));
    acted.Value = TextAt(after, "value");
    if (FlagAt(after, "taken")) return true;
    return base::Error(fmt::format("{} did not take {}: its parts read {}", acted.Label(), text::Quote(text),
                                   text::Quote(acted.Value)));
}

}  // namespace browser
