// A piece of Markdown as rows. Others begin with stream.h.
#pragma once
#include <string_view>

#include "cli/term/row.h"

namespace cli::tui::markdown {

// How a piece joins the rows before it.
struct Joint {
    enum class Kind { NewBlock, SameList, SameFence };
    Joint::Kind How = Kind::NewBlock;
    int Number = 0;  // of the next item, when a list goes on
    bool RowsBefore = false;
};

term::Rows RenderPiece(std::string_view text, int width, Joint joint);

}  // namespace cli::tui::markdown
