// The tools for what the agent knows beyond the conversation: its skills and its memories.
#pragma once
#include <memory>

#include "assistant/skills/catalog.h"
#include "assistant/tool.h"

namespace tools {

// skill: loads one by its name. skill_search: finds those that the system prompt has no room to describe.
// `catalog` may be null.
std::shared_ptr<assistant::Tool> NewSkillTool(std::shared_ptr<const assistant::SkillCatalog> catalog,
                                              assistant::SiteRecipes recipes = assistant::SiteRecipes::Run);
std::shared_ptr<assistant::Tool> NewSkillSearchTool(std::shared_ptr<const assistant::SkillCatalog> catalog);

// remember, forget: the memories of the working folder.
std::shared_ptr<assistant::Tool> NewRememberTool();
std::shared_ptr<assistant::Tool> NewForgetTool();

}  // namespace tools
