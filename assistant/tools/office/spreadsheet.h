// spreadsheet: makes, changes and checks workbooks, with every formula's result stored.
#pragma once
#include <memory>

#include "assistant/tool.h"

namespace tools {

std::shared_ptr<assistant::Tool> NewSpreadsheetTool();

}  // namespace tools
