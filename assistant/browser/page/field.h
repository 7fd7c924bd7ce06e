// Fills one field that has been found, by its kind, and reads it back. For who has the page's turn.
#pragma once
#include "assistant/browser/page/target.h"

namespace browser {

// `wanted`: the suggestion to pick; may be empty. `pressed`: whether the page has heard of it, so that it must
// not be tried again.
base::Result<> FillField(base::Context& ctx, PageCore& page, Element field, const std::string& text,
                         const std::string& wanted, Acted& acted, bool* pressed = nullptr);

enum class LastField { Leave, Stay };  // Stay: the next key is meant for it
// Page::LookAgain.
base::Result<> LookAtFills(base::Context& ctx, PageCore& page, LastField last);

}  // namespace browser
