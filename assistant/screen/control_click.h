// Clicks a control with the real pointer, once it stands still and nothing covers it.
#pragma once
#include "assistant/screen/controller.h"

namespace screen {

// Both bring the application forward and make it the target. The answer is what was clicked.
base::Result<Element> ClickElement(base::Context& ctx, Controller& control, std::string_view app,
                                   std::string_view label);
base::Result<Element> ClickNumbered(base::Context& ctx, Controller& control, std::string_view app, int number);

}  // namespace screen
