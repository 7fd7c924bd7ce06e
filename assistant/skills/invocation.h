// A skill that the person calls by its name: "/ship the new version".
#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "assistant/skills/catalog.h"

namespace assistant {

struct SkillInvocation {
    std::string Name;
    std::string Words;  // what it is to do
};
// None where the text begins with no skill's name. `skills` may be null.
std::optional<SkillInvocation> InvokedSkill(const SkillCatalog* skills, std::string_view typed);

}  // namespace assistant
