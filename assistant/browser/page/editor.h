// Texts of several lines, in fields that draw them in their own way. For who has the page's turn.
#pragma once
#include "assistant/browser/page/target.h"

namespace browser {

base::Result<> DeleteOldText(base::Context& ctx, PageCore& page, const Element& field);

// Into an empty editor. `isParagraph`: the field takes one paragraph, and no more. Fails when the lines of the
// text don't come out as lines.
base::Result<> TypeIntoEditor(base::Context& ctx, PageCore& page, const Element& field, const std::string& text,
                              bool isParagraph, const Acted& acted);

// Behind what the field holds, on a line of its own where it has lines.
base::Result<> AddText(base::Context& ctx, PageCore& page, const Element& field, std::string text,
                       const Acted& acted);

// In place of all the code that the editor holds, or behind it.
base::Result<> TypeCode(base::Context& ctx, PageCore& page, const Element& field, const std::string& text,
                        bool isMac, Acted& acted);

}  // namespace browser
