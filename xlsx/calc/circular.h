// Circular references that can be read from the formulas' texts.
#pragma once
#include "base/context.h"
#include "xlsx/calc/cells.h"

namespace xlsx {

struct Circle {
    std::string Message;
    bool IsNew = false;  // one of its cells has no result yet
};
// For each open cell that lies on a circle. Empty too when there are too many links to follow: the calculator
// then meets the circles on its way.
std::map<Place, Circle> CircularCells(base::Context& ctx, const Workbook& book, Cells& cells);

std::string CircleMessage(const std::vector<std::string>& others);
std::string CellLabel(const Workbook& book, Place place, int seenFromSheet);

}  // namespace xlsx
