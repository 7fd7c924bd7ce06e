// One skill: a folder with a SKILL.md, whose YAML front matter names and describes it and whose body instructs
// the model. The installed ones are in catalog.h.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/time.h"

namespace assistant {

inline constexpr std::string_view SkillFileName = "SKILL.md";
inline constexpr std::size_t MaxSkillFileSize = 1u << 20;
inline constexpr std::string_view RecipeKind = "browser-recipe";

struct Skill {
    std::string Name;  // also its folder's
    std::string Description;
    std::string Instructions;
    std::string Path;    // of its SKILL.md; empty when it comes from no file
    std::string Source;  // of a skill that the cloud delivered
    std::string Scope;   // "user", "plugin", "project", "bundled"; empty for the cloud's
    bool Disabled = false;
    std::string ImportedFrom;  // the key of another agent (import.h)
    base::Time LastUsed;       // zero: never
    std::string Kind;
    std::string Project;  // the workspace that brought it, which its links must not leave; else empty

    bool IsRecipe() const { return Kind == RecipeKind; }
    // What the model reads when it loads the skill.
    std::string Content() const;
    std::int64_t EstimatedTokens() const;
    // The files directly in its "assets", "references" and "scripts", as they are now: "scripts/run.sh".
    std::vector<std::string> Resources() const;
};

// Lower-case letters and digits, in runs joined by single hyphens. Such a name is safe as part of a path.
bool IsSkillName(std::string_view name);

// The document at `path`, which lies in a folder called `folderName`. ErrNotExist when there is none.
base::Result<Skill> ParseSkill(const std::string& path, std::string_view folderName);
base::Result<Skill> ParseSkillContent(const std::string& path, std::string_view folderName,
                                      std::string_view document);

struct SkillDescription {
    std::string What;
    std::string When;  // what follows "Use when" or its like; empty when there is no such clause
};
SkillDescription SplitSkillDescription(std::string_view description);

}  // namespace assistant
