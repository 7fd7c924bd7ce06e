// The skills page, and the catalogue that every run of the desktop gets: a folder's skills and the account's.
#pragma once
#include "assistant/skills/catalog.h"
#include "desktop/cloudskills/library.h"
#include "desktop/ui/http/call.h"

namespace ui {

struct Skills {
    cloudskills::Library& Cloud;

    // Waits 3 s at most for the account's. Of two with one name, the one on this device stays.
    base::Result<assistant::SkillCatalog> LoadSkillCatalog(base::Context& ctx, const std::string& folder) const;
    base::Result<assistant::SkillCatalog> CachedSkillCatalog(const std::string& folder) const;  // asks nobody

    base::Result<> AgentSkillsRoute(Call& call) const;
    base::Result<> AgentSkillDetailRoute(Call& call) const;
};

base::Result<> AgentSkillSaveRoute(Call& call);
base::Result<> AgentSkillToggleRoute(Call& call);
base::Result<> AgentSkillCreateRoute(Call& call);
base::Result<> AgentSkillDeleteRoute(Call& call);
base::Result<> AgentSkillsImportPreviewRoute(Call& call);
base::Result<> AgentSkillsImportRoute(Call& call);

}  // namespace ui
