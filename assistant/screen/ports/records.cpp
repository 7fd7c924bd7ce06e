/*
 * Rectangle arithmetic in which the right and bottom edges lie outside, so neighbours that share
 * an edge neither overlap nor contain the same point.
 */
#include "assistant/screen/ports/records.h"

#include <algorithm>

namespace screen {

bool Rect::Contains(Point point) const {
    return point.X >= X && point.Y >= Y && point.X < X + Width && point.Y < Y + Height;
}

bool Rect::Overlaps(const Rect& other) const {
    return X < other.X + other.Width && other.X < X + Width && Y < other.Y + other.Height &&
           other.Y < Y + Height;
}

Rect Rect::Intersect(const Rect& other) const {
    double left = std::max(X, other.X), right = std::min(X + Width, other.X + other.Width);
    double top = std::max(Y, other.Y), bottom = std::min(Y + Height, other.Y + other.Height);
    // Spans 0 to 10 and 20 to 30 give left 20 and right 10, which would make a width of -10.
    if (left > right || top > bottom) return {left, top, 0, 0};
    return {left, top, right - left, bottom - top};
}

}  // namespace screen
