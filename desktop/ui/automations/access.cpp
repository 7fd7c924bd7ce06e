/*
 * Checks lists of chosen names and puts into words what a scheduled run was given and what it had
 * to do without. CleanAccessList brings a list into one form, and Allows answers for a single
 * name. The rest turns gaps into text: GapMessage as a sentence, RanWithoutNote as a note on a
 * run, GivenGuide and MissingGuide as sections for the model. All of these draw on one table of
 * wordings, and nothing here keeps state.
 */
#include "desktop/ui/automations/access.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>

#include "base/text.h"
#include "desktop/ui/automations/schedule.h"
#include "desktop/ui/automations/wording.h"

namespace ui {
namespace {

constexpr std::size_t maxNames = 100, maxName = 128, shownOfLongName = 32, maxDetail = 80;

// In the order of GapReason.
constexpr struct wording {
    // Code is what String gives, Message follows the name in a sentence, and Note follows a colon
    // or stands in parentheses.
    std::string_view Code, Message, Note;
} reasons[] = {
    {"off", "is switched off", "switched off"},
    {"failed", "could not connect", "could not connect"},
    {"blocked", "is turned off by Kovo Wenlo", "turned off by Kovo Wenlo"},
    {"needs-sign-in", "needs signing in again", "needs signing in again"},
    {"needs-approval", "isn't approved for this folder", "not approved for this folder"},
    {"removed", "isn't connected any more", "not connected"},
};

// The enum value is the index, so a new GapReason needs its row at the same place in the table.
const wording& wordsFor(GapReason reason) { return reasons[static_cast<int>(reason)]; }

// For a skill, every reason but Off is worded as not installed, and any detail is dropped.
bool isLostSkill(const AccessGap& gap) { return gap.Kind == AccessKind::Skill && gap.Reason != GapReason::Off; }

std::string subjectOf(const AccessGap& gap) {
    return gap.Kind == AccessKind::Skill ? "the " + gap.Name + " skill" : gap.Name;
}

// A failed connection with the detail "timeout" gives "could not connect (timeout)".
std::string reasonOf(const AccessGap& gap) {
    if (isLostSkill(gap)) return "not installed";
    const auto detail = Clip(gap.Detail, maxDetail);
    return std::string(wordsFor(gap.Reason).Note) + (detail.empty() ? "" : " (" + detail + ")");
}

// Goes by whole runes, not bytes: "É" has the byte 0x89 in UTF-8, but its rune 0xC9 lies outside
// both ranges and passes.
bool hasControlCharacter(std::string_view name) {
    for (; !name.empty(); name.remove_prefix(text::FirstRune(name).Size))
        if (const auto rune = text::FirstRune(name).Value; rune < 0x20 || (rune >= 0x7F && rune <= 0x9F))
            return true;
    return false;
}

// With "a" and "b" chosen and a gap for "b", this names only "a", followed by howToUse. Gaps of
// the other kind are passed over, so a skill and a connection may share a name.
std::string given(AccessKind kind, const AccessList& chosen, const AccessGaps& gaps, std::string_view unchosen,
                  std::string_view howToUse) {
    if (!chosen) return std::string(unchosen);
    auto usable = *chosen;
    for (const auto& gap : gaps)
        if (gap.Kind == kind) std::erase(usable, gap.Name);
    return usable.empty() ? "none." : fmt::format("{}. {}", text::Join(usable, ", "), howToUse);
}

}  // namespace

bool Allows(const AccessList& list, std::string_view name) {
    return !list || std::ranges::count(*list, name) > 0;
}

// The set sorts and drops duplicates: " b", "a", "b" becomes "a", "b". An empty list stays an
// empty list, which allows nothing, and doesn't turn into no list, which allows everything.
base::Result<AccessList> CleanAccessList(AccessKind kind, const AccessList& names) {
    if (!names) return names;
    const auto word = kind == AccessKind::Skill ? "skill" : "connection";
    std::set<std::string> cleaned;
    for (const auto& given : *names) {
        const auto name = text::Trim(given);
        if (name.empty()) return base::Error(fmt::format("a {} name is empty", word));
        // Counted in runes after trimming: 128 pass, 129 don't, and the error then shows the first
        // 32.
        if (text::CountRunes(name) > maxName)
            return base::Error(
                fmt::format("the {} name {} is too long", word,
                            text::Quote(std::string(text::CutRunes(name, shownOfLongName)) + "…")));
        if (hasControlCharacter(name))
            return base::Error(fmt::format("the {} name {} has a control character", word, text::Quote(name)));
        cleaned.emplace(name);
    }
    // Counted after duplicates are gone, so 150 entries with 60 different names pass.
    if (cleaned.size() > maxNames) return base::Error(fmt::format("choose at most {} {}s", maxNames, word));
    return AccessList(std::in_place, cleaned.begin(), cleaned.end());
}

std::string_view String(AccessKind kind) { return kind == AccessKind::Skill ? "skill" : "connector"; }

std::string_view String(GapReason reason) { return wordsFor(reason).Code; }

std::string GapMessage(const AccessGap& gap) {
    const auto what = isLostSkill(gap) ? "isn't installed any more" : wordsFor(gap.Reason).Message;
    return fmt::format("{} {}", gap.Kind == AccessKind::Skill ? "The " + gap.Name + " skill" : gap.Name, what);
}

std::string RanWithoutNote(const AccessGaps& gaps) {
    if (gaps.empty()) return "";
    if (gaps.size() == 1) return fmt::format("Ran without {}: {}.", subjectOf(gaps[0]), reasonOf(gaps[0]));
    std::vector<std::string> items;
    for (const auto& gap : gaps) items.push_back(fmt::format("{} ({})", subjectOf(gap), reasonOf(gap)));
    return fmt::format("Ran without {}.", JoinWords(items));
}

// When only one of the two lists was chosen, the other line says that nothing was narrowed.
std::string GivenGuide(const AccessList& connectors, const AccessList& skills, const AccessGaps& gaps) {
    if (!connectors && !skills) return "";
    return fmt::format(
        "\n\n## Connections and skills for this task\n\n"
        "The user chose what this scheduled task may use:\n"
        "- Connections: {}\n"
        "- Skills: {}\n"
        "They are there for you to use whenever the task needs them. You do not have to use every one; use "
        "what helps.",
        given(
            AccessKind::Connector, connectors, gaps, "the same as Palvo in this folder.",
            "Their tools are named mcp__<connection>__<tool>; if one is not listed, find it with tool_search."),
        given(AccessKind::Skill, skills, gaps, "the ones listed in this prompt.",
              "Load one with the skill tool."));
}

// Names what GivenGuide leaves out, so both need the same gaps to agree.
std::string MissingGuide(const AccessGaps& gaps) {
    if (gaps.empty()) return "";
    std::string guide =
        "\n\n## Not available in this run\n\n"
        "The user chose these for this scheduled task, and they are not available now:\n";
    for (const auto& gap : gaps) guide += fmt::format("- {}: {}\n", subjectOf(gap), reasonOf(gap));
    return guide +
           "Do not look for them or try to set them up. Do what you can without them, and say in your answer "
           "what you could not do because of this.";
}

}  // namespace ui
