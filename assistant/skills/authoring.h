// Skills that the person writes and deletes: only ever in their own skills folder.
#pragma once
#include <string>
#include <string_view>

#include "assistant/skills/skill.h"

namespace assistant {

// A SKILL.md. For a blank `body` it holds a skeleton to fill in.
std::string NewSkillDocument(std::string_view name, std::string_view description, std::string_view body);

// Never in the place of something that is there. A failure leaves nothing behind.
base::Result<Skill> CreateSkill(std::string_view name, std::string_view description, std::string_view body);

// With everything in its folder, and all that is remembered about it.
base::Result<> DeleteSkill(std::string_view name);

}  // namespace assistant
