/*
 * Checks the workbook view twice over: through the route, by looking for pieces of its JSON, and
 * through ViewWorkbook, by its limits and column widths. The workbooks are built in memory and
 * saved, so they pass through the file format as real ones do.
 */
#include <gmock/gmock.h>

#include "desktop/ui/workspace/sheets/view.h"
#include "desktop/ui/workspace/test_folder.h"
#include "xlsx/workbook.h"

namespace ui {
namespace {

using SheetRoute = WithFolder;

TEST_F(SheetRoute, ShowsResultsThatTheFileLacks) {
    auto book = xlsx::Workbook::New().value();
    auto& sheet = book.Sheets[book.AddSheet("S").value()];
    sheet.SetFormula({1, 1}, "1/3").value();
    sheet.SetFormula({2, 1}, "FOO()").value();
    sheet.SetValue({3, 1}, 1.5e11).value();
    sheet.SetStyle({4, 1}, book.Styles.Derive(0, {.Fill = "00B050"}).value());
    sheet.Merge({2, 2, 4, 4});
    Write("b.XLSX", book.Save().value());
    const auto body = Get("sheet", "path=b.XLSX").Body;
    // FOO is no known function, so its cell shows the formula and a note names it. The empty cell
    // in row 4 is listed only for its fill.
    for (const auto part : {R"("t":"0.333333333","k":"n","f":"1/3","computed":true)", "\"t\":\"=FOO()\"",
                            "1.5E+11", R"({"c":1,"s":1})", "#00b050", "[[2,2,4,4]]", "not computed: FOO"})
        EXPECT_THAT(body, testing::HasSubstr(part));

    // The first view is remembered by now, but the damaged file has another size and so another
    // key.
    Write("b.XLSX", "damaged");
    Write("old.xls");
    // One byte above the limit of 20 MiB.
    WriteEmpty("big.xlsx", (20 << 20) + 1);
    const std::pair<std::string, int> refused[] = {
        {"b.XLSX", 422}, {"old.xls", 415}, {"big.xlsx", 413}, {"../outside/secret.txt", 404}};
    for (const auto& [path, status] : refused) EXPECT_EQ(Get("sheet", "path=" + path).Status, status) << path;
}

SheetView viewOf(const std::function<void(xlsx::Workbook&, xlsx::Sheet&)>& fill) {
    auto book = xlsx::Workbook::New().value();
    fill(book, book.Sheets[book.AddSheet("S").value()]);
    base::Context ctx;
    return ViewWorkbook(ctx, book.Save().value())->Sheets.at(0);
}

TEST(WorkbookView, IsCutToItsLimits) {
    // With 400 columns, the limit of 500,000 cells leaves 1250 rows; with 2 columns the limit of
    // 20,000 rows comes first.
    const std::pair<xlsx::Position, xlsx::Position> cases[] = {
        {{30'000, 2}, {20'000, 2}}, {{2000, 400}, {1250, 400}}, {{1, 500}, {1, 400}}, {{3, 3}, {3, 3}}};
    for (const auto& [last, shown] : cases) {
        const auto view = viewOf([&](auto&, auto& sheet) { sheet.SetValue(last, 1).value(); });
        EXPECT_EQ((xlsx::Position{view.RowCount, view.ColCount}), shown);
        EXPECT_EQ(view.Truncated, last != shown);
    }
}

TEST(WorkbookView, ShowsLongValuesWhole) {
    const auto view = viewOf([](xlsx::Workbook& book, xlsx::Sheet& sheet) {
        sheet.SetValue({1, 1}, 4006381333931.0).value();
        sheet.SetStyle({1, 1}, book.Styles.Derive(0, {.NumberFormat = "0"}).value());
        for (const int column : {2, 3}) sheet.SetValue({1, column}, std::string(100, 'x')).value();
    });
    EXPECT_EQ(view.Rows[0].Cells[0].T, "4006381333931");
    // Thirteen digits need 13 * 7.4 + 10 = 106.2, rounded up to 107. The first long text has a
    // neighbor and is widened to the cap of 320; 68 is the untouched default.
    EXPECT_THAT(view.ColWidths, testing::ElementsAre(107, 320, 68));  // the last text can spill
}

}  // namespace
}  // namespace ui
