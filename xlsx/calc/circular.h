// Circular references that can be read from the formulas' texts.
#pragma once
#include "base/context.h"
#include "xlsx/calc/cells.h"

namespace xlsx {

// Open cells that all depend on each other.
struct Circle {
    std::vector<Place> Cells;  // as far as that is possible, after those that they read
    std::map<Place, std::string> Messages;
    std::vector<Place> Reads;  // open cells that do not depend on it
    bool IsNew = false;        // one of its cells has no result yet
};
// Empty too when there are too many links to follow: the calculator then meets the circles on its way.
std::vector<Circle> FindCircles(base::Context& ctx, const Workbook& book, Cells& cells);

std::string CircleMessage(const std::vector<std::string>& others);
std::string CellLabel(const Workbook& book, Place place, int seenFromSheet);

}  // namespace xlsx
