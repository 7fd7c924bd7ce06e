// Draws on the terminal's ordinary screen. Finished rows are printed once and move on into the terminal's own
// scroll-back; below them stands the live view, which is drawn anew with every frame.
#pragma once
#include <deque>
#include <span>
#include <string>
#include <vector>

#include "base/process/process.h"
#include "cli/term/row.h"

namespace cli::term {

// Begins in the row of the cursor, which it hides. Rows that are too wide are cut. For one thread.
class LiveView {
public:
    LiveView(int output, base::Terminal::Size size, bool colours)
        : output(output), colours(colours), size(size) {}

    // One frame, in one write, or in none when nothing has changed. The finished rows from number `from` on
    // (Printed() at most) are now `finished`: those that were printed otherwise are rewritten while they are on
    // the screen. Of `live` the last Room() rows are shown; without any, the cursor rests below the finished
    // ones.
    base::Result<> Draw(std::size_t from, std::span<const Row> finished, std::span<const Row> live);

    std::size_t Printed() const { return printed.size(); }
    // The live view is lower than the screen, or its top would land in the scroll-back with every frame.
    std::size_t Room() const { return static_cast<std::size_t>(std::max(size.Rows - 1, 1)); }

    // The next frame clears the screen, never the scroll-back, and Printed() is 0 again.
    void Clear();
    void Resize(base::Terminal::Size to);  // and Clear
    // Another program has written to the terminal: what is printed stays where it is, and the next frame begins
    // in the row of the cursor.
    void Resume();

private:
    std::string line(const Row& row) const;
    std::size_t scrolledAway(std::size_t from, std::span<const std::string> lines) const;
    std::string changesTo(const std::deque<std::string>& next) const;

    const int output;
    const bool colours;
    base::Terminal::Size size;

    std::vector<std::size_t> printed;  // a hash of each finished row
    std::deque<std::string> screen;    // our rows that are still on it, as written; the cursor is in the last
    std::size_t printedOnScreen = 0;   // so many of them are finished ones
    bool clear = false;
};

}  // namespace cli::term
