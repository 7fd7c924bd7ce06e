// What a recipe may hold.
#include "assistant/skills/recipe.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <set>

#include "base/text.h"

namespace assistant {
namespace {

using text::Quote;

constexpr std::string_view recipeActions[] = {"open",  "click", "type",   "check",
                                              "press", "wait",  "decide", "handover"};

// These may refuse a step, but tell nothing of the others: what a page's words mean, the model is asked.
const re2::LazyRE2 payingPress{
    R"((?i)^\W*pay\b|\bpay\s*(now|securely|₹|rs\.?|inr|\$|€|£|\d)|make\s+(a\s+)?payment|)"
    R"(place\s+(your\s+)?order|confirm\s*(and|&)\s*pay|buy\s+now|complete\s+(the\s+)?(purchase|payment|order)|)"
    R"(submit\s+payment|authori[sz]e\s+payment)"};
const re2::LazyRE2 secretField{
    R"((?i)card.?(number|no\b|num)|\bcvv2?\b|\bcvc2?\b|\bcsc\b|expir|name.?on.?card|card.?holder|password|)"
    R"(passcode|\botp\b|one.?time.?(pass|code|pin)|verification.?code|\bupi\b|\bvpa\b|\bpin\b|\bm?pin\s*code)"};
const re2::LazyRE2 placeholder{R"(\{\{\s*([a-z][a-z0-9_]*)\s*\}\})"};
const re2::LazyRE2 paramName{"[a-z][a-z0-9_]{0,39}"};
const re2::LazyRE2 secretParam{"(?i)card|cvv|cvc|expir|password|passcode|otp|one_?time|upi|vpa|(^|_)pin($|_)"};
const re2::LazyRE2 email{R"([\w.+-]+@[\w-]+(\.[\w-]+)+)"};
const re2::LazyRE2 longNumber{R"(\d(?:[ -]?\d){9,})"};

bool isBlank(std::string_view text) { return text::Trim(text).empty(); }

base::Result<> validateParam(const RecipeParam& param, const std::set<std::string>& earlier) {
    auto refused = [&](std::string_view why) {
        return base::Error(fmt::format("parameter {}{}", Quote(param.Name), why));
    };
    if (!RE2::FullMatch(param.Name, *paramName))
        return refused(": use lowercase letters, digits and underscores");
    if (RE2::PartialMatch(param.Name, *secretParam))
        return refused(
            " would hold payment details, a password or a one-time code: those are the person's to enter, "
            "never a recipe's");
    if (earlier.contains(param.Name)) return refused(" is declared twice");
    if (param.Personal && !(param.Example.empty() && param.Default.empty()))
        return refused(" is personal: it keeps no example");
    if (!param.Kind.empty() && param.Kind != "date") return refused(R"(: kind is "date" or nothing)");
    return {};
}

// The faults of a step are told as what follows its label. Empty: there is none.

std::string faultOfTexts(const RecipeStep& step, const std::set<std::string>& declared) {
    for (auto text : step.Texts()) {
        re2::StringPiece rest(text);
        for (std::string name; RE2::FindAndConsume(&rest, *placeholder, &name);)
            if (!declared.contains(name)) return " uses {{" + name + "}}, which is not a declared parameter";
        RE2::GlobalReplace(&text, *placeholder, "");
        if (RE2::PartialMatch(text, *email) || RE2::PartialMatch(text, *longNumber))
            return " holds an email address or a long number: a person's details are parameters, never written "
                   "into a recipe";
    }
    return "";
}

std::string faultOfAction(const RecipeStep& step, bool isLast) {
    const auto& action = step.Action;
    if (action == "open" && !step.Text.starts_with("http://") && !step.Text.starts_with("https://"))
        return fmt::format(" opens {}: give a full http(s) address", Quote(step.Text));
    if (action == "type") {
        if (isBlank(step.Name)) return " names no field";
        if (RE2::PartialMatch(step.Name, *secretField))
            return fmt::format(
                " types into {}, which takes payment details, a password or a code: only the person enters "
                "those",
                Quote(step.Name));
    }
    if (action == "click" || action == "check") {
        if (isBlank(step.Name)) return " names no element";
        if (RE2::PartialMatch(step.Name, *payingPress))
            return fmt::format(
                " presses {}, which pays or orders: a recipe ends by handing the payment to the person",
                Quote(step.Name));
    }
    if (action == "press" && isBlank(step.Text)) return " gives no keys";
    if (action == "wait" && isBlank(step.Text) && !step.Expect) return " waits for nothing";
    if (action == "decide" && isBlank(step.Ask)) return " does not say what to decide";
    if (action == "handover" && !isLast) return ": nothing may follow the hand-over to the person";
    return "";
}

}  // namespace

const re2::RE2& PayingPressPattern() { return *payingPress; }
const re2::RE2& SecretFieldPattern() { return *secretField; }
const re2::RE2& PlaceholderPattern() { return *placeholder; }

std::vector<std::string*> RecipeStep::Texts() {
    std::vector out{&Name, &Near, &Text, &Choose, &Ask, &Options, &Title};
    if (Expect) out.insert(out.end(), {&Expect->URL, &Expect->Text});
    return out;
}

std::vector<std::string> RecipeStep::Texts() const {
    auto copy = *this;
    std::vector<std::string> out;
    for (auto* text : copy.Texts()) out.push_back(std::move(*text));
    return out;
}

base::Result<> Recipe::Validate() const {
    if (!IsSkillName(Name))
        return base::Error(
            fmt::format("recipe name {}: use lowercase letters, digits and single hyphens", Quote(Name)));
    if (isBlank(Title)) return base::Error("a recipe needs a title");
    if (isBlank(Site)) return base::Error("a recipe needs its site");
    if (Steps.empty()) return base::Error("a recipe needs steps");

    std::set<std::string> declared;
    for (const auto& param : Params) {
        TRY(validateParam(param, declared));
        declared.insert(param.Name);
    }
    for (std::size_t number = 1; number <= Steps.size(); number++) {
        const auto& step = Steps[number - 1];
        if (!text::IsOneOf(step.Action, recipeActions))
            return base::Error(fmt::format("step {}: action {} is not one of {}", number, Quote(step.Action),
                                           fmt::join(recipeActions, ", ")));
        auto fault = faultOfTexts(step, declared);
        if (fault.empty()) fault = faultOfAction(step, number == Steps.size());
        if (!fault.empty()) return base::Error(fmt::format("step {} ({}){}", number, step.Action, fault));
    }
    return {};
}

}  // namespace assistant
