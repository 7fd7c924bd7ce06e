// What-if tables, which only Excel calculates: it puts the values beside such a table into the table's input
// cells, one after the other, and shows what its formulas then give.
#pragma once
#include "xlsx/calc/operand.h"
#include "xlsx/workbook.h"

namespace xlsx {

// Whether something was edited that its results rest on, near or far. What its input cells hold is no part of
// that.
bool RestsOnEdits(const Workbook& book, Place whatIfTable);

}  // namespace xlsx
