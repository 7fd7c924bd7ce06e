#include "xlsx/calc/calculator.h"

#include <gtest/gtest.h>

namespace xlsx {
namespace {

class Calculating : public testing::Test {
protected:
    std::string valueAt(Position at) {
        base::Context ctx;
        const auto value = Calculator(ctx, book, Recalculate::All).Compute({0, at});
        return value ? value->Plain() : value.error().Text();
    }
    Workbook book = Workbook::New().value();
    Sheet& sheet = book.Sheets[book.AddSheet("Q1 '24").value()];
};

TEST_F(Calculating, GivesWhatApplicationsStore) {
    sheet.Tables.push_back({"Sales", {1, 1, 3, 1}, 1, 0, {"Sum"}});
    sheet.SetValue({2, 1}, 2).value();
    sheet.SetValue({3, 1}, 5).value();
    book.Path = "/books/b.xlsx";
    book.Names.push_back({"Rate", "'Q1 ''24'!$A$3"});
    const std::pair<const char*, const char*> cases[] = {
        {R"(CELL("filename",A1))", "/books/[b.xlsx]Q1 '24"},
        {"ROWS(Sales[#All])&Sales[[#Headers],[Sum]]&ROWS(Sales)", "32"},
        {"Sales[Other]", "#REF!"},
        {"[1]Costs!A1", "it refers to another workbook"},
        {"Sales[Sum", "the formula is not valid: a bracket is not closed"},
        {"DAY(60)&DAY(61)&WEEKDAY(1)&DATE(1900,3,1)", "291161"},
        {"SUM(Sales[Sum])*Rate+Sales[@Sum]", "37"},
        {"ROW( C2 )", "2"},
        {"INDIRECT(\"C2\")",
         "a circular reference with C2: each depends on the other, so Excel warns and shows 0"},
    };
    for (const auto& [formula, want] : cases) {
        sheet.SetFormula({2, 3}, formula).value();
        EXPECT_EQ(valueAt({2, 3}), want) << formula;
    }
}

TEST_F(Calculating, FollowsALongChain) {
    for (int row = 1; row <= 100'000; row++) sheet.SetFormula({row, 1}, "1+" + CellName({row + 1, 1})).value();
    EXPECT_EQ(valueAt({1, 1}), "100000");
}

}  // namespace
}  // namespace xlsx
