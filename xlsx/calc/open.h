// Opens workbooks whose results are looked at. Many libraries put other numbers into one and leave the results
// that rest on them, without a word.
#pragma once
#include "base/context.h"
#include "xlsx/workbook.h"

namespace xlsx {

// One that contradicts itself counts as one that asks to be calculated: else its old totals would be told as
// right.
base::Result<Workbook> OpenWorkbook(base::Context& ctx, std::string bytes);

}  // namespace xlsx
