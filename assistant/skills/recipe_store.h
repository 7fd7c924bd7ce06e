// Site recipes in the person's skills folder: NAME/SKILL.md, and every earlier one in NAME/versions/.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "assistant/skills/catalog.h"
#include "assistant/skills/recipe.h"

namespace assistant {

struct SavedRecipe {
    std::string Path;
    std::int64_t Version = 0;
    std::string Previous;  // where the document that it replaced is kept; empty: there was none
};
// As the next version, with today's date. Never in the place of a skill that is no recipe.
base::Result<SavedRecipe> SaveRecipe(Recipe recipe);

// From the catalogue (which may be null), else from the skills folder: it may have been saved a moment ago.
base::Result<Recipe> LoadRecipe(const SkillCatalog* catalog, std::string_view name);

}  // namespace assistant
