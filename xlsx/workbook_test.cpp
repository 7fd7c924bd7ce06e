#include "xlsx/workbook.h"

#include <gmock/gmock.h>

namespace xlsx {
namespace {

std::string withPart(const std::string& name, std::string content) {
    auto book = Workbook::New().value();
    book.AddSheet("S").value();
    auto package = Package::Open(book.Save().value()).value();
    package.Put(name, std::move(content));
    return package.Save().value();
}
std::string withRows(const std::string& rows) {
    return withPart("xl/worksheets/sheet1.xml", "<worksheet><sheetData>" + rows + "</sheetData></worksheet>");
}

TEST(Workbook, KeepsWhatItDoesNotUnderstand) {
    auto book = Workbook::Open(withPart("xl/vbaProject.bin", "macros")).value();
    book.Sheets[0].SetValue({1, 1}, " a&\x01\n").value();
    const auto saved = book.Save().value();
    EXPECT_EQ(Package::Open(saved)->Read("xl/vbaProject.bin").value(), "macros");
    EXPECT_EQ(Workbook::Open(saved)->Sheets[0].Find({1, 1})->Stored.Plain(), " a&\x01\n");
}

TEST(Workbook, ASharedFormulaOutlivesItsFirstCell) {
    auto book = Workbook::Open(withRows(R"(<row><c><f t="shared" si="0" ref="A1:A2">B1*$C$1</f></c></row>)"
                                        R"(<row><c><f t="shared" si="0"/></c></row>)"))
                    .value();
    book.Sheets[0].SetValue({1, 1}, 1).value();
    EXPECT_EQ(Workbook::Open(book.Save().value())->Sheets[0].Find({2, 1})->Formula->TextAt({2, 1}), "B2*$C$1");
}

TEST(Workbook, RefusesBombs) {
    std::string opening, closing;
    for (int depth = 0; depth < 100'000; depth++) {
        opening += "<a>";
        closing += "</a>";
    }
    EXPECT_THAT(Workbook::Open(withRows(opening + closing)).error().Text(),
                testing::HasSubstr("nested too deeply"));
    EXPECT_EQ(Workbook::Open(withPart("big", std::string(200 << 20, ' '))).error().Text(),
              "unzip size exceeds the 209715200 bytes limit");
}

}  // namespace
}  // namespace xlsx
