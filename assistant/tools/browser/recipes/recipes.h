// Bookings, and doing them again. A recipe is made by building.h and run by replay.h; these are the tools.
#pragma once
#include "assistant/skills/catalog.h"
#include "assistant/tools/browser/core/action_log.h"
#include "assistant/tools/browser/core/tool.h"
#include "assistant/tools/browser/recipes/memory.h"

namespace tools {

// `memory` must outlive the tool. The catalogue may be null.
std::shared_ptr<BrowserTool> NewBrowserSaveRecipe(BrowserChat chat, RecipeMemory& memory);
std::shared_ptr<BrowserTool> NewBrowserRunRecipe(BrowserChat chat, RecipeMemory& memory,
                                                 std::shared_ptr<const assistant::SkillCatalog> catalog);
std::shared_ptr<BrowserTool> NewBrowserFinishBooking(BrowserChat chat);

// Whether the tab is handed to the person for paying: by the `purpose` in words, or by its address.
bool IsPaymentHandOver(base::Context& ctx, const BrowserChat& chat, std::string_view purpose);
// What has led to the page that is open now.
std::vector<RecordedStep> PathToHere(const BrowserChat& chat);
// Saves that path, also when the tab is the person's by now. A sentence for the model; empty when there is
// nothing to say.
std::string KeepRecipeAtHandOver(base::Context& ctx, const BrowserChat& chat, RecipeMemory& memory,
                                 const std::vector<RecordedStep>& path);

}  // namespace tools
