// What the sides of all systems do alike.
#pragma once
#include "assistant/screen/ports/ports.h"

namespace screen {

inline constexpr std::chrono::milliseconds KeyPause{3}, DragPause{8};

// A program takes a leap for no drag at all. The last of the points is `to`.
inline std::vector<Point> DragPath(Point from, Point to) {
    constexpr int steps = 24;
    std::vector<Point> path;
    for (int step = 1; step <= steps; step++)
        path.push_back({from.X + (to.X - from.X) * step / steps, from.Y + (to.Y - from.Y) * step / steps});
    return path;
}

inline bool WorthListing(const Window& window) {
    return window.Width >= 2 && window.Height >= 2 && !(window.App.empty() && window.Title.empty());
}

}  // namespace screen
