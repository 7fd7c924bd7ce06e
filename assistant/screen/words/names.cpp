/*
 * Grades how well the names on hand fit the words asked for. Both sides go through the same steps:
 * `bare` strips case and accents, wordsOf cuts what is left into words, and `joined` glues them
 * together for comparison. FitOf grades one pair from these, and Named keeps the indexes that
 * share the best grade. Nearest uses the words alone, to suggest names for a refusal.
 */
#include "assistant/screen/words/names.h"

#include <utf8proc.h>

#include <algorithm>
#include <cstdlib>
#include <span>

#include "base/text.h"
#include "base/text_forms.h"

namespace screen {
namespace {

constexpr std::size_t mostNearest = 8;

// The categories from LU to NO take in combining marks and numbers too, so "2" passes here, and a
// vowel sign written as a mark doesn't split its word.
bool isLetter(char32_t rune) {
    const auto category = utf8proc_category(static_cast<utf8proc_int32_t>(rune));
    return category >= UTF8PROC_CATEGORY_LU && category <= UTF8PROC_CATEGORY_NO;
}
bool isNumber(char32_t rune) {
    const auto category = utf8proc_category(static_cast<utf8proc_int32_t>(rune));
    return category >= UTF8PROC_CATEGORY_ND && category <= UTF8PROC_CATEGORY_NO;
}

// Without what is only the dress of a letter: case, accents, apostrophes, invisible characters.
std::u32string bare(std::string_view text) {
    const auto whole = text::ToUtf8(text);
    utf8proc_uint8_t* parted = nullptr;
    // Compatibility decomposition splits "é" into "e" and U+0301, which the loop below drops, and
    // spells "½" as "1⁄2".
    const auto size = utf8proc_map(reinterpret_cast<const utf8proc_uint8_t*>(whole.data()),
                                   static_cast<utf8proc_ssize_t>(whole.size()), &parted,
                                   static_cast<utf8proc_option_t>(UTF8PROC_DECOMPOSE | UTF8PROC_COMPAT));
    const auto lower =
        size < 0 ? whole : text::Lower({reinterpret_cast<char*>(parted), static_cast<std::size_t>(size)});
    // utf8proc_map allocates this buffer and leaves it to the caller to free.
    std::free(parted);

    std::u32string runes;
    for (std::string_view rest = lower; !rest.empty();) {
        const auto rune = text::FirstRune(rest);
        rest.remove_prefix(rune.Size);
        const bool isAccent = rune.Value >= 0x300 && rune.Value <= 0x36F;
        const bool isApostrophe = rune.Value == U'\'' || rune.Value == U'’' || rune.Value == U'‘';
        if (isAccent || isApostrophe || utf8proc_category(static_cast<int>(rune.Value)) == UTF8PROC_CATEGORY_CF)
            continue;
        // A minus sign or an en dash turns into a hyphen, so "−5" and "-5" give the same word.
        runes += rune.Value == U'−' || rune.Value == U'–' ? U'-' : rune.Value;
    }
    return runes;
}

// Marks part words, but for those that make another thing of them: "C++", "-1", "1.5".
std::vector<std::u32string> wordsOf(std::string_view text) {
    const auto runes = bare(text);
    // Past the end it reads as a blank, so a mark in last place has no number after it.
    const auto at = [&](std::size_t i) { return i < runes.size() ? runes[i] : U' '; };
    std::vector<std::u32string> words;
    bool inWord = false, hasTail = false;
    for (std::size_t i = 0; i < runes.size(); i++) {
        const auto before = i == 0 ? U' ' : runes[i - 1];
        const auto is = [&](std::u32string_view marks) { return marks.contains(runes[i]); };
        const bool letter = isLetter(runes[i]);
        const bool inner = is(U".,:/⁄-") && isNumber(before) && isNumber(at(i + 1));
        const bool sign = is(U"+-") && !isLetter(before) && isNumber(at(i + 1));
        const bool tail = inWord && is(U"+#%");
        // Tails go first because the second "+" of "C++11" would also pass as a sign before "1".
        // This way "c++" takes both, and hasTail makes "11" a new word. "a-1" gives "a" and "1",
        // since its hyphen follows a letter and is no tail.
        if (tail) {
            words.back() += runes[i];
            hasTail = true;
        } else if (letter || inner || sign) {
            if (!inWord || hasTail) words.emplace_back();
            words.back() += runes[i];
            inWord = true;
            hasTail = false;
        } else {
            inWord = hasTail = false;
        }
    }
    return words;
}

// Blanks tell nothing, but for those between two numbers: "Seat 1 12" is not "Seat 11 2".
std::u32string joined(const std::vector<std::u32string>& words) {
    std::u32string all;
    for (const auto& word : words) {
        if (!all.empty() && isNumber(all.back()) && isNumber(word.front())) all += U' ';
        all += word;
    }
    return all;
}

}  // namespace

NameFit FitOf(std::string_view name, std::string_view wanted) {
    // Without this, a blank request would be an exact fit for an unnamed control.
    if (text::Trim(wanted).empty()) return NameFit::None;
    if (text::OneLine(name) == text::OneLine(wanted)) return NameFit::Exact;
    const auto words = wordsOf(name), asked = wordsOf(wanted);
    // A request of marks alone, such as "…", can fit just by the exact test above. With no words
    // it would otherwise begin every name that has some.
    if (asked.empty()) return NameFit::None;
    if (joined(words) == joined(asked)) return NameFit::Same;
    // The sizes are compared first because first() must not ask for more words than there are.
    const bool begins =
        words.size() > asked.size() && std::ranges::equal(asked, std::span(words).first(asked.size()));
    return begins ? NameFit::Begins : NameFit::None;
}

std::vector<std::size_t> Named(const std::vector<std::string>& names, std::string_view wanted,
                               Wording wording) {
    // Grades are compared by their order in NameFit, best first. The start is the worst grade
    // accepted, so None is never added, and Fixed shuts out Begins as well. For "save" among "Save
    // As…", "Save All" and "Save", the first two are collected and then cleared by the third.
    auto best = wording == Wording::Fixed ? NameFit::Same : NameFit::Begins;
    std::vector<std::size_t> found;
    for (std::size_t i = 0; i < names.size(); i++) {
        const auto fit = FitOf(names[i], wanted);
        if (fit > best) continue;
        if (fit < best) found.clear();
        best = fit;
        found.push_back(i);
    }
    return found;
}

std::string Nearest(const std::vector<std::string>& names, std::string_view wanted) {
    const auto asked = wordsOf(wanted);
    const auto isAsked = [&](const auto& word) { return std::ranges::find(asked, word) != asked.end(); };
    std::vector<std::string> near;
    // Takes the first eight in list order, without ranking them.
    for (const auto& name : names)
        if (near.size() < mostNearest && std::ranges::any_of(wordsOf(name), isAsked))
            near.push_back(text::Quote(name));
    return text::Join(near, ", ");
}

}  // namespace screen
