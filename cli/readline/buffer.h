// The text of an input line and the cursor in it. Editing changes nothing on the terminal: see display.h.
#pragma once
#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "cli/term/character.h"

namespace cli::readline {

using term::Character;

// An input of one line or, with line breaks in it, of several. The deleting and moving words of its interface
// do nothing where there is nothing to delete or to pass.
class Buffer {
public:
    void Add(char32_t rune);  // at the cursor
    void Add(std::string_view text);
    void Replace(std::string_view text);  // all of it; the cursor goes to the end

    void MoveLeft();
    void MoveRight();
    void MoveLeftWord();
    void MoveRightWord();
    void MoveToStart();  // of the line that the cursor is on, as all that follow
    void MoveToEnd();

    void Remove();  // the character before the cursor
    void Delete();  // the one under it
    void DeleteWord();
    void DeleteBefore();
    void DeleteRemaining();

    bool IsEmpty() const { return text.empty(); }
    std::string String() const;

    const std::vector<Character>& Text() const { return text; }
    std::size_t Pos() const { return pos; }
    void SetPos(std::size_t index) { pos = index; }
    // How many characters at the start are as they were at the last call.
    std::size_t TakeUnchanged();

private:
    void erase(std::size_t from, std::size_t to);
    std::size_t wordStart() const;
    std::size_t lineStart() const;
    std::size_t lineEnd() const;

    std::vector<Character> text;
    std::size_t pos = 0;  // of the character that the cursor is on
    std::size_t unchanged = 0;
};

}  // namespace cli::readline
