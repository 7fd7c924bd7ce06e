// Which display the person works on.
#pragma once
#include "assistant/screen/ports/ports.h"

namespace screen {

struct Display {
    int Index = 1;  // as DisplayPort::Capture counts
    int X = 0, Y = 0, Width = 0, Height = 0;
};

// The one under the pointer, else the main one.
Display ActiveDisplay(DisplayPort& port);

}  // namespace screen
