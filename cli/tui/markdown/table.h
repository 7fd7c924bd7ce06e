// Lays a table out for a width.
#pragma once
#include <vector>

#include "cli/term/row.h"

namespace cli::tui::markdown {

struct Table {
    std::vector<char> Alignments;               // of each column: 'r', 'c', anything else is left
    std::vector<std::vector<term::Row>> Lines;  // the head first; each has a cell for every column
};

// Cells wrap, those of the widest column first. Where that is not enough, each cell gets a row of its own.
term::Rows LayOut(const Table& table, int width);

}  // namespace cli::tui::markdown
