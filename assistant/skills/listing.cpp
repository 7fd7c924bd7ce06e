// How the model learns which skills there are, in a fixed amount of text however many are installed.
#include <fmt/format.h>

#include <algorithm>
#include <functional>

#include "assistant/skills/catalog.h"
#include "assistant/skills/ranking.h"
#include "base/text.h"
#include "base/text_forms.h"

namespace assistant {
namespace {

constexpr std::size_t listingBudget = 7400;  // bytes of lines and names
constexpr std::size_t namesBudget = 4000;    // the most of it that is kept back for names
constexpr std::size_t descriptionRunes = 200;
constexpr double searchThreshold = 0.6;  // more than a word that every description has
constexpr double noteThreshold = 2.0;    // more than one word of a description
constexpr int maxNoted = 5;

std::string_view firstSentence(std::string_view text) {
    const auto end = text.find(". ");
    return end == text.npos ? text : text.substr(0, end + 1);
}

// At a blank, when there is one in the last third.
std::string cutRunes(std::string_view text, std::size_t limit) {
    if (text::CountRunes(text) <= limit) return std::string(text);
    auto kept = text::CutRunes(text, limit - 1);
    if (const auto blank = kept.rfind(' '); blank != kept.npos && blank > kept.size() * 2 / 3)
        kept = kept.substr(0, blank);
    return fmt::format("{}…", kept.substr(0, kept.find_last_not_of(" ,;:.") + 1));
}

// When to use a skill usually stands last, and is what the model needs most: it gets half of the room.
std::string compactSkillDescription(std::string_view description) {
    const auto line = text::OneLine(description);
    if (text::CountRunes(line) <= descriptionRunes) return line;
    const auto [what, when] = SplitSkillDescription(line);
    if (when.empty()) return cutRunes(line, descriptionRunes);

    const auto clause = "Use when " + when;
    if (what.empty()) return cutRunes(clause, descriptionRunes);
    const auto clauseRoom = std::min(descriptionRunes / 2, text::CountRunes(clause));
    const auto sentence = cutRunes(firstSentence(what), descriptionRunes - clauseRoom - 1);
    return sentence + " " + cutRunes(clause, descriptionRunes - text::CountRunes(sentence) - 1);
}

int originRank(const Skill& skill) {
    if (!skill.Source.empty()) return skill.Source == "org" ? 4 : 5;
    if (skill.Scope == "project") return 1;
    return skill.Scope == "plugin" ? 3 : 2;
}

// Who gets a description when not all can.
bool skillListingBefore(const Skill& a, const Skill& b) {
    if (a.LastUsed != b.LastUsed) return a.LastUsed > b.LastUsed;
    if (a.IsRecipe() != b.IsRecipe()) return a.IsRecipe();
    if (originRank(a) != originRank(b)) return originRank(a) < originRank(b);
    return a.Name < b.Name;
}

std::size_t lineCost(const Skill& skill) { return SkillListingLine(skill).size() + 1; }
std::size_t nameCost(const Skill& skill) { return skill.Name.size() + 2; }

struct listing {
    std::vector<Skill> Described;    // by name
    std::vector<std::string> Named;  // sorted
    std::vector<Skill> Undescribed;  // those that are only named, and those that are not even that
};

listing listingOf(std::vector<Skill> skills) {
    std::size_t allLines = 0, allNames = 0;
    for (const auto& skill : skills) {
        allLines += lineCost(skill);
        allNames += nameCost(skill);
    }
    if (allLines <= listingBudget) return {.Described = std::move(skills)};

    std::ranges::sort(skills, skillListingBefore);
    listing out;
    std::size_t used = 0;
    const auto describedBudget = listingBudget - std::min(allNames, namesBudget);
    auto next = skills.begin();
    for (; next != skills.end() && used + lineCost(*next) <= describedBudget; ++next) {
        used += lineCost(*next);
        out.Described.push_back(*next);
    }
    out.Undescribed.assign(next, skills.end());
    for (; next != skills.end() && used + nameCost(*next) <= listingBudget; ++next) {
        used += nameCost(*next);
        out.Named.push_back(next->Name);
    }
    std::ranges::sort(out.Described, {}, &Skill::Name);
    std::ranges::sort(out.Named);
    return out;
}

}  // namespace

std::string SkillListingLine(const Skill& skill) {
    const auto description = compactSkillDescription(skill.Description);
    return fmt::format("- {}: {}", skill.Name, description.empty() ? "No description provided." : description);
}

std::string SkillCatalog::SystemContext(SiteRecipes siteRecipes) const {
    auto skills = List();
    if (siteRecipes == SiteRecipes::DoNotRun) std::erase_if(skills, std::mem_fn(&Skill::IsRecipe));
    const auto [described, named, undescribed] = listingOf(std::move(skills));
    if (described.empty() && undescribed.empty()) return "";

    std::string out = "<available_skills>\n", recipes;
    for (const auto& skill : described) (skill.IsRecipe() ? recipes : out) += SkillListingLine(skill) + "\n";
    if (!named.empty())
        out += "Also installed, named only (skill_search says what they do): " + text::Join(named, ", ") + "\n";
    if (const auto leftOut = undescribed.size() - named.size(); leftOut > 0)
        out += fmt::format("And {} more not named here.\n", leftOut);
    out += "</available_skills>\n";

    if (!recipes.empty()) {
        out += "<site_recipes>\n";
        out +=
            "Browser flows done before, each run in one call with browser_run_recipe {name, params} as the "
            "FIRST call of a task on that site — never loaded with the skill tool:\n";
        out += recipes + "</site_recipes>\n";
    }

    out += "Load a matching skill with the skill tool before following its instructions.";
    if (!undescribed.empty())
        out += fmt::format(
            " {} installed skills are not described above: when a task may need a skill, search them with "
            "skill_search, or load one by its exact name.",
            undescribed.size());
    return out +
           " Skills only provide instructions; use ordinary tools for filesystem or network access, with "
           "their normal approval rules.";
}

std::size_t SkillCatalog::Undescribed() const { return listingOf(List()).Undescribed.size(); }

std::string SkillCatalog::RequestNote(std::string_view request) const {
    const auto hits = RankSkills(listingOf(List()).Undescribed, request, maxNoted, noteThreshold);
    if (hits.empty()) return "";
    std::string out =
        "<skills_for_this_request>\n"
        "Installed skills that may fit this request (not described in the system prompt); load one with the "
        "skill tool if it does:\n";
    for (const auto& skill : hits) out += SkillListingLine(skill) + "\n";
    return out + "</skills_for_this_request>";
}

std::vector<Skill> SkillCatalog::SearchSkills(std::string_view query, int limit) const {
    return RankSkills(List(), query, limit, searchThreshold);
}

}  // namespace assistant
