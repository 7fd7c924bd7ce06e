#include "cli/readline/buffer.h"

#include <algorithm>

#include "base/text.h"

namespace cli::readline {
namespace {

constexpr std::string_view emojiStyle = "\uFE0F";  // asks for the coloured, wide form of the sign before it

Character newCharacter(std::string text) {
    Character out{.Text = std::move(text)};
    const auto shown = out.Shown();
    out.Width = text::Width(shown);
    if (shown != out.Text) return out;
    if (shown.ends_with(emojiStyle)) out.Width = std::max(out.Width, 2);
    out.SureWidth = out.Width == text::Width(text::FirstRune(shown).Value);
    return out;
}

}  // namespace

std::string Character::Shown() const {
    if (IsBreak()) return "";
    if (Text == "\t") return std::string(8, ' ');
    return text::Visible(Text);
}

void Buffer::Add(char32_t rune) {
    std::string added;
    if (pos > 0) added = text[pos - 1].Text;
    const auto before = added.size();
    text::AppendRune(added, rune);
    if (before > 0 && text::FirstCharacter(added).size() == added.size()) {
        text[--pos] = newCharacter(std::move(added));
    } else {
        text.insert(text.begin() + static_cast<std::ptrdiff_t>(pos), newCharacter(added.substr(before)));
    }
    unchanged = std::min(unchanged, pos++);
}

void Buffer::Add(std::string_view more) {
    for (; !more.empty(); more.remove_prefix(text::FirstRune(more).Size))
        if (!more.starts_with('\r'))
            Add(text::FirstRune(more).Value);  // a line ends with "\n", however it came
}

void Buffer::Replace(std::string_view with) {
    erase(0, text.size());
    Add(with);
}

void Buffer::MoveLeft() { pos -= pos > 0; }
void Buffer::MoveRight() { pos += pos < text.size(); }
void Buffer::MoveLeftWord() { pos = wordStart(); }
void Buffer::MoveRightWord() {
    do MoveRight();
    while (pos < text.size() && !text[pos].IsBlank());
}
void Buffer::MoveToStart() { pos = lineStart(); }
void Buffer::MoveToEnd() { pos = lineEnd(); }

void Buffer::Remove() { erase(pos - (pos > 0), pos); }
void Buffer::Delete() { erase(pos, std::min(pos + 1, text.size())); }
void Buffer::DeleteWord() { erase(wordStart(), pos); }
void Buffer::DeleteBefore() { erase(lineStart(), pos); }
void Buffer::DeleteRemaining() { erase(pos, lineEnd()); }

std::string Buffer::String() const {
    std::string out;
    for (const auto& character : text) out += character.Text;
    return out;
}

std::size_t Buffer::TakeUnchanged() { return std::exchange(unchanged, text.size()); }

void Buffer::erase(std::size_t from, std::size_t to) {
    const auto begin = text.begin();
    text.erase(begin + static_cast<std::ptrdiff_t>(from), begin + static_cast<std::ptrdiff_t>(to));
    pos = from;
    unchanged = std::min(unchanged, from);
}

// Past the blanks before the cursor, then past the word.
std::size_t Buffer::wordStart() const {
    auto at = pos;
    while (at > 0 && text[at - 1].IsBlank()) at--;
    while (at > 0 && !text[at - 1].IsBlank()) at--;
    return at;
}

std::size_t Buffer::lineStart() const {
    auto at = pos;
    while (at > 0 && !text[at - 1].IsBreak()) at--;
    return at;
}

std::size_t Buffer::lineEnd() const {
    auto at = pos;
    while (at < text.size() && !text[at].IsBreak()) at++;
    return at;
}

}  // namespace cli::readline
