// Draws a Buffer on the terminal. Begin with Display::Show.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "base/process/process.h"
#include "cli/readline/buffer.h"

namespace cli::readline {

// The rows that an input takes, beginning where the cursor stands at the first Show. What doesn't fit one row
// goes on in the next. The terminal cannot be asked what it shows, so nobody else may write on it meanwhile.
class Display {
public:
    // `first` stands before the first row, `further` before all others. They are equally wide.
    Display(int terminal, Buffer& input, std::string first, std::string further);

    void Show(std::string_view hint = {});    // brings the terminal up to date, the grey hint behind the text
    void Finish(std::string_view then = {});  // the text stays there; `then` is written behind it
    void Erase();                             // the cursor goes to where the first row began
    void ClearScreen();

private:
    struct place {
        std::size_t Row = 0;  // of the input
        int Column = 0;       // behind the prompt; -1: somewhere
        bool operator==(const place&) const = default;
    };
    struct row {
        std::size_t Begin = 0;  // the index of its first character
        int Width = 0;
    };

    void measure();
    void arrange(std::size_t from);
    place placeOf(std::size_t index) const;
    place placeAfter(std::size_t index) const;
    void draw(std::size_t from, place start, std::string_view hint);
    void startAgain(std::size_t row);
    void moveTo(place to);
    void moveUp(std::size_t count);
    void flush();
    const std::string& promptOf(std::size_t row) const { return row == 0 ? first : further; }

    const int terminal;
    Buffer& input;
    const std::string first, further;
    const int promptWidth;

    std::size_t height = 24;
    int width = 80, lineWidth = 76;  // of the terminal, and of the text in a row
    std::vector<row> rows{row()};    // always one more than are full

    // What the terminal shows.
    bool started = false;
    std::size_t top = 0;    // the first row that has not left it
    std::size_t drawn = 0;  // characters that need not be drawn again
    bool more = false;      // something stands behind them
    place cursor;

    std::string out;  // not written yet
};

}  // namespace cli::readline
