#include "xlsx/calc/circular.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "base/text.h"
#include "xlsx/calc/calculator.h"
#include "xlsx/calc/test_office.h"
#include "xlsx/parts.h"

namespace xlsx {
namespace {

// Loans whose interest is on the average balance, and so rests on the balance that it is part of: each is one
// circle, by references, by a name and by OFFSET. Each year begins with what the one before came to.
std::string loans(double first, bool hasResults) {
    constexpr std::string_view closings[] = {"C1", "Closing", "OFFSET(A3,0,2)", "C4"};
    std::string rows;
    for (int row = 1; const auto closing : closings) {
        const auto cell = [&](char column, std::string_view formula, double result) {
            return fmt::format("<c r=\"{}{}\"><f>{}</f>{}</c>", column, row, formula,
                               hasResults ? fmt::format("<v>{}</v>", result) : "");
        };
        rows += "<row>";
        rows += row == 1 ? fmt::format("<c r=\"A1\"><v>{}</v></c>", first)
                         : cell('A', fmt::format("C{}", row - 1), 1000);
        rows += cell('B', fmt::format("(A{}+{})/2*0.1", row, closing), 105);
        rows += cell('C', fmt::format("A{0}+B{0}", row), 1105) + "</row>";
        row++;
    }
    auto book = Workbook::New().value();
    book.AddSheet("S").value();
    auto package = Package::Open(book.Save().value()).value();
    package.Put("xl/worksheets/sheet1.xml",
                R"(<worksheet xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main"><sheetData>)" +
                    rows + "</sheetData></worksheet>");
    package.Put(MainPart, text::ReplaceAll(package.Read(MainPart).value(), "<calcPr fullCalcOnLoad=\"1\"",
                                           "<definedNames><definedName name=\"Closing\">S!$C$2</definedName>"
                                           "</definedNames><calcPr iterate=\"1\" iterateDelta=\"1e-6\""));
    return package.Save().value();
}

std::vector<double> resultsIn(const Workbook& book) {
    std::vector<double> results;
    for (const auto& [at, cell] : book.Sheets[0].Cells())
        if (cell->Stored.IsNumber()) results.push_back(cell->Stored.Number());
    return results;
}

TEST(CirclesThatMayBe, FollowWhatTheyRead) {
    base::Context ctx;
    auto book = Workbook::Open(loans(1000, true)).value();
    const auto before = resultsIn(book);
    book.Sheets[0].SetValue({9, 9}, "other").value();
    Calculate(ctx, book, Recalculate::All);
    // What OFFSET reads can't be told, so that circle is looked at each time.
    for (std::size_t at = 0; at < 6; at++) EXPECT_EQ(resultsIn(book)[at], before[at]) << at;

    book.Sheets[0].SetValue({1, 1}, 2000).value();
    EXPECT_THAT(Calculate(ctx, book, Recalculate::All).Problems, testing::IsEmpty());
    const auto theirs = test::ThroughLibreOffice({loans(2000, false)});
    EXPECT_THAT(resultsIn(book), testing::Pointwise(testing::DoubleNear(1e-3), resultsIn(theirs[0])));
    const auto last = 2000 * std::pow(1.05 / 0.95, 4);
    EXPECT_NEAR(resultsIn(book).back(), last, 1e-3);

    for (const auto& opening : {Value("a slip"), Value(2000)}) {
        book.Sheets[0].SetValue({1, 1}, opening).value();
        Calculate(ctx, book, Recalculate::All);
    }
    EXPECT_NEAR(resultsIn(book).back(), last, 1e-3);
}

}  // namespace
}  // namespace xlsx
