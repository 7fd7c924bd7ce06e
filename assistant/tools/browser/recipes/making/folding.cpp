#include "assistant/tools/browser/recipes/making/folding.h"

#include <algorithm>

#include "assistant/tools/browser/core/cycle.h"
#include "assistant/tools/browser/recipes/making/fields.h"
#include "assistant/tools/browser/recipes/making/patterns.h"
#include "base/text.h"

namespace tools {
namespace {

using pattern::In;

constexpr std::string_view entryRoles[] = {"combobox", "searchbox", "textbox", "textarea", "editable"};
constexpr std::string_view tickRoles[] = {"radio", "checkbox", "switch"};

// A day's number, perhaps with a mark and a word behind it, or what turns the month.
const re2::LazyRE2 calendarPress{
    R"((?i)^\s*(\d{1,2}(\s+[^\pL\s][^\pL]*\pL?)?|‹|›|<|>|«|»|←|→|prev(ious)?( month)?|next month)\s*$)"};
const re2::LazyRE2 dayNumber{R"(\b(\d{1,2})(?:st|nd|rd|th)?\b)"};

bool isOwn(const RecordedStep& step, std::string_view action) {
    return !step.Template && step.Action == action;
}
bool isSameElement(const RecordedStep& a, const RecordedStep& b) {
    return a.Role == b.Role && a.Name == b.Name && a.Under == b.Under && a.Place == b.Place;
}

// Not what closed a banner or led on: typing into that would find no field.
bool mayHaveOpened(const RecordedStep& step) {
    return step.Action == "click" && IsOpenerRole(step.Role) && !step.Navigated() &&
           !In(step.Name, pattern::DismissPress) && !In(step.Name, pattern::FinishingPress) &&
           !IsNextPress(step.Name);
}

// From the list that came for what was typed.
bool picks(const RecordedStep& typing, const RecordedStep& press) {
    const auto typed = text::Trim(typing.Text);
    return typing.Choose.empty() && typed.size() >= 2 && ContainsFold(press.Name, typed);
}

// One of several offers: the fields that follow it are a form, not its inside.
bool isOffer(const RecordedStep& step) {
    const auto about = step.Name + " " + step.Context;
    return In(about, pattern::Price) || In(about, pattern::ClockTime);
}

bool fallsOn(const RecipeParamValue& param, const RecordedStep& press) {
    int day = 0;
    RE2::PartialMatch(press.Name, *dayNumber, &day);
    return LooksLikeDate(param.Value) && text::Parse<int>(text::Trim(param.Value).substr(8)) == day;
}

// Many calendars call a day "Saturday, December 14, 2030".
bool isInCalendar(const RecordedStep& press, const RecipeParamValues& params) {
    const auto isPressed = [&](const RecipeParamValue& param) { return fallsOn(param, press); };
    return In(press.Name, calendarPress) ||
           (In(press.Name, pattern::MonthOrWeekday) && std::ranges::any_of(params, isPressed));
}

// Of two dates, the one whose day was pressed.
const RecipeParamValue* dateOf(const RecordedStep& lastPress, const RecipeParamValues& params) {
    const RecipeParamValue* first = nullptr;
    for (const auto& param : params) {
        if (fallsOn(param, lastPress)) return &param;
        if (!first && LooksLikeDate(param.Value)) first = &param;
    }
    return first;
}

// Each rule looks at the entry at `at`. When it fits, it moves `at` past what it has used.
class folder {
public:
    folder(std::vector<RecordedStep> log, const RecipeParamValues& params)
        : log(std::move(log)), params(params) {}

    std::vector<RecordedStep> Run() && {
        while (at < log.size()) {
            const bool folded =
                !log[at].Template &&
                (calendar() || suggestionAfterOpening() || openerThenTyping() || typingThenSuggestion() ||
                 repeatedPress() || pressBeforeTyping() || repeatedTyping());
            if (!folded) kept.push_back(log[at++]);
        }
        return std::move(kept);
    }

private:
    RecordedStep* next(std::string_view action) {
        return at + 1 < log.size() && isOwn(log[at + 1], action) ? &log[at + 1] : nullptr;
    }

