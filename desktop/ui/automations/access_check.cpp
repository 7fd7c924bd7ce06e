/*
 * Finds which names chosen for an automation can't be used, and why, at two times. AccessCheck
 * works from the configuration of a folder without connecting, for looking at a task or checking
 * names before they are saved. ConnectorGaps, LimitSkills and GrantConnectors work on a run's own
 * servers, skills and policy, where a failed connection can be seen. Both ways give the same kind
 * of gaps, and share skillGaps for skills.
 */
#include "desktop/ui/automations/access_check.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/permissions/policy.h"
#include "assistant/registry.h"
#include "assistant/tools/protocol/consent.h"
#include "assistant/tools/protocol/tools.h"
#include "base/text.h"
#include "mcp/auth/tokens.h"
#include "mcp/config/manifest.h"
#include "mcp/manager.h"
#include "mcp/wire/endpoint.h"

namespace ui {
namespace {

// No list and an empty list look alike here, so a caller that must tell them apart has to test the
// list itself.
std::vector<std::string> namesOf(const AccessList& list) { return list.value_or(std::vector<std::string>()); }

// LoadAny also finds a skill that is switched off, which tells Off from Removed. If the catalog
// couldn't be read, each chosen name counts as Removed.
AccessGaps skillGaps(const base::Result<assistant::SkillCatalog>& catalog, const AccessList& chosen) {
    AccessGaps gaps;
    for (const auto& name : namesOf(chosen))
        if (!catalog || !catalog->Load(name))
            gaps.push_back({AccessKind::Skill, name,
                            catalog && catalog->LoadAny(name) ? GapReason::Off : GapReason::Removed});
    return gaps;
}

// The order decides: a 401 or 403 means signing in again, even for a server that the manifest
// blocks. The manifest is asked only when there is another error to explain.
GapReason whyNotConnected(base::Context& ctx, RunServices& services, const mcp::Server* server) {
    if (!server) return GapReason::Removed;
    if (server->State == mcp::State::NeedsApproval) return GapReason::NeedsApproval;
    if (server->State == mcp::State::Disabled) return GapReason::Off;
    if (!server->Err) return GapReason::Failed;
    const auto* refused = server->Err->As<mcp::HTTPStatusError>();
    if (refused && (refused->StatusCode == 401 || refused->StatusCode == 403)) return GapReason::NeedsSignIn;
    const bool blocked = !services.ServerManifest.Current(ctx).BlockedReason(server->Config).empty();
    return blocked ? GapReason::Blocked : GapReason::Failed;
}

}  // namespace

AccessGaps AccessCheck::Gaps(const ScheduledTask& task) {
    AccessGaps gaps;
    for (const auto& name : namesOf(task.Connectors))
        if (const auto problem = connectorProblem(serverOf(task.Workspace, name)))
            gaps.push_back({AccessKind::Connector, name, *problem});
    if (task.Skills)
        std::ranges::move(skillGaps(skillsOf(task.Workspace), task.Skills), std::back_inserter(gaps));
    return gaps;
}

base::Result<> AccessCheck::CheckNewNames(const std::string& folder, AccessKind kind, const AccessList& names,
                                          const AccessList& known) {
    for (const auto& name : namesOf(names)) {
        // Allows says yes to any name when there is no list, so without the test of known nothing
        // would be checked.
        if (known && Allows(known, name)) continue;
        if (kind == AccessKind::Connector) {
            if (serverOf(folder, name)) continue;
            return base::Error(
                fmt::format("there is no connection named {} for this folder; add it in Connections first",
                            text::Quote(name)));
        }
        const auto& catalog = skillsOf(folder);
        if (!catalog) return base::Error("the skills could not be read; try again");
        // A skill that is switched off may still be chosen; Gaps then reports it as Off.
        if (!catalog->LoadAny(name))
            return base::Error(fmt::format("there is no skill named {} for this folder", text::Quote(name)));
    }
    return {};
}

// The pointer leads into the cached list, which is filled once per folder and not changed
// afterwards, so it holds as long as this AccessCheck. Other folders added to the map don't move
// it.
const mcp::ServerConfig* AccessCheck::serverOf(const std::string& folder, const std::string& name) {
    if (!servers.contains(folder)) {
        auto account =
            services.AccountServers ? services.AccountServers(ctx) : std::vector<mcp::ServerConfig>();
        servers[folder] =
            tools::LoadServers(folder, assistant::LoadConsent(folder), std::move(account)).Servers;
    }
    const auto found = std::ranges::find(servers[folder], name, &mcp::ServerConfig::Name);
    return found == servers[folder].end() ? nullptr : &*found;
}

// A failed read is kept too, so asking again through the same AccessCheck gives the same error.
const base::Result<assistant::SkillCatalog>& AccessCheck::skillsOf(const std::string& folder) {
    if (!skills.contains(folder)) skills.emplace(folder, services.CachedSkills(folder));
    return skills.at(folder);
}

// Judges by configuration alone, so no problem here doesn't mean that connecting will work. A
// missing token is reported only for a server in the catalog that uses "oauth"; a stdio server, or
// one with headers of its own, is passed before that.
std::optional<GapReason> AccessCheck::connectorProblem(const mcp::ServerConfig* server) {
    if (!server) return GapReason::Removed;
    if (server->Disabled) return GapReason::Off;
    if (server->Waiting) return GapReason::NeedsApproval;
    if (server->Kind() == mcp::KindStdio || !server->Headers.empty()) return std::nullopt;
    const auto known = mcp::CatalogEntryByID(mcp::Catalog(), server->Name);
    if (known && known->Auth == "oauth" && !services.SignIns.HasStoredToken(ctx, server->URL))
        return GapReason::NeedsSignIn;
    return std::nullopt;
}

AccessGaps ConnectorGaps(base::Context& ctx, RunServices& services, const mcp::Manager& connected,
                         const AccessList& chosen) {
    AccessGaps gaps;
    for (const auto& name : namesOf(chosen)) {
        const auto server = connected.Find(name);
        if (server && server->State == mcp::State::Connected) continue;
        auto& gap =
            gaps.emplace_back(AccessKind::Connector, name, whyNotConnected(ctx, services, server.get()));
        // The server can't be null here, since a missing one got Removed and not Failed.
        if (gap.Reason == GapReason::Failed && server->Err) gap.Detail = server->Err->Text();
    }
    return gaps;
}

// With a, b and c in the catalog and a and d chosen, b and c are excluded and d becomes a gap. An
// empty list excludes every listed skill; no list excludes none.
AccessGaps LimitSkills(base::Result<assistant::SkillCatalog>& skills, const AccessList& chosen) {
    if (skills && chosen) {
        std::vector<std::string> others;
        for (const auto& skill : skills->ListAll())
            if (!Allows(chosen, skill.Name)) others.push_back(skill.Name);
        skills->ExcludeNames(others);
    }
    return skillGaps(skills, chosen);
}

void GrantConnectors(assistant::Policy& policy, const assistant::Registry& registry, const AccessList& chosen) {
    // Without a list nothing was chosen by name, so nothing is approved here.
    if (!chosen || policy.Mode() == assistant::Mode::Plan) return;
    const auto granted = policy.Rules();
    std::vector<assistant::Rule> rules;
    for (const auto& name : registry.Names()) {
        const auto& tool = *registry.Get(name);
        const auto server = tools::MCPServerOf(tool);
        if (!server || !Allows(chosen, *server)) continue;
        const assistant::Rule rule{assistant::RuleSource::Session, assistant::Behavior::Allow, name};
        // Skipping rules the policy already has keeps a repeated call from adding them twice.
        if (assistant::Classify(tool, {}, {}).Risk != assistant::Risk::Destructive &&
            std::ranges::count(granted, rule) == 0)
            rules.push_back(rule);
    }
    policy.Grant(rules);
}

}  // namespace ui
