// The text of a paragraph, a heading or a cell, with its emphasis, code and links.
#pragma once
#include "cli/term/row.h"

struct cmark_node;

namespace cli::tui::markdown {

// A row for each of its lines, not yet wrapped; one at least.
term::Rows LinesOf(cmark_node* block);

}  // namespace cli::tui::markdown