    // The entries up to `last` become one that types.
    bool keepAsTyping(std::size_t last, const std::string& text, const std::string& choose) {
        auto& step = kept.emplace_back(log[at]);
        step.Action = "type";
        step.Text = text;
        step.Choose = choose;
        step.After = log[last].After;
        at = last + 1;
        return true;
    }

    bool calendar() {
        if (log[at].Action != "click") return false;
        auto last = at;
        while (last + 1 < log.size() && isOwn(log[last + 1], "click") && isInCalendar(log[last + 1], params))
            last++;
        const auto* date = dateOf(log[last], params);
        return last > at && date && keepAsTyping(last, date->Value, "");
    }

    bool suggestionAfterOpening() {
        const auto* pick = next("click");
        if (!pick || !mayHaveOpened(log[at]) || pick->Navigated() || text::IsOneOf(pick->Role, tickRoles) ||
            IsNextPress(pick->Name))
            return false;
        const auto* param = ParamAtStart(pick->Name, params);
        if (!param || text::EqualFold(text::Trim(pick->Name), param->Value)) return false;
        return ParamWithin(log[at].Name, params) != param && keepAsTyping(at + 1, param->Value, pick->Name);
    }

    // Before the press at `at`, which then did not open it.
    bool wasTypedInto(const RecordedStep& field) const {
        return !field.Name.empty() && std::any_of(log.begin(), log.begin() + at, [&](const auto& step) {
            return isOwn(step, "type") && isSameElement(step, field) && SameAddress(step.Before, field.Before);
        });
    }

    bool openerThenTyping() {
        const auto& opener = log[at];
        auto* typing = next("type");
        if (!typing || !mayHaveOpened(opener) || isOffer(opener)) return false;
        const bool takesText = typing->Role.starts_with("input/") || text::IsOneOf(typing->Role, entryRoles);
        if (!takesText || typing->Name == opener.Name || typing->Navigated() || wasTypedInto(*typing))
            return false;
        // It opened a form, of which this is only the first field.
        auto after = at + 2;
        if (after < log.size() && isOwn(log[after], "click") && picks(*typing, log[after])) after++;
        if (after < log.size() && isOwn(log[after], "type") && !isSameElement(*typing, log[after]))
            return false;
        // Under the opener's name, nothing would say what these are.
        if (IsPersonalField(*typing) || IsShort(typing->Text)) return false;
        typing->Role = opener.Role;
        typing->Name = opener.Name;
        typing->Same = opener.Same;
        typing->Context = opener.Context;
        typing->Place = opener.Place;
        typing->Under = opener.Under;
        typing->Before = opener.Before;
        typing->Field = opener.Field;
        at++;
        return true;
    }

    bool typingThenSuggestion() {
        const auto& typing = log[at];
        const auto* pick = next("click");
        return pick && typing.Action == "type" && picks(typing, *pick) &&
               keepAsTyping(at + 1, typing.Text, pick->Name);
    }

    bool repeats(std::string_view action) const {
        return !kept.empty() && log[at].Action == action && kept.back().Action == action &&
               isSameElement(kept.back(), log[at]);
    }

    bool repeatedPress() {
        // What the first has changed, the second has changed again: the number of guests, or a list's order.
        if (!repeats("click") || kept.back().Navigated() || kept.back().Changed ||
            !SameAddress(kept.back().Before, log[at].Before))
            return false;
        kept.back() = log[at++];
        return true;
    }

    bool pressBeforeTyping() {
        const auto* typing = next("type");
        if (!typing || log[at].Action != "click" || !isSameElement(log[at], *typing)) return false;
        at++;
        return true;
    }

    bool repeatedTyping() {
        if (!repeats("type") || log[at].Add) return false;
        kept.back() = log[at++];
        return true;
    }

    std::vector<RecordedStep> log, kept;
    const RecipeParamValues& params;
    std::size_t at = 0;
};

}  // namespace

std::vector<RecordedStep> MergeRecorded(std::vector<RecordedStep> log, const RecipeParamValues& params) {
    return folder(std::move(log), params).Run();
}

}  // namespace tools
