// Skills: instructions that the model loads when a task calls for them. Begin with LoadDefaultSkills.
#pragma once
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "assistant/skills/skill.h"

namespace assistant {

// For whoever is asked for a skill and has no catalogue.
inline constexpr base::ErrorKind ErrNoSkills{"skills are unavailable"};
inline constexpr std::string_view SkillCreatorName = "skill-creator";  // the built-in skill

// Site recipes need the browser's tools. Where there are none, the model is not told of them.
enum class SiteRecipes { Run, DoNotRun };

// The skills as they were when it was loaded. It has no lock: change it first, then share it as const.
class SkillCatalog {
public:
    const std::string& Dir() const { return dir; }  // empty when it was made of several folders
    std::vector<Skill> List() const;                // those that are switched on, by name
    std::vector<Skill> ListAll() const;
    base::Result<Skill> Load(std::string_view name) const;  // refuses one that is switched off
    base::Result<Skill> LoadAny(std::string_view name) const;
    // What could not be read, in the order it was met.
    const std::vector<base::Error>& Diagnostics() const { return diagnostics; }

    // The skills' section of the system prompt, within a fixed budget. Empty when none is switched on.
    std::string SystemContext(SiteRecipes recipes = SiteRecipes::Run) const;
    // How many skills that section has no room to describe.
    std::size_t Undescribed() const;
    // To go with the person's request: those of the undescribed skills that fit it. Empty when none does.
    std::string RequestNote(std::string_view request) const;
    std::vector<Skill> SearchSkills(std::string_view query, int limit) const;  // the best first

    // A skill of that name that is there already stays.
    base::Result<> AddCloudSkill(std::string_view name, std::string_view source, std::string_view content);
    // Removes the skills that have the name of a command ("/help" or "help"), and gives their names.
    std::vector<std::string> ExcludeNames(const std::vector<std::string>& names);
    void RecordDiagnostic(base::Error error) { diagnostics.push_back(std::move(error)); }

private:
    friend base::Result<SkillCatalog> DiscoverSkills(std::string_view root, const std::string& project);
    friend base::Result<SkillCatalog> LoadDefaultSkills(const std::string& workspace);

    std::string dir;
    std::map<std::string, Skill, std::less<>> skills;
    std::vector<base::Error> diagnostics;
};

// The person's own skills: $KOVOWENLO_SKILLS, else "skills" in their configuration folder.
base::Result<std::string> SkillsDir();
// The same, made when it is missing.
base::Result<std::string> MakeSkillsDir();

// The skills directly in one folder; a broken one is a diagnostic. When the folder belongs to a `project`, no
// link is followed out of that.
base::Result<SkillCatalog> DiscoverSkills(std::string_view root, const std::string& project = {});

// The built-in skill, then ~/.agents/skills, SkillsDir, the plugins' skills, and the workspace's .agents/skills
// and .kovowenlo/skills; of two with one name the later stays. `workspace` may be empty.
base::Result<SkillCatalog> LoadDefaultSkills(const std::string& workspace);

// "- name: description", the description made to fit 200 characters.
std::string SkillListingLine(const Skill& skill);

}  // namespace assistant
