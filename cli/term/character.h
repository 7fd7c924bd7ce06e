// What a person sees as one character, and how much room it takes on a terminal.
#pragma once
#include <string>

namespace cli::term {

// Its accents and the parts of an emoji belong to it.
struct Character {
    std::string Text;
    int Width = 0;  // in columns, the most that any terminal takes for it
    // Terminals disagree on emoji of several parts: some draw one picture, some all the parts.
    bool SureWidth = true;

    bool IsBreak() const { return Text == "\n"; }
    bool IsBlank() const { return Text == " " || IsBreak(); }
    std::string Shown() const;  // control characters in visible form
};

Character NewCharacter(std::string text);  // one text::FirstCharacter

}  // namespace cli::term
