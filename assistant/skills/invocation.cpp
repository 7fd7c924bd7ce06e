#include "assistant/skills/invocation.h"

#include "assistant/settings/prompt_commands.h"
#include "base/text.h"

namespace assistant {

std::optional<SkillInvocation> InvokedSkill(const SkillCatalog* skills, std::string_view typed) {
    const auto slash = ReadSlash(typed);
    if (!skills || !slash) return std::nullopt;
    for (const auto& name : {slash->Name, text::Lower(slash->Name)})
        if (skills->Load(name)) return SkillInvocation{name, slash->Words};
    return std::nullopt;
}

}  // namespace assistant
