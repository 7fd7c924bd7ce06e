// What a person types is calculated with arrays: =SUM((A1:A9="x")*B1:B9) adds up all rows. A plain formula in a
// file is not: there it takes the row of its own cell. So some have to be stored as array formulas.
#pragma once
#include "xlsx/calc/evaluator.h"

namespace xlsx {

// Those functions in it whose result may take another number of cells tomorrow. They came in 2020 or later.
std::set<std::string> GrowingFunctions(std::string_view formula);
// Whether a range, or what such a function gives, stands where a plain formula has one value: applications
// would take the row of its own cell, or ask for Ctrl+Shift+Enter, as in
// =INDEX(C:C,MATCH(1,(A:A="x")*(B:B=2),0)).
bool NeedsArrays(const Workbook& book, std::string_view formula, int ownSheet);
// Whether the formula names more than one cell somewhere. Then nobody knows its result's size who can't run it.
bool MayWorkOnArrays(const Workbook& book, std::string_view formula, int ownSheet);

Area AreaFrom(Position at, const Operand& result);
// Whether an array formula in that cell can show its result in the area.
bool HasRoom(const Workbook& book, Place formula, const Area& area);
// Whether the same formula stands above or below it. Then each is meant for its own row.
bool IsRepeated(const Sheet& sheet, Position at);

}  // namespace xlsx
