/*
 * Keeps the text as whole characters, so that one step of the cursor or one deletion takes an
 * accented letter or a joined emoji at once. Typing and deleting both lower `unchanged` to the
 * first index they touch; the display collects it with TakeUnchanged and draws from there.
 * Deletions hand a range to erase, its ends found by the same helpers that move the cursor.
 */
#include "cli/readline/buffer.h"

#include <algorithm>

#include "base/text.h"

namespace cli::readline {

void Buffer::Add(char32_t rune) {
    std::string added;
    if (pos > 0) added = text[pos - 1].Text;
    const auto before = added.size();
    text::AppendRune(added, rune);
    // The rune may belong to the character before the cursor: "e" and then U+0301 stay one
    // character, which replaces text[0], and pos ends at 1 again.
    if (before > 0 && text::FirstCharacter(added).size() == added.size()) {
        text[--pos] = term::NewCharacter(std::move(added));
    } else {
        text.insert(text.begin() + static_cast<std::ptrdiff_t>(pos), term::NewCharacter(added.substr(before)));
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
    // The first step is taken in any case, to get off a blank: in "one two" the cursor goes from 0
    // to 3, then to 7.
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
    // Stops on the break itself, so DeleteRemaining doesn't join two lines.
    auto at = pos;
    while (at < text.size() && !text[at].IsBreak()) at++;
    return at;
}

}  // namespace cli::readline
