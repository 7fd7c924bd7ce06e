// Markdown as rows for the terminal. Begin here: Stream for an answer that is still arriving, Render for a
// whole text. Both give the same rows.
#pragma once
#include <string>
#include <string_view>

#include "cli/term/row.h"
#include "cli/tui/markdown/render.h"

namespace cli::tui::markdown {

// Settles piece by piece, so that a word costs the same at the end of a long answer as at its beginning.
class Stream {
public:
    explicit Stream(int width) : width(width) {}

    void Add(std::string_view text);
    void Finish();  // nothing more comes: every row is settled

    // Rows that no later text can change. They only ever get more.
    const term::Rows& Settled() const { return settled; }
    // Those behind them, as they look for now.
    term::Rows Live() const;

private:
    bool settleSome();
    void settleUpTo(std::size_t end);
    term::Rows rowsOf(std::string_view text) const;

    int width;
    term::Rows settled;
    std::string tail;  // the text that is not settled
    Joint joint;       // how it joins the settled rows
};

term::Rows Render(std::string_view text, int width);

}  // namespace cli::tui::markdown
