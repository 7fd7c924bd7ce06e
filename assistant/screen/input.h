// The pointer and the keyboard. Each of these passes the gates, takes the input lock and is recorded.
// No click and no key goes into our own window.
#pragma once
#include "assistant/screen/controller.h"

namespace screen {

// On one of the active displays; any point is, when none is known.
base::Result<> ValidateCoordinates(DisplayPort& displays, Point point);

base::Result<> Move(base::Context& ctx, Controller& control, Point to);
// A count below 1 clicks once. The application that is then in front becomes the target.
base::Result<> Click(base::Context& ctx, Controller& control, Point at, Button button, int count);
base::Result<> Drag(base::Context& ctx, Controller& control, Point from, Point to);
base::Result<> Scroll(base::Context& ctx, Controller& control, int dx, int dy);

// Both bring the target forward first, and answer which window got the keys: `"Draft" (Notes)`. Empty when that
// cannot be told.
base::Result<std::string> Type(base::Context& ctx, Controller& control, std::string_view text);
base::Result<std::string> Key(base::Context& ctx, Controller& control, std::string_view combination);

}  // namespace screen
