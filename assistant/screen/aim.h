// The screen may change between a screenshot and the click that the model chose on it. These follow a window
// that has moved, and refuse to click what the model has not seen.
#pragma once
#include "assistant/screen/controller.h"

namespace screen {

// The answer is a note for the model when a window had moved, and else empty.
base::Result<std::string> ClickAimed(base::Context& ctx, Controller& control, Point at, Button button,
                                     int count);
base::Result<std::string> DragAimed(base::Context& ctx, Controller& control, Point from, Point to);

}  // namespace screen
