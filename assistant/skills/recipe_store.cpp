#include "assistant/skills/recipe_store.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/skills/state.h"
#include "base/files/file_lock.h"
#include "base/files/folders.h"
#include "base/text.h"

namespace assistant {
namespace {

// A version can be edited by hand, and the next one must still be a number.
constexpr std::int64_t maxVersion = INT64_MAX - 1;

struct savedDocument {
    std::string Text;
    std::int64_t Version = 0;  // 0: there is none
};

base::Result<savedDocument> currentDocument(const std::string& path, const std::string& name) {
    const auto text = files::ReadRegular(path);
    if (!text && text.error().Is(base::ErrNotExist)) return savedDocument{};
    if (!text) return text.error();
    const auto skill = ParseSkillContent(path, name, *text);
    if (!skill || !skill->IsRecipe())
        return base::Error(
            fmt::format("a skill named {} already exists and is not a site recipe; choose another name",
                        text::Quote(name)));
    const auto recipe = ParseRecipe(*skill);
    return savedDocument{*text, recipe ? recipe->Version : 1};
}

std::int64_t highestCopy(const std::string& versions) {
    std::int64_t highest = 0;
    for (const auto& entry : files::List(versions).value_or(std::vector<files::Entry>{})) {
        if (!entry.Name.starts_with('v') || !entry.Name.ends_with(".md")) continue;
        const auto number = std::string_view(entry.Name).substr(1, entry.Name.find_first_of("-.") - 1);
        highest = std::max(highest, text::Parse<std::int64_t>(number).value_or(0));
    }
    return highest;
}

// A document that the next start can't read would lose the recipe.
base::Result<std::string> readableDocument(const Recipe& recipe) {
    auto document = TRY(recipe.Document());
    if (document.size() > MaxSkillFileSize)
        return base::Error(
            fmt::format("recipe {} exceeds {} bytes", text::Quote(recipe.Name), MaxSkillFileSize));
    const auto skill = TRY(ParseSkillContent("", recipe.Name, document));
    TRY(ParseRecipe(skill));
    return document;
}

base::Result<Skill> findRecipeSkill(const SkillCatalog* catalog, std::string_view name) {
    if (catalog) {
        if (auto skill = catalog->LoadAny(name)) return skill;
    }
    if (!IsSkillName(name)) return base::Error("invalid recipe name " + text::Quote(name));
    const auto root = TRY(SkillsDir());
    auto skill = ParseSkill(fmt::format("{}/{}/{}", root, name, SkillFileName), name);
    if (!skill && skill.error().Is(base::ErrNotExist))
        return base::Error("no recipe named " + text::Quote(name));
    if (skill) skill->Disabled = LoadSkillState().value_or(SkillState{}).IsDisabled(name);
    return skill;
}

}  // namespace

base::Result<SavedRecipe> SaveRecipe(Recipe recipe) {
    TRY(recipe.Validate());  // first: its name becomes a path, and the lock makes the folder
    const auto folder = files::Join(TRY(MakeSkillsDir()), recipe.Name),
               versions = files::Join(folder, "versions");
    SavedRecipe saved{.Path = files::Join(folder, SkillFileName)};
    const auto lock = TRY(base::FolderLock::TakeFor(saved.Path));

    const auto current = TRY(currentDocument(saved.Path, recipe.Name));
    saved.Version = 1 + std::min(std::max(current.Version, highestCopy(versions)), maxVersion);
    recipe.Version = saved.Version;
    recipe.Saved = base::Time::Now().Local().Format("%Y-%m-%d");
    const auto document = TRY(readableDocument(recipe));

    if (current.Version > 0) {
        TRY(files::MakeFolders(versions));
        const auto stem = fmt::format("{}/v{}", versions, current.Version);
        saved.Previous = TRY(files::WriteUnderFreeName(stem, ".md", current.Text), "keep the previous version");
    }
    TRY(files::WriteAtomic(saved.Path, document));
    return saved;
}

base::Result<Recipe> LoadRecipe(const SkillCatalog* catalog, std::string_view name) {
    name = text::Trim(name);
    const auto skill = TRY(findRecipeSkill(catalog, name));
    if (skill.Disabled)
        return base::Error(fmt::format("recipe {} is switched off in Skills", text::Quote(name)));
    return ParseRecipe(skill);
}

}  // namespace assistant
