#include "assistant/tools/browser/recipes/memory.h"

#include "assistant/skills/recipe.h"

namespace tools {

void RecipeMemory::MarkSite(const std::string& session, const std::string& site) {
    std::lock_guard lock(mutex);
    sites.emplace(session, assistant::RecipeSite(site));
}

bool RecipeMemory::SiteMarked(const std::string& session, const std::string& site) const {
    std::lock_guard lock(mutex);
    return sites.contains({session, assistant::RecipeSite(site)});
}

void RecipeMemory::SetRun(const std::string& session, std::shared_ptr<RecipeRun> run) {
    std::lock_guard lock(mutex);
    runs[session] = std::move(run);
}

std::shared_ptr<RecipeRun> RecipeMemory::Run(const std::string& session) const {
    std::lock_guard lock(mutex);
    const auto found = runs.find(session);
    return found == runs.end() ? nullptr : found->second;
}

}  // namespace tools
