#include "assistant/screen/access/displays.h"

#include <algorithm>

namespace screen {

Display ActiveDisplay(DisplayPort& port) {
    auto all = port.Displays();
    if (all.empty()) return {};
    auto pointer = port.Pointer();
    auto found = std::ranges::find_if(all, [&](const Rect& bounds) { return bounds.Contains(pointer); });
    if (found == all.end()) found = all.begin();
    return {int(found - all.begin()) + 1, int(found->X), int(found->Y), int(found->Width), int(found->Height)};
}

}  // namespace screen
