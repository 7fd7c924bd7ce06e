// Where skills are looked for, and which of two with one name stays.
#include <fmt/format.h>

#include <algorithm>

#include "assistant/settings/plugins.h"
#include "assistant/skills/catalog.h"
#include "assistant/skills/state.h"
#include "assistant/skills/texts.h"
#include "base/files/confined.h"
#include "base/files/folders.h"
#include "base/text.h"
#include "config/environment.h"
#include "config/home.h"

namespace assistant {
namespace {

// Of one root. A turn waits for the catalogue, and a downloaded folder can hold anything.
constexpr std::size_t maxEntries = 10'000;
constexpr std::chrono::seconds searchLimit{5};

// One folder to search. The order in which these are listed decides who wins: a skill from a later
// root replaces one of the same name from an earlier.
struct skillRoot {
    std::string Path;
    std::string Scope;
    std::string Project;  // that it belongs to; empty: it is the person's
};

base::Result<std::vector<skillRoot>> defaultSkillRoots(const std::string& workspace) {
    std::vector<skillRoot> roots;
    // Without a home folder this root is merely left out, while an unknown SkillsDir fails the
    // whole load.
    if (const auto home = files::Home()) roots.push_back({files::Join(*home, ".agents/skills"), "user"});
    roots.push_back({TRY(SkillsDir()), "user"});

    const auto given = text::Trim(workspace);
    const auto project = given.empty() ? "" : files::Absolute(given).value_or("");
    // The slash at the end keeps a sibling such as "plugins-old" from passing for a folder inside
    // "plugins". What lies outside is tied to the project and its limit on links.
    const auto ownPlugins = files::Join(config::UserConfigDir().value_or(""), "plugins") + "/";
    for (const auto& folder : PluginSkillDirs(workspace))
        roots.push_back({folder, "plugin", folder.starts_with(ownPlugins) ? "" : project});
    if (project.empty()) return roots;

    for (const auto name : {std::string_view(".agents"), config::FolderName}) {
        auto folder = files::Join(files::Join(project, name), "skills");
        // Who works in their home folder has no project skills: those are still their own.
        if (std::ranges::find(roots, folder, &skillRoot::Path) == roots.end())
            roots.push_back({std::move(folder), "project", project});
    }
    return roots;
}

// None for an entry that doesn't claim to be a skill.
base::Result<std::optional<Skill>> readEntry(const std::string& root, const std::string& name,
                                             const std::string& project) {
    const auto folder = files::Join(root, name), step = "skill " + text::Quote(name);
    // Stat follows links, so a linked folder counts as a folder and a link to nothing as missing.
    // The name is checked only for folders: a stray file such as notes.txt is passed over without
    // a diagnostic.
    const auto info = files::Stat(folder);
    if (!info && !info.error().Is(base::ErrNotExist)) return info.error().Wrap(step);
    if (!info || !info->IsFolder) return std::nullopt;
    if (!IsSkillName(name)) return base::Error("invalid skill directory " + text::Quote(name));

    const auto path = TRY(files::Confined(project, files::Join(folder, SkillFileName)), step);
    auto skill = ParseSkill(path, name);
    if (!skill && skill.error().Is(base::ErrNotExist)) return std::nullopt;
    if (!skill) return skill.error();
    skill->Project = project;
    return std::move(*skill);
}

// As a file, so that the model learns from the skill's own folder where new skills belong.
base::Result<> installBundledSkillCreator() {
    const auto folder = files::Join(TRY(SkillsDir(), "resolve bundled skill directory"), SkillCreatorName);
    // This comes before MakeFolders because it gives the parent folder its own mode; MakeFolders
    // alone would create the parent without it.
    TRY(MakeSkillsDir(), "create bundled skill directory");
    TRY(files::MakeFolders(folder), "create bundled skill directory");

    const auto path = files::Join(folder, SkillFileName), document = fmt::format("{}\n", texts::skill_creator);
    // The read stops at the size of the built-in text. A longer file gives ErrTooLarge, which
    // already proves that it differs, so it is rewritten like a missing one. Other failures, such
    // as a pipe in its place, are reported and nothing is written.
    const auto installed = files::ReadRegular(path, document.size());
    if (installed && *installed == document) return {};
    if (!installed && !installed.error().Is(base::ErrNotExist) && !installed.error().Is(files::ErrTooLarge))
        return installed.error().Wrap("read bundled skill");
    TRY(files::WriteAtomic(path, document), "write bundled skill");
    return {};
}

// State is kept by name, not by path, so this runs once the roots are merged and touches the skill
// that won. One without a recorded use keeps its LastUsed as it was.
void applyState(const SkillState& state, std::map<std::string, Skill, std::less<>>& skills) {
    const auto lastUses = state.LastUses();
    for (auto& [name, skill] : skills) {
        skill.Disabled = state.IsDisabled(name);
        skill.ImportedFrom = state.Origin(name);
        if (const auto used = lastUses.find(name); used != lastUses.end()) skill.LastUsed = used->second;
    }
}

}  // namespace

base::Result<std::string> SkillsDir() {
    if (const auto folder = config::QuotedVar("KOVOWENLO_SKILLS"); !folder.empty())
        return files::Absolute(folder);
    return files::Join(TRY(config::UserConfigDir()), "skills");
}

base::Result<std::string> MakeSkillsDir() {
    auto folder = TRY(SkillsDir());
    // On a first start this makes the folder that will also hold the person's keys and history.
    TRY(files::MakeFolders(std::string(files::Folder(folder)), config::HomeFolderMode));
    TRY(files::MakeFolders(folder));
    return folder;
}

base::Result<SkillCatalog> DiscoverSkills(std::string_view root, const std::string& project) {
    SkillCatalog catalog;
    catalog.dir = TRY(files::Absolute(text::Trim(root)));
    // Asking for one entry more than the limit tells a full folder from an overfull one: 10,000
    // entries are complete, 10,001 are not.
    const auto entries = files::ListAtMost(catalog.dir, maxEntries + 1);
    // A root that doesn't exist is simply empty, since nobody has to have all of them.
    if (!entries && entries.error().Is(base::ErrNotExist)) return catalog;
    if (!entries) return entries.error().Wrap("read skills directory");
    // This is about the root itself: when it is a link out of the project, none of its entries is
    // read.
    TRY(files::Confined(project, catalog.dir), "read skills directory");

    const auto deadline = std::chrono::steady_clock::now() + searchLimit;
    bool complete = entries->size() <= maxEntries;
    for (const auto& entry : *entries) {
        // The clock is looked at between entries, so one slow entry can still overrun the limit.
        // The skills found until then are kept, and the diagnostic below says that some may be
        // missing.
        if (std::chrono::steady_clock::now() > deadline) {
            complete = false;
            break;
        }
        auto skill = readEntry(catalog.dir, entry.Name, project);
        // There are three outcomes: an error becomes a diagnostic, an empty optional is passed
        // over, and a skill is stored under its folder's name, which the parser requires to be its
        // own name.
        if (!skill) catalog.RecordDiagnostic(skill.error());
        if (skill && *skill) catalog.skills.emplace(entry.Name, std::move(**skill));
    }
    if (!complete)
        catalog.RecordDiagnostic(base::Error(catalog.dir + " holds too much to read; skills may be missing"));
    return catalog;
}

base::Result<SkillCatalog> LoadDefaultSkills(const std::string& workspace) {
    const auto roots = TRY(defaultSkillRoots(workspace));
    SkillCatalog catalog;
    // The name is copied first because the skill that holds it is moved in the same call.
    // insert_or_assign lets the later root win, the reverse of AddCloudSkill.
    auto add = [&](Skill skill, const std::string& scope) {
        skill.Scope = skill.Name == SkillCreatorName ? "bundled" : scope;
        auto name = skill.Name;
        catalog.skills.insert_or_assign(std::move(name), std::move(skill));
    };

    // The text in the program goes in first, so the skill is there even when its file can't be
    // written. The installation comes before the search, so the same load then finds the file and
    // replaces this entry with one that has a Path.
    add(TRY(ParseSkillContent("", SkillCreatorName, texts::skill_creator),
            fmt::format("load bundled {} skill", SkillCreatorName)),
        "bundled");
    if (const auto installed = installBundledSkillCreator(); !installed)
        catalog.RecordDiagnostic(installed.error());

    for (const auto& root : roots) {
        auto found = DiscoverSkills(root.Path, root.Project);
        if (!found) {
            catalog.RecordDiagnostic(found.error().Wrap("discover skills in " + root.Path));
            continue;
        }
        for (auto& diagnostic : found->diagnostics) catalog.RecordDiagnostic(std::move(diagnostic));
        for (auto& [name, skill] : found->skills) add(std::move(skill), root.Scope);
    }

    // State that can't be read doesn't fail the load: the skills stay as they were found, and a
    // diagnostic tells of it.
    if (const auto state = LoadSkillState())
        applyState(*state, catalog.skills);
    else
        catalog.RecordDiagnostic(state.error());
    return catalog;
}

}  // namespace assistant
