// Moving a drawn slider or stepper. For who has the page's turn.
#pragma once
#include "assistant/browser/page/target.h"

namespace browser {

// By the arrow keys, and by dragging where that is far. When it does not stop at `goal`, it is put back.
base::Result<> Slide(base::Context& ctx, PageCore& page, const Element& slider, double goal,
                     const Acted& acted);

}  // namespace browser
