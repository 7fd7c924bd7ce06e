/*
 * Serves the skills page: routes that list, show, save, toggle, create, delete and import skills.
 * Each of the routes that read skills loads the catalogue afresh, so nothing is shared between
 * calls except what is on disk and the Cloud library. The list and the detail also take in the
 * account's skills, while saving works on local ones alone. Refusals leave through
 * TRY(OrRefuse(status, ...)), which ends the route at the first step that fails.
 */
#include "desktop/ui/skills/skills.h"

#include <fmt/format.h>

#include <algorithm>
#include <ranges>

#include "assistant/skills/authoring.h"
#include "assistant/skills/import.h"
#include "assistant/skills/state.h"
#include "base/text.h"
#include "desktop/ui/http/asked.h"
#include "desktop/ui/skills/records.h"

namespace ui {
namespace {

using assistant::Skill;
using assistant::SkillState;

constexpr std::chrono::seconds timeForCloud{3};
constexpr std::size_t recentUses = 5;

base::Time aWeekAgo() { return base::Time::Now() + std::chrono::days(-7); }

// Without it, the skills are still worth showing.
SkillState stateOrNone() { return assistant::LoadSkillState().value_or(SkillState()); }

// The local catalogue comes in first and the cloud skills are added to it. One that cannot be
// added becomes a diagnostic under its quoted name, so a single bad document does not cost the
// page the rest.
assistant::SkillCatalog joined(assistant::SkillCatalog catalog, const std::vector<cloudskills::Skill>& cloud) {
    for (const auto& skill : cloud)
        if (const auto added = catalog.AddCloudSkill(skill.Name, skill.Source, skill.Content); !added)
            catalog.RecordDiagnostic(added.error().Wrap("cloud skill " + text::Quote(skill.Name)));
    return catalog;
}

// Needs a file of its own to write to and no cloud source. The skill creator is ruled out by name,
// even if a file with that name exists.
bool skillIsEditable(const Skill& skill) {
    return !skill.Path.empty() && skill.Name != assistant::SkillCreatorName && skill.Source.empty();
}

// Narrower than editable: the file must lie in exactly SkillsDir()/Name. A project's skill can
// thus be edited but not deleted, and nothing is deletable when the directory cannot be
// determined.
bool skillIsDeletable(const Skill& skill) {
    const auto own = assistant::SkillsDir();
    return skillIsEditable(skill) && own && files::Folder(skill.Path) == files::Join(*own, skill.Name);
}

// The order matters: a source wins over the scope, so a cloud skill shows its source, such as
// "Acme". Only what is left is split into "yours" and "imported".
std::string originOf(const Skill& skill) {
    if (!skill.Source.empty()) return skill.Source;
    if (skill.Scope == "bundled") return "builtin";
    if (skill.Scope == "plugin" || skill.Scope == "project") return skill.Scope;
    return skill.ImportedFrom.empty() ? "yours" : "imported";
}

AgentSkillView skillViewOf(const Skill& skill, const SkillState& state) {
    const auto [what, when] = assistant::SplitSkillDescription(skill.Description);
    // The newest use comes first, which LastUsed relies on when it takes the front. The week's
    // count includes a use exactly seven days old.
    const auto uses = state.UsesOf(skill.Name);
    return {
        .Name = skill.Name,
        .Description = skill.Description,
        .What = what,
        .Trigger = when,
        .Dir = std::string(skill.Path.empty() ? "" : files::Folder(skill.Path)),
        .Source = skill.Source,
        .Scope = skill.Scope,
        .Origin = originOf(skill),
        .ImportedFrom = skill.ImportedFrom,
        .Kind = skill.Kind,
        .Enabled = !state.IsDisabled(skill.Name),
        .Editable = skillIsEditable(skill),
        .Deletable = skillIsDeletable(skill),
        .Tokens = skill.EstimatedTokens(),
        .Uses = std::ssize(uses),
        .UsesWeek =
            std::ranges::count_if(uses, [since = aWeekAgo()](const auto& use) { return use.At >= since; }),
        .LastUsed = uses.empty() ? std::nullopt : std::optional(uses.front().At),
    };
}

SkillSourceView sourceViewOf(const assistant::SkillImportPreview& preview) {
    namespace status = assistant::import_status;
    SkillSourceView view{preview.Source, preview.SourceDir, preview.Available};
    for (const auto& each : preview.Candidates) {
        // A conflict counts as importable just as a new skill does. Candidates with another status
        // are still listed, only not counted.
        if (each.Status == status::New || each.Status == status::Conflict) view.Importable++;
        view.Candidates.push_back({each.Name, each.Description, each.Status, each.Detail, each.ImportAs});
    }
    return view;
}

}  // namespace

base::Result<assistant::SkillCatalog> Skills::LoadSkillCatalog(base::Context& ctx,
                                                               const std::string& folder) const {
    auto local = TRY(assistant::LoadDefaultSkills(folder));
    // A child of the request's context, so the wait ends with the request or after the limit,
    // whichever is sooner. It is created after the local load, whose time does not count.
    base::Context limited(ctx, timeForCloud);
    return joined(std::move(local), Cloud.Sync(limited));
}

base::Result<assistant::SkillCatalog> Skills::CachedSkillCatalog(const std::string& folder) const {
    auto local = TRY(assistant::LoadDefaultSkills(folder));
    return joined(std::move(local), Cloud.Cached());
}

base::Result<> Skills::AgentSkillsRoute(Call& call) const {
    const auto catalog = TRY(OrRefuse(500, LoadSkillCatalog(call.Ctx, call.TrimmedQuery("workspace"))));
    const auto state = stateOrNone();
    // UsedThisWeek counts skills, not uses: seven uses of one skill add 1.
    SkillsResponse answer{.Dir = assistant::SkillsDir().value_or("the Kovo Wenlo skills directory"),
                          .UsedThisWeek = state.UsedSince(aWeekAgo())};
    for (const auto& skill : catalog.ListAll()) answer.Skills.push_back(skillViewOf(skill, state));
    for (const auto& error : catalog.Diagnostics()) answer.Diagnostics.push_back(error.Text());
    return call.Answer(answer);
}

base::Result<> Skills::AgentSkillDetailRoute(Call& call) const {
    const auto catalog = TRY(OrRefuse(500, LoadSkillCatalog(call.Ctx, call.TrimmedQuery("workspace"))));
    // LoadAny also finds a disabled skill, so the page can show it and turn it on again.
    const auto skill = TRY(OrRefuse(404, catalog.LoadAny(call.TrimmedQuery("name"))));
    const auto state = stateOrNone();
    SkillDetailResponse answer{skillViewOf(skill, state)};
    const auto uses = state.UsesOf(skill.Name);
    for (const auto& use : uses | std::views::take(recentUses))
        answer.RecentUse.push_back({use.At, use.Request});
    answer.Resources = skill.Resources();
    // Without a file there are only the parsed instructions to show. With one, the whole text goes
    // out, front matter included, because the page sends the same text back to be saved.
    if (skill.Path.empty())
        answer.Content = text::Trim(skill.Instructions);
    else
        answer.Content = TRY(OrRefuse(500, files::ReadRegular(skill.Path, assistant::MaxSkillFileSize)));
    return call.Answer(answer);
}

base::Result<> AgentSkillSaveRoute(Call& call) {
    // 2 MiB for the whole JSON body; the skill's text has its own limit below.
    const auto asked = TRY(Asked<SkillSaveRequest>(call, 2u << 20));
    // Only local skills are loaded, so a name that exists in the cloud alone gets 404 here, not
    // the 400 for skills that cannot be edited.
    const auto catalog =
        TRY(OrRefuse(500, assistant::LoadDefaultSkills(std::string(text::Trim(asked.Workspace)))));
    const auto skill = TRY(OrRefuse(404, catalog.LoadAny(text::Trim(asked.Name))));
    if (!skillIsEditable(skill))
        return PlainRefusal(400, "this skill cannot be edited here; create a new skill instead");
    // It could not be loaded any more, not even to edit it back.
    if (asked.Content.size() > assistant::MaxSkillFileSize)
        return PlainRefusal(
            400, fmt::format("{} exceeds {} bytes", assistant::SkillFileName, assistant::MaxSkillFileSize));
    // Parsed under its present path and name before anything is written, so a refused text leaves
    // the old file as it was.
    TRY(OrRefuse(400, assistant::ParseSkillContent(skill.Path, skill.Name, asked.Content)));
    TRY(OrRefuse(500, files::WriteAtomic(skill.Path, asked.Content)));
    return call.Answer(NamedSkill{skill.Name});
}

base::Result<> AgentSkillToggleRoute(Call& call) {
    const auto asked = TRY(Asked<SkillToggle>(call, 64u << 10));
    TRY(OrRefuse(400, assistant::SetSkillEnabled(text::Trim(asked.Name), asked.Enabled)));
    // Echoes the request as it came: " tidy" is trimmed for the state but answered with its space.
    return call.Answer(asked);
}

base::Result<> AgentSkillCreateRoute(Call& call) {
    const auto asked = TRY(Asked<SkillCreateRequest>(call, 2u << 20));
    const auto skill = TRY(OrRefuse(400, assistant::CreateSkill(asked.Name, asked.Description, asked.Body)));
    return call.Answer(NamedSkill{skill.Name, std::string(files::Folder(skill.Path))});
}

base::Result<> AgentSkillDeleteRoute(Call& call) {
    const auto asked = TRY(Asked<NamedSkill>(call, 64u << 10));
    // Whether the skill may go is decided by DeleteSkill itself, and its refusal becomes a 400.
    TRY(OrRefuse(400, assistant::DeleteSkill(text::Trim(asked.Name))));
    return call.Answer(NamedSkill{asked.Name});
}

base::Result<> AgentSkillsImportPreviewRoute(Call& call) {
    const auto previews = TRY(OrRefuse(500, assistant::PreviewSkillImports()));
    SkillImportPreviewResponse answer;
    for (const auto& preview : previews) answer.Sources.push_back(sourceViewOf(preview));
    return call.Answer(answer);
}

base::Result<> AgentSkillsImportRoute(Call& call) {
    const auto asked = TRY(Asked<SkillImportRequest>(call, 1u << 20));
    const auto done =
        TRY(OrRefuse(400, assistant::ImportSelectedSkills(text::Trim(asked.Source), asked.Names)));
    SkillImportResponse answer{done.Source, done.SourceDir, done.Imported, done.Existing, done.Renamed};
    // A skill that fails does not fail the request: it is reported beside those that were
    // imported. The 400 above is for an import that could not be done at all.
    for (const auto& failure : done.Failures) answer.Failures.push_back({failure.Name, failure.Err.Text()});
    return call.Answer(answer);
}

}  // namespace ui
