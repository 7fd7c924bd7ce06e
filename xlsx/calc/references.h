// From what a formula names to the cells that it means.
#pragma once
#include "xlsx/calc/operand.h"
#include "xlsx/formula.h"
#include "xlsx/workbook.h"

namespace xlsx {

// "B2:B9", "Costs!A:A", "Jan:Dec!B3"; #REF! for a sheet that does not exist.
Operand CellsNamed(const Workbook& book, const Token& reference, int ownSheet);
// "Sales[Amount]", "Sales[[#This Row],[Price]]", "[@Price]", or a table's bare name.
Operand TableCellsNamed(const Workbook& book, std::string_view reference, Place from);
// The sheet's own before the workbook's; null when there is none.
const DefinedName* FindName(const Workbook& book, const Token& name, int ownSheet);

// "Costs!R2C[-1]:R9C3" with letters for its columns, as seen from that cell. Empty when it is no such
// reference.
std::string FromR1C1(std::string_view reference, Position from);

// The tokens of a formula without blanks, and without references whose cells it does not read: ROW(A1) in A1 is
// no circle. INDEX(A:A,3) reads but one of its cells; whether they all count is for the caller to say.
enum class Reads { Surely, Perhaps };
std::vector<Token> TokensRead(std::string_view formula, Reads which);

// What one of them names: cells, or a table's. A name of the workbook's own is left to the caller.
Operand CellsRead(const Workbook& book, const Token& token, Place from);

// The operators ":", " " and ",".
Operand CombineRanges(const Operand& a, char sign, const Operand& b);

}  // namespace xlsx
