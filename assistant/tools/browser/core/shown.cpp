#include "assistant/tools/browser/core/shown.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include "assistant/judged.h"
#include "assistant/secrets.h"
#include "assistant/skills/recipe.h"
#include "assistant/tools/args/arguments.h"
#include "base/text.h"

namespace tools {
namespace {

bool pays(const std::string& name) { return RE2::PartialMatch(name, assistant::PayingPressPattern()); }

// "Pay now (04:59)" counts down.
std::string withoutClock(std::string name) {
    static const RE2 clock(R"(\d+:\d\d)");
    RE2::GlobalReplace(&name, clock, "");
    return name;
}

}  // namespace

Arguments InWordsOfPage(Arguments given, const browser::Identity& element) {
    given.erase("mark");
    given.erase("selector");
    given["name"] = element.Name;
    if (!element.Context.empty()) given["near"] = element.Context;
    return given;
}

void HideSecret(Arguments& given, const browser::Identity& field) {
    // On a page to come, only its name is known.
    const auto called = field.Role.empty()
                            ? TrimmedString(given, "name") + " " + TrimmedString(given, "selector")
                            : std::string();
    const bool isSecret = !field.Kind.empty() || RE2::PartialMatch(called, assistant::SecretFieldPattern());
    if (isSecret && given.contains("text")) given["text"] = assistant::HiddenSecret;
}

Arguments ShownArguments(base::Context& ctx) {
    const auto* judged = ctx.Get<assistant::Judged>();
    return judged ? judged->Call->Shown : Arguments();
}

void AimAsShown(browser::Target& target, const Arguments& shown) {
    target.Vet = VetAgainst(shown, target.Name);
    const auto name = TrimmedString(shown, "name");
    const bool isByName = target.Mark <= 0 && target.Selector.empty();
    target.Fixed = isByName && (name.empty() || name == target.Name);
    const bool isOfPage = !shown.contains("mark") && !shown.contains("selector");
    if (!target.Fixed && isOfPage) target.Called = name;
}

browser::Vetting VetAgainst(const Arguments& shown, const std::string& given) {
    const auto name = TrimmedString(shown, "name");
    // "Pay" was shown as "Pay 240 EUR", and by now may cost more.
    const bool isNamed = pays(given) && (name.empty() || name == given);
    return [name = withoutClock(name), isNamed](const browser::Identity& element) -> base::Result<> {
        if (isNamed || !pays(element.Name) || withoutClock(element.Name) == name) return {};
        return base::Error(
            fmt::format("{} {} would pay or order, and the person has not been shown that: it was not pressed. "
                        "Press it by its mark or its full name",
                        element.Role, text::Quote(element.Name)));
    };
}

}  // namespace tools
