/*
 * Turns a recorded action into a recipe step by putting placeholders where this run's values stood
 * and dropping what would differ on another visit. Every action but an opened address first gets a
 * stable name; what follows depends on the action, and typed text, checks and presses each add
 * what tells their element from others alike. A press that no parameter, context or consent to a
 * banner explains may become a question to the model. Addresses are handled apart: one part
 * templates the address to open, another derives what the address must hold after a step.
 */
#include "assistant/tools/browser/recipes/making/templates.h"

#include <fmt/format.h>

#include "assistant/tools/browser/core/cycle.h"
#include "assistant/tools/browser/recipes/making/fields.h"
#include "assistant/tools/browser/recipes/making/patterns.h"
#include "assistant/tools/browser/recipes/making/short_values.h"
#include "base/text.h"
#include "net/url.h"

namespace tools {
namespace {

using assistant::RecipeStep;
using pattern::In;

const re2::LazyRE2 consentTick{R"((?i)^\W*i\s+(confirm|agree|accept|have read|understand|acknowledge))"};
const re2::LazyRE2 secretInAddress{
    R"((?i)(token|secret|password|passwd|pwd|otp|auth|sess(ion)?[_-]?(id)?|api[_-]?key|signature)=)"};

// "Economy 90 EUR" with that class as a parameter.
const re2::LazyRE2 paramWithPrice{R"((?i)^\{\{\w+\}\} …( (inr|usd|eur|aed))?$)"};

// Captures everything up to the end of the first placeholder that follows a word, then that word,
// then the parameter's name.
const re2::LazyRE2 recordParam{R"(^(.*?(\pL+)[^\pL\pN{]*\{\{(\w+)\}\}))"};
// Captures what stands before the first path segment that is a number, or 16 or more hex digits
// and hyphens.
const re2::LazyRE2 recordNumber{R"(^(.*?/)(?:\d+|[0-9a-fA-F-]{16,})(?:[/#.]|$))"};

std::string decoded(const std::string& text) { return net::Unescape(text).value_or(text); }

// Decoded first, since an address may write the @ of an e-mail as %40, which the patterns would
// miss.
bool holdsDetails(const std::string& partOfAddress) {
    const auto text = decoded(partOfAddress);
    return In(text, pattern::Email) || In(text, pattern::LongNumber) || In(text, secretInAddress);
}

// Each value also as an address spells it: "Mira+Rao", "Mira%20Rao".
RecipeParamValues withEscapedValues(const RecipeParamValues& params) {
    auto all = params;
    for (const auto& param : params) {
        all.push_back({param.Name, net::EscapeQuery(param.Value)});
        all.push_back({param.Name, net::EscapePath(param.Value)});
    }
    // Longest first, so that a short value doesn't break up a longer one that contains it.
    return LongestFirst(std::move(all));
}

const std::string& opened(const RecordedStep& step) { return step.Text.empty() ? step.After : step.Text; }

// The host gets no placeholder: another value would lead to somebody else's site.
std::string openAddress(const RecordedStep& step, const RecipeParamValues& params) {
    const auto url = net::Url::Parse(opened(step));
    // What can't be parsed, or is neither http nor https, has no host to protect and is templated
    // as a whole.
    if (!url || (url->Scheme != "http" && url->Scheme != "https"))
        return WithParams(step.After.empty() ? opened(step) : step.After, params);
    auto longer = withEscapedValues(params);
    // Short values were already placed by the words around them. Left in here, a value such as 12
    // would be replaced wherever these digits stand.
    std::erase_if(longer, [](const auto& param) { return IsShort(param.Value); });
    return fmt::format("{}://{}{}", url->Scheme, url->Host,
                       WithParams(WithShortValues(OpenedPath(step), params), longer));
}

// If "Mumbai" was typed and "Mumbai, India" chosen, both texts become that parameter's
// placeholder, unless the chosen text has a parameter of its own. Whole is then set just for such
// a parameter, since otherwise the value is merely a part of the option.
void templateTyping(const RecipeParamValues& params, const RecordedStep& step, RecipeStep& out) {
    const auto* typed = ParamFor(step, step.Text, params);
    const bool picksIt = typed && ContainsWords(text::Lower(step.Choose), text::Lower(typed->Value));
    if (const auto* chosen = picksIt ? typed : ParamWithin(step.Choose, params)) {
        const auto* own = ParamFor(step, step.Choose, params);
        out.Text = out.Choose = (own ? own : chosen)->Placeholder();
        out.Whole = own != nullptr;
        return;
    }
    out.Whole = step.Whole || !step.Choose.empty();
    out.Text = typed ? typed->Placeholder() : WithParams(step.Text, params);
    out.Choose = WithParams(step.Choose, params);
}

// What follows the first words may change from day to day.
std::string beginningOf(const std::string& context) {
    // "Blue vase with handle and lid" becomes "Blue vase with handle …"; a context of four words
    // or fewer gets no mark.
    return FirstWords(context, 4) + (text::Words(context).size() > 4 ? " …" : "");
}

// "Ticket 4: Printer smokes" as "Ticket {{ticket}}": the next one is called otherwise.
std::string withRecordNumber(const std::string& name, const RecipeParamValues& params) {
    auto whole = WithShortValues(name, params);
    std::string record, before, param;
    const bool isNumbered = RE2::PartialMatch(whole, *recordParam, &record, &before, &param);
    // The rest is cut off when the word before the placeholder names the parameter. Otherwise the
    // whole name stays, as the number may have nothing to do with the record.
    return isNumbered && IsNamedAfter(param, {.Name = before}) ? record : whole;
}

// Of several fields of one name, by what stands above each; else by their order, where nothing else differs.
void tellApart(const RecipeParamValues& params, const RecordedStep& step, RecipeStep& out) {
    // The text above the field comes first. The order on the page serves just where there is no
    // context, because it is the first thing to change when an element is added.
    if (step.Place.empty() && step.Under.empty()) return;
    if (!step.Under.empty())
        out.Near = StableName(step.Under, params, NameOf::Field);
    else if (step.Context.empty())
        out.Place = step.Place;
    else if (const auto* record = ParamAtStart(step.Context, params))
        out.Near = record->Placeholder();
    else
        out.Near = beginningOf(step.Context);
}

// A price in the name is enough. Without one, several must be alike and their context be empty or
// show a price or a time of day.
bool isChoice(const RecordedStep& step) {
    if (In(step.Name, pattern::Price)) return true;
    return step.Same > 1 &&
           (step.Context.empty() || In(step.Context, pattern::Price) || In(step.Context, pattern::ClockTime));
}

RecipeStep decision(const RecordedStep& step, const std::string& stableName) {
    auto options = step.Role + " " + text::Quote(stableName);
    if (step.Same > 1)
        options += fmt::format(" (one of {} alike)", step.Same);
    else
        options += " (with a price)";
    return {.Action = "decide",
            .Ask = "Choose the option the task asks for: press it with choice",
            .Options = options};
}

// Nothing would find that element again.
RecipeStep namelessStep(const RecipeParamValues& params, const RecordedStep& step) {
    // Filled for typing alone, so that the question to the model shows the placeholder and not
    // this run's value.
    RecipeStep typed;
    if (step.Action == "type") templateTyping(params, step, typed);
    const auto deed = step.Action != "type" ? "Press"
                      : step.Add            ? fmt::format("Add {} to", typed.Text)
                                            : fmt::format("Type {} into", typed.Text);
    auto place = step.Place.empty() ? "" : fmt::format(" ({})", step.Place);
    if (!step.Under.empty()) place += " under " + text::Quote(StableName(step.Under, params, NameOf::Field));
    return {.Action = "decide",
            .Role = step.Role,
            .Place = step.Place,
            .Ask = fmt::format("{} the {} that has no name{}", deed, step.Role, place),
            .Deed = step.Action == "type" ? "type" : ""};
}

}  // namespace

std::string OpenedPath(const RecordedStep& step) {
    const auto url = net::Url::Parse(opened(step));
    if (!url) return "";
    const auto path = url->Path.empty() ? "/" : url->Path;
    return url->Query.empty() || holdsDetails(url->Query) ? path : path + "?" + url->Query;
}

RecipeStep TemplateStep(const RecipeParamValues& params, const RecordedStep& step) {
    if (step.Action == "open") return {.Action = "open", .Text = openAddress(step, params)};
    // The record number is not cut from the name of a typed field, whose full name is needed to
    // find it.
    const auto name = StableName(step.Action == "type" ? step.Name : withRecordNumber(step.Name, params),
                                 params, step.Action == "click" ? NameOf::Press : NameOf::Field);
    if (step.Action == "press") {
        RecipeStep keys{.Action = "press", .Role = step.Role, .Name = name, .Text = step.Text};
        tellApart(params, step, keys);
        return keys;
    }
    if (step.Action == "attach")
        return {.Action = "decide",
                .Ask = fmt::format("Attach the file that the task asks for to {}, with browser_upload", name),
                .Deed = "attach"};

    // Has to come after keys and attachments, which are handled even without a name.
    if (name.empty()) return namelessStep(params, step);

    // The name as recorded is looked up, not the stable one, in which the value may already be a
    // placeholder.
    const auto* named = ParamFor(step, step.Name, params);
    RecipeStep out{.Action = step.Action, .Role = step.Role, .Name = name};
    if (named) {
        out.Name = named->Placeholder();
        out.Whole = step.Action == "click";
    } else if (step.Action == "click" && !In(name, paramWithPrice)) {
        named = ParamAtStart(step.Name, params);
        if (named) out.Name = named->Placeholder();
    }
    if (step.Action == "type") {
        tellApart(params, step, out);
        templateTyping(params, step, out);
        out.Add = step.Add;
        return out;
    }
    if (step.Action == "check") {
        tellApart(params, step, out);
        out.Text = step.Text;
        out.Optional = In(step.Name, consentTick);
        return out;
    }

    out.Optional = In(step.Name, pattern::DismissPress);
    if (named) tellApart(params, step, out);
    if (out.Optional || named) return out;
    // From here on each case returns as soon as something identifies the element. A parameter in
    // the context comes first, as it points to the right one of several for other values too.
    if (const auto* beside = step.Same > 1 ? ParamWithin(step.Context, params) : nullptr) {
        out.Near = BesideParam(*beside, step.Context);
        return out;
    }
    // A changed context has a placeholder in it. All behind the first one is cut off: "Ticket 4
    // open" becomes "Ticket {{ticket}}".
    if (const auto context = WithShortValues(step.Context, params); step.Same > 1 && context != step.Context) {
        out.Near = context.substr(0, context.find("}}") + 2);
        return out;
    }
    // Such a press follows from the parameters or just leads on, so it must not become a question
    // even if a price stands in it.
    if (out.Name.contains("{{") || ParamWithin(step.Name, params) || IsNextPress(step.Name)) return out;
    if (isChoice(step)) return decision(step, out.Name);
    if (step.Same > 1 && !step.Under.empty())
        out.Near = StableName(step.Under, params, NameOf::Field);
    else if (step.Same > 1 && step.Context.find_first_of("0123456789") == std::string::npos)
        out.Near = beginningOf(step.Context);
    return out;
}

std::string AddressCheck(const std::string& before, const std::string& after, const RecipeParamValues& params) {
    const auto from = net::Url::Parse(before), to = net::Url::Parse(after);
    if (!to) return "";
    // On the same path a new fragment is the one thing that can be checked; a change in the query
    // alone gives nothing.
    const bool samePath = from && from->Path == to->Path;
    if (samePath && (to->Fragment.empty() || to->Fragment == from->Fragment)) return "";
    auto part = samePath ? "#" + to->Fragment : to->Path;
    // One with this task's values or this booking's number in it won't come again.
    if (part == "/" || holdsDetails(part)) return "";
    // The next one gets another number.
    if (std::string before; RE2::PartialMatch(part, *recordNumber, &before)) part = before;
    if (part == "/") return "";
    for (const auto& param : withEscapedValues(params))
        if (param.Value.size() > 2 && ContainsFold(part, param.Value)) return "";
    return part;
}

}  // namespace tools
