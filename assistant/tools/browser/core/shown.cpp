#include "assistant/tools/browser/core/shown.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include "assistant/judged.h"
#include "assistant/skills/recipe.h"
#include "assistant/tools/args/arguments.h"
#include "base/text.h"

namespace tools {
namespace {

bool pays(const std::string& name) { return RE2::PartialMatch(name, assistant::PayingPressPattern()); }

}  // namespace

Arguments InWordsOfPage(Arguments given, const browser::Identity& element) {
    given.erase("mark");
    given.erase("selector");
    given["name"] = element.Name;
    if (!element.Context.empty()) given["near"] = element.Context;
    return given;
}

Arguments ShownArguments(base::Context& ctx) {
    const auto* judged = ctx.Get<assistant::Judged>();
    return judged ? judged->Call->Shown : Arguments();
}

browser::Vetting VetAgainst(const Arguments& shown, const std::string& given) {
    return [name = OptionalString(shown, "name"),
            isNamed = pays(given)](const browser::Identity& element) -> base::Result<> {
        if (isNamed || !pays(element.Name) || element.Name == name) return {};
        return base::Error(
            fmt::format("{} {} would pay or order, and the person has not been shown that: it was not pressed. "
                        "Press it by its mark or its full name",
                        element.Role, text::Quote(element.Name)));
    };
}

}  // namespace tools
