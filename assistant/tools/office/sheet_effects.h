// What an edit does to a workbook that its edited sheets don't show: totals that leave something out, notes and
// columns that now belong to others.
#pragma once
#include "assistant/tools/office/sheet_arguments.h"
#include "xlsx/calc/calculator.h"

namespace tools {

struct Effects {
    const xlsx::Workbook& Book;  // calculated
    const xlsx::Calculation& Done;
    const Applied& Rows;
    std::map<int, std::set<xlsx::Position>> Changed;  // by the sheets that are shown
    std::set<int> Created;                            // sheets
};
// Paragraphs, each after an empty line.
std::string UnseenEffects(const Effects& effects);

}  // namespace tools
