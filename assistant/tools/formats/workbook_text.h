// Workbooks as the model reads them: tables of what the person sees, and the formulas behind them.
#pragma once
#include "assistant/tools/args/workspace.h"
#include "xlsx/calc/calculator.h"

namespace tools {

inline constexpr std::size_t MaxWorkbookBytes = 25u << 20;

bool IsWorkbookPath(std::string_view path);
base::Result<std::string> ReadWorkbookFile(const std::string& workingDir, std::string_view path, Reach reach);

base::Result<xlsx::Area> ParseWindow(std::string_view range);
// An empty `sheet` shows all of them.
base::Result<std::string> DescribeWorkbook(base::Context& ctx, std::string_view name, std::string bytes,
                                           std::string_view sheet = {}, std::optional<xlsx::Area> window = {});

struct RenderOptions {
    std::optional<xlsx::Area> Window{};
    // Of a sheet that is too large, what lies around these cells is shown, the first ones first.
    std::vector<xlsx::Position> Around{};
    xlsx::Calculator* Calculator = nullptr;  // with one, formulas are listed and missing results computed
};
std::string RenderSheet(const xlsx::Workbook& book, int sheet, const RenderOptions& options = {});

// What nobody here can calculate; empty when there is none.
std::string OldNumbers(const xlsx::Workbook& book);
std::string SheetList(const xlsx::Workbook& book);  // "2 sheets (Budget, Notes)"
int ShownWidth(std::string_view shown);             // East Asian characters and emoji count twice

}  // namespace tools
