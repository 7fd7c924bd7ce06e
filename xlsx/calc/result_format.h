// The number format that a formula's cell takes when it is typed, as in the applications: =TODAY() shows a
// date.
#pragma once
#include <functional>

#include "xlsx/calc/operand.h"
#include "xlsx/workbook.h"

namespace xlsx {

// Empty when the result is no date or time, or nobody can tell. `formatAt` tells the formats of cells.
std::string FormatOfResult(const Workbook& book, Place place,
                           const std::function<NumberFormat::Moment(Place)>& formatAt);

}  // namespace xlsx
