// Pressing an element with real input events. For who has the page's turn.
#pragma once
#include "assistant/browser/page/target.h"

namespace browser {

// Waits until it can be pressed, closing what covers it, and presses it once. `what` names it in errors.
base::Result<> Press(base::Context& ctx, PageCore& page, const Element& element, const std::string& what,
                     Acted& acted);
// The same for whatever the target means: it is looked for again when the page draws it anew.
base::Result<Element> PressTarget(base::Context& ctx, PageCore& page, const Target& target, Purpose purpose,
                                  Acted& acted);

// Some lists and calendars go only for a press beside them. That is made for none but the one that we opened.
base::Result<> PressBesidePopup(base::Context& ctx, PageCore& page, const Element& element);

bool WentAway(const base::Error& error);  // the element did, before it was pressed

}  // namespace browser
