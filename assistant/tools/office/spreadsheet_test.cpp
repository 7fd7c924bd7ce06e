#include "assistant/tools/office/spreadsheet.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "assistant/tools/args/test_workspace.h"
#include "assistant/tools/files/tools.h"
#include "base/process.h"
#include "base/text.h"
#include "xlsx/workbook.h"

namespace tools {
namespace {

using testing::HasSubstr;

class Spreadsheet : public testing::Test {
protected:
    std::string call(std::string_view action, std::string_view sheets) {
        return folder.Call(*NewSpreadsheetTool(),
                           fmt::format(R"({{"action":"{}","path":"b.xlsx","sheets":{}}})", action, sheets));
    }
    test::Workspace folder;
};

TEST_F(Spreadsheet, WritesTypedCellsAndReadsThemBack) {
    EXPECT_THAT(
        call(
            "write",
            R"~({"name":"B","rows":[["007","12.5%","2026-11-01","1234567890123456"],[2,"=A2*2"],[3,"=A3*2"]],"formats":{"B3":"$#,##0.00"}})~"),
        HasSubstr(
            "| 1 | 007 | 12.5% | 2026-11-01 | 1234567890123456 |\n| 2 | 2 | 4 | | |\n| 3 | 3 | $6.00 | | |"));
    EXPECT_THAT(folder.Call(*NewReadTool(), R"({"path":"b.xlsx"})"), HasSubstr("- B2:B3 =A2*2 (row by row)"));
    EXPECT_THAT(call("edit", R"([{"name":"b","cells":{"A2":5}},{"name":"New"}])"), HasSubstr("| 2 | 5 | 10 |"));

    const auto before = folder.Read("b.xlsx");
    EXPECT_THAT(call("edit", R"([{"cells":{"A2":6}},{"rows":[[1]],"start":"?"}])"),
                HasSubstr("error: sheet \"B\": start"));
    EXPECT_EQ(folder.Read("b.xlsx"), before);
}

TEST_F(Spreadsheet, NamesWhatDidNotCompute) {
    const auto report = call(
        "write",
        R"~({"name":"S","cells":{"A1":"=1/0","B9":"=SUM(B2:B9)","C1":"=D1","D1":"=C1","E1":"=FOO(1)","F1":"=1+"}})~");
    for (const auto line : {"6 formulas did not", "S!A1 =1/0 → #DIV/0!", "B2:B9 takes in this cell itself",
                            "reference with D1: each", "FOO is not a function", "ends too early"})
        EXPECT_THAT(report, HasSubstr(line));
    folder.Write("b.xlsx", "\xD0\xCF\x11\xE0\xA1\xB1\x1A\xE1");
    EXPECT_THAT(call("edit", "{}"), HasSubstr("save it as .xlsx first"));
}

TEST_F(Spreadsheet, CalculatesAsLibreOfficeDoes) {
    // One formula for each word; the blanks are not part of them.
    const auto formulas = text::Words(std::string_view(R"~(
SUM(A:A) SUMIF(B1:B4,"a*",A1:A4) SUMIFS(A1:A4,A1:A4,">1",B1:B4,"<>pear") SUMPRODUCT((A1:A4>1)*A1:A4) PRODUCT(A1:A4)
COUNT(A1:B9) COUNTA(A1:B9) COUNTBLANK(A1:B9) COUNTIF(B1:B9,"<>fig") AVERAGEIF(A1:A4,">1") MAXIFS(A1:A4,A1:A4,"<8")
MEDIAN(A1:A4) STDEV(A1:A4) VAR(A1:A4) TRIMMEAN(A1:A4,0.5) RANK(4,A1:A4) LARGE(A1:A4,2) SUBTOTAL(9,A1:A4)
AGGREGATE(15,6,A1:A4,2) SUM(MMULT({1,2},{3;4})) ROUND(2.675,2) ROUNDUP(-1.21,1) MROUND(10,3) CEILING(2.1,0.5) MOD(-3,2)
-2^2+50% 0.1+0.2-0.3 LOG(8,2) ATAN2(1,2) IF(A9="",1,2) IFS(A1>1,1,A2>1,2) IFERROR(1/0,7) SWITCH(A2,1,"a",2,"b")
CHOOSE(2,"x","y") VLOOKUP(5,A1:B4,2) VLOOKUP(2,A:B,2,FALSE) INDEX(A1:B4,MATCH("p*",B1:B4,0),1) LOOKUP(4,A1:A4,B1:B4)
SUM(OFFSET(A1,1,0,2)) INDIRECT("B"&2) ROWS(A1:A4) MID(B1,2,3)&RIGHT(B2) SEARCH("L",B1) SUBSTITUTE(B1,"p","q",2)
REPLACE(B1,2,2,"-") PROPER(B1) TEXT(1234.5,"#,##0.00") TEXT(46327.6,"ddd-mmm-yy-h:mm") TEXT(12345,"0.00E+00")
VALUE("12%") TEXTJOIN("-",TRUE,B1:B9) DATE(2026,14,1)-0 WEEKDAY(46327,2) WEEKNUM(46327) EOMONTH(46327,3)
DATEDIF(40000,46327,"m") YEARFRAC(40000,46327) NETWORKDAYS(46300,46327) WORKDAY(46327,9) PMT(0.01,12,1000)
FV(0.01,12,-5) NPV(0.1,A1:A4) ROUND(IRR({-10,6,7}),6) ROUND(RATE(12,-100,1000),6))~"));
    std::string cells;
    for (std::size_t at = 0; at < formulas.size(); at++)
        cells +=
            fmt::format("{}\"D{}\":{}", at ? "," : "", at + 1, json::Write("=" + std::string(formulas[at])));
    ASSERT_THAT(
        call(
            "write",
            R"({"name":"S","rows":[[1,"apple"],[2,"pear"],[4,"fig"],[8,"apricot"]],"merge":["F1:G1"],"cells":{)" +
                cells + "}}"),
        HasSubstr("Every formula computed"));

    // Without stored results it has to calculate them itself.
    const auto ours = xlsx::Workbook::Open(folder.Read("b.xlsx")).value();
    auto bare = xlsx::Workbook::Open(folder.Read("b.xlsx")).value();
    for (int row = 1; row <= std::ssize(formulas); row++) bare.Sheets[0].SetResult({row, 4}, {});
    folder.Write("bare.xlsx", bare.Save().value());
    base::Context ctx;
    ASSERT_TRUE(
        base::Run(ctx, {.Arguments = {"soffice", "-env:UserInstallation=file://" + folder.File("profile"),
                                      "--headless", "--convert-to", "xlsx", "--outdir", "out", "bare.xlsx"},
                        .Folder = folder.Path()}));
    const auto theirs = xlsx::Workbook::Open(folder.Read("out/bare.xlsx")).value();
    for (int row = 1; row <= std::ssize(formulas); row++) {
        const auto &mine = ours.Sheets[0].Find({row, 4})->Stored,
                   &other = theirs.Sheets[0].Find({row, 4})->Stored;
        if (mine.IsNumber() && other.IsNumber())
            EXPECT_NEAR(mine.Number(), other.Number(), 1e-9) << formulas[row - 1];
        else
            EXPECT_EQ(mine.Plain(), other.Plain()) << formulas[row - 1];
    }
}

}  // namespace
}  // namespace tools
