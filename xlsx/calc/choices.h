// What the drop-down lists of cells offer.
#pragma once
#include <string>
#include <vector>

#include "xlsx/calc/operand.h"
#include "xlsx/workbook.h"

namespace xlsx {

struct Refused {
    std::vector<Position> Cells;
    std::vector<std::string> Choices;
};
// What was set in a sheet though nobody could have typed it there. What INDIRECT and the like offer is left
// out.
std::vector<Refused> RefusedByChoices(const Workbook& book, int sheet);

}  // namespace xlsx
