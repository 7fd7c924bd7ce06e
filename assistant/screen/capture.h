// Pictures of a display or of one window. The gates are the caller's.
#pragma once
#include "assistant/screen/computer.h"

namespace screen {

// Whether a picture can be taken now; the error is a sentence for the person or the model.
base::Result<> Available(Computer& computer);

// A PNG. Displays count from 1; below that it is the main one.
base::Result<std::string> Capture(base::Context& ctx, Computer& computer, int display);
base::Result<std::string> CaptureWindow(base::Context& ctx, Computer& computer, int id);

}  // namespace screen
