// Which skills fit a few words: a score over the stems of their names and descriptions.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "assistant/skills/skill.h"

namespace assistant {

// The best `limit` of those that score at least `threshold`, the best first. A word of the query scores 3 in a
// skill's name and 1 in its description; down to half of that when every skill has it.
std::vector<Skill> RankSkills(const std::vector<Skill>& skills, std::string_view query, int limit,
                              double threshold);

// The stems of the words that tell something, each once.
std::vector<std::string> SkillWords(std::string_view text);

}  // namespace assistant
