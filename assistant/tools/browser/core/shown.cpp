#include "assistant/tools/browser/core/shown.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include "assistant/skills/recipe.h"
#include "base/text.h"

namespace tools {
namespace {

constexpr std::size_t mostNames = 200;

bool pays(const std::string& name) { return RE2::PartialMatch(name, assistant::PayingPressPattern()); }

}  // namespace

void ShownNames::Add(const std::string& name) {
    if (!pays(name)) return;
    std::lock_guard lock(mutex);
    if (names.size() >= mostNames) names.clear();
    names.insert(name);
}

browser::Vetting ShownNames::Vet(const std::string& given) const {
    return [this, isNamed = pays(given)](const browser::Identity& element) -> base::Result<> {
        if (isNamed || !pays(element.Name)) return {};
        std::lock_guard lock(mutex);
        if (names.contains(element.Name)) return {};
        return base::Error(
            fmt::format("{} {} would pay or order, and the person has not been shown that: it was not pressed. "
                        "Press it by its mark or its full name",
                        element.Role, text::Quote(element.Name)));
    };
}

}  // namespace tools
