#include "assistant/skills/ranking.h"

#include <re2/re2.h>

#include <algorithm>
#include <map>
#include <set>

#include "base/text.h"

namespace assistant {
namespace {

constexpr std::string_view skillStopWords[] = {
    "the",  "and",  "for",  "with",  "use",  "when", "this",  "that",  "from", "into",   "your",   "you",
    "are",  "can",  "not",  "any",   "all",  "how",  "what",  "need",  "want", "please", "make",   "help",
    "user", "asks", "ask",  "skill", "its",  "our",  "out",   "about", "some", "them",   "they",   "there",
    "also", "just", "like", "get",   "have", "has",  "was",   "were",  "will", "would",  "should", "could",
    "then", "than", "more", "most",  "only", "each", "every", "which", "who",  "why",    "where",  "one",
};
constexpr std::string_view endings[] = {"izing", "ising", "izer", "iser", "ize", "ise", "ing",
                                        "ers",   "er",    "ies",  "es",   "ed",  "s"};
const re2::LazyRE2 wordPattern{R"(([\p{L}\p{Nd}]+))"};

std::string skillStem(std::string_view word) {
    for (const auto ending : endings) {
        if (!word.ends_with(ending) || word.size() <= ending.size() + 2) continue;
        word.remove_suffix(ending.size());
        return std::string(word) + (ending == "ies" ? "y" : "");
    }
    return std::string(word);
}

// What each stem of the skill scores.
std::map<std::string, double> weightsOf(const Skill& skill) {
    std::map<std::string, double> weights;
    for (const auto& stem : SkillWords(skill.Description)) weights[stem] = 1;
    for (const auto& stem : SkillWords(skill.Name)) weights[stem] = 3;
    return weights;
}

struct scored {
    const Skill* Of;
    double Score = 0;
};

}  // namespace

std::vector<std::string> SkillWords(std::string_view text) {
    const auto lower = text::Lower(text);
    std::vector<std::string> stems;
    std::set<std::string> seen;
    re2::StringPiece rest(lower);
    for (std::string word; RE2::FindAndConsume(&rest, *wordPattern, &word);) {
        if (text::CountRunes(word) < 3 || text::IsOneOf(word, skillStopWords)) continue;
        if (auto stem = skillStem(word); seen.insert(stem).second) stems.push_back(std::move(stem));
    }
    return stems;
}

std::vector<Skill> RankSkills(const std::vector<Skill>& skills, std::string_view query, int limit,
                              double threshold) {
    std::vector<std::map<std::string, double>> weights;
    std::map<std::string, int> frequency;
    for (const auto& skill : skills) {
        weights.push_back(weightsOf(skill));
        for (const auto& [stem, weight] : weights.back()) frequency[stem]++;
    }

    const auto wanted = SkillWords(query);
    const double others = std::max(1.0, static_cast<double>(skills.size()) - 1);
    std::vector<scored> hits;
    for (std::size_t i = 0; i < skills.size(); i++) {
        scored hit{&skills[i]};
        for (const auto& stem : wanted)
            if (const auto found = weights[i].find(stem); found != weights[i].end())
                hit.Score += found->second * (1 - 0.5 * (frequency[stem] - 1) / others);
        if (hit.Score > 0 && hit.Score >= threshold) hits.push_back(hit);
    }
    std::ranges::sort(hits, [](const scored& a, const scored& b) {
        return a.Score != b.Score ? a.Score > b.Score : a.Of->Name < b.Of->Name;
    });

    std::vector<Skill> best;
    for (const auto& hit : hits)
        if (std::ssize(best) < limit) best.push_back(*hit.Of);
    return best;
}

}  // namespace assistant
