/*
 * Measures a character by the form that Shown gives it, so that the columns counted match the text
 * drawn.
 */
#include "cli/term/character.h"

#include <algorithm>

#include "base/text.h"

namespace cli::term {

constexpr std::string_view emojiStyle = "\uFE0F";  // asks for the coloured, wide form of the sign before it

Character NewCharacter(std::string text) {
    Character out{.Text = std::move(text)};
    const auto shown = out.Shown();
    out.Width = text::Width(shown);
    // Breaks, tabs and control characters are drawn in a substitute form, so their width stays
    // sure.
    if (shown != out.Text) return out;
    if (shown.ends_with(emojiStyle)) out.Width = std::max(out.Width, 2);
    // Sure only if the further parts add no width to the first.
    out.SureWidth = out.Width == text::Width(text::FirstRune(shown).Value);
    return out;
}

std::string Character::Shown() const {
    if (IsBreak()) return "";
    if (Text == "\t") return std::string(8, ' ');
    return text::Visible(Text);
}

}  // namespace cli::term
