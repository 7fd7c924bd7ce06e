/*
 * Answers lookups in the loaded skills and changes which of them are there. Skills are handed out
 * as copies, so a caller can't alter the catalogue through them. Load builds on LoadAny and adds
 * only the refusal of a skill that is switched off.
 */
#include "assistant/skills/catalog.h"

#include <fmt/format.h>

#include <set>

#include "base/text.h"

namespace assistant {

std::vector<Skill> SkillCatalog::List() const {
    std::vector<Skill> out;
    for (const auto& [name, skill] : skills)
        if (!skill.Disabled) out.push_back(skill);
    return out;
}

std::vector<Skill> SkillCatalog::ListAll() const {
    std::vector<Skill> out;
    for (const auto& [name, skill] : skills) out.push_back(skill);
    return out;
}

base::Result<Skill> SkillCatalog::Load(std::string_view name) const {
    auto skill = TRY(LoadAny(name));
    if (skill.Disabled)
        return base::Error(
            fmt::format("skill {} is switched off; enable it in Skills to use it", text::Quote(skill.Name)));
    return skill;
}

base::Result<Skill> SkillCatalog::LoadAny(std::string_view name) const {
    name = text::Trim(name);
    if (!IsSkillName(name)) return base::Error("invalid skill name " + text::Quote(name));
    if (const auto found = skills.find(name); found != skills.end()) return found->second;
    return base::Error(
        fmt::format("skill {} not found in {}", text::Quote(name), dir.empty() ? "the skill folders" : dir));
}

base::Result<> SkillCatalog::AddCloudSkill(std::string_view name, std::string_view source,
                                           std::string_view content) {
    auto skill = TRY(ParseSkillContent("", name, content));
    skill.Source = source;
    // try_emplace leaves a skill of that name alone, even one that is switched off, and the call
    // still succeeds.
    skills.try_emplace(std::string(name), std::move(skill));
    return {};
}

std::vector<std::string> SkillCatalog::ExcludeNames(const std::vector<std::string>& names) {
    std::set<std::string> removed;
    for (const auto& given : names) {
        // " /Foo" becomes "/foo", then "foo". A name that removes nothing, such as "help" without
        // such a skill, isn't given back; the set sorts the others.
        auto name = text::Lower(text::Trim(given));
        if (name.starts_with('/')) name.erase(0, 1);
        if (skills.erase(name) > 0) removed.insert(std::move(name));
    }
    return {removed.begin(), removed.end()};
}

}  // namespace assistant
