// Many libraries put other numbers into a workbook and leave the results that rest on them, without a word.
#pragma once
#include "base/context.h"
#include "xlsx/workbook.h"

namespace xlsx {

// Just after opening. A workbook that contradicts itself counts as one that asks to be calculated: else its old
// totals would be told as right.
void DistrustOldResults(base::Context& ctx, Workbook& book);

}  // namespace xlsx
