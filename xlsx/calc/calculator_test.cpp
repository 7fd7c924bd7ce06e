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
    book.Names.push_back({"Rate", "'Q1 ''24'!$A$3"});
    const std::pair<const char*, const char*> cases[] = {
        {R"(XLOOKUP(3,A2:A3,{"a";"b"},"none",1))", "b"},
        {R"(XLOOKUP(3,A2:A3,{"a";"b"},"none"))", "none"},
        {R"(TEXTBEFORE("a-b-c","-",-1)&TEXTAFTER("a-b-c","-"))", "a-bb-c"},
        {"SUM(Sales[Sum])*Rate+Sales[@Sum]", "37"},
        {"ROW(C2)", "2"},
        {R"x(TEXT(-1234.5,"#,##0;(#,##0)")&TEXT(1.25,"# ?/?")&TEXT(1.5," [h]:mm"))x", "(1,235)1 1/4 36:00"},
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
