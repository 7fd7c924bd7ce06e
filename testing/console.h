// A terminal with a person at it: a test types, and looks at the screen.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "base/descriptor.h"
#include "base/process.h"

namespace test {

class Console {
public:
    // Terminals disagree on emoji of several parts: one picture, or each part beside the other.
    enum class Emoji { Joined, Parts };
    explicit Console(base::Terminal::Size size = {}, Emoji emoji = Emoji::Joined);

    int Descriptor() const { return program.Number(); }  // for the program's input and output
    void Type(std::string_view keys);

    // All rows as a person sees them, "|" where the cursor is, without blanks and rows that end them.
    std::string Screen();
    // Waits until `text` stands there.
    bool Shows(std::string_view text);

private:
    struct cell {
        std::string Text = " ";  // empty: the right half of the one before
    };
    using row = std::vector<cell>;

    void take(std::string_view shown);
    void control(char last, int number);
    void print(std::string_view character);
    void lineFeed();
    cell* lastPrinted();

    const int columns, height;
    const Emoji emoji;
    base::Descriptor person, program;

    std::vector<row> rows;
    int x = 0, y = 0;  // x may be behind the last column: then the next character begins a new row
    std::string pending;
};

}  // namespace test
