#include "assistant/tools/office/spreadsheet.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <sys/stat.h>

#include "assistant/prechecked.h"
#include "assistant/tools/args/test_workspace.h"
#include "assistant/tools/files/tools.h"
#include "base/text.h"
#include "testing/full_disk.h"
#include "xlsx/calc/test_office.h"

namespace tools {
namespace {

using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

class Spreadsheet : public testing::Test {
protected:
    std::string call(std::string_view action, std::string_view sheets) {
        return folder.Call(*NewSpreadsheetTool(),
                           fmt::format(R"({{"action":"{}","path":"b.xlsx","sheets":{}}})", action, sheets));
    }
    std::string read(std::string_view more = "") {
        return folder.Call(*NewSpreadsheetTool(),
                           fmt::format(R"({{"action":"read","path":"b.xlsx"{}}})", more));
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
        R"~({"name":"S","cells":{"A1":"=1/0","B9":"=SUM(B2:B9)","C1":"=D1","D1":"=C1","E1":"=GCD(4,6)","F1":"=1+",
                                 "G1":"=SUMME(A1)"}})~");
    for (const auto line :
         {"7 formulas did not", "S!A1 =1/0 → #DIV/0!", "B2:B9 takes in this cell itself",
          "reference with D1: each", "GCD is not a function this checker computes; Excel computes",
          "SUMME is not a function that Excel has: it shows #NAME?", "ends too early"})
        EXPECT_THAT(report, HasSubstr(line));
    folder.Write("b.xlsx", "\xD0\xCF\x11\xE0\xA1\xB1\x1A\xE1");
    EXPECT_THAT(call("edit", "{}"), HasSubstr("save it as .xlsx first"));
}

// Whoever is told to fix an add-in's formulas overwrites them.
TEST_F(Spreadsheet, AsksToFixOnlyWhatIsWrong) {
    auto book = xlsx::Workbook::New().value();
    auto& sheet = book.Sheets[book.AddSheet("S").value()];
    for (int column = 2; const auto formula : {"PRICEOF(A1)", "B1*2", "F1"}) {
        sheet.SetFormula({1, column}, formula).value();
        sheet.SetResult({1, column++}, 5);
    }
    folder.Write("b.xlsx", book.Save().value());
    EXPECT_THAT(call("edit", R"~({"cells":{"A1":7,"E1":"=C1+1","F1":"=D1","G1":"=1/0"}})~"),
                testing::ContainsRegex("3 formulas did not compute cleanly — fix these:\n- S!D1 .*\n- S!F1 .*\n"
                                       "- S!G1 .*\n\n3 formulas can only be computed by Excel, .*\n- S!B1 .*\n"
                                       "- S!C1 .*\n- S!E1 .*\n\nAs the"));
    EXPECT_THAT(read(), HasSubstr("| 1 | 7 | (not computed) | (not computed) |"));
}

TEST_F(Spreadsheet, SaysWhichNumbersATotalLeavesOut) {
    const std::string_view numbers[] = {
        "1,200.00", "€ 45",         "(1.234,50)", "(500)",           "+5",     "1e3",    "5 %",
        "12,5 %",   "1 200",        "11/1/2026",  "11/1/2026 14:30", "20 USD", "7.5h",   "01.12.2026",
        "₹1,250",   "₹1,25,000.50", "CHF 125.50", "−12.50",          "12.50-", "125 kr", "1,250.00 CR",
        "-€5",      "1’200"};
    const std::string_view others[] = {"007",      "'1,000",  "a, b",       "1 2",         "3-4",
                                       "3/4/5",    "1.2.3",   "May 2026",   "at 14:30",    "1234567890123456",
                                       "10.1.1.2", "2020-24", "12 JAN",     "ABC 12",      "A-1",
                                       "12 - 14",  "2-",      "10.123.456", "030 123 456", "+49 170 123 456"};
    const auto report = [&](std::string_view typed, std::string_view formula) {
        return call("write", fmt::format(R"~({{"name":"S","rows":[["{}"],["{}"]]}})~", typed, formula));
    };
    for (const auto typed : numbers)
        EXPECT_THAT(
            report(typed, "=SUM(A1:A1)"),
            HasSubstr(fmt::format("\n\nStored as text, which totals leave out: S!A1 ({}). Write them as "
                                  "plain numbers, with a number format.\n\nAs the",
                                  typed)));
    for (const auto typed : others)
        EXPECT_THAT(report(typed, "=SUM(A1:A1)"), testing::Not(HasSubstr("Stored as text"))) << typed;
    EXPECT_THAT(report(numbers[0], "x"), testing::Not(HasSubstr("Stored as text")));
}

// Such as article numbers and postcodes: a lookup would miss the one that has become a number.
TEST_F(Spreadsheet, WhatIsTypedIntoACellForTextStaysText) {
    EXPECT_THAT(
        call("write", R"~({"rows":[["01234","5"],["99999","6"]],"header_row":0,"formats":{"A":"text"}})~"),
        testing::Not(HasSubstr("Stored as text")));
    EXPECT_THAT(
        call(
            "edit",
            R"~({"cells":{"A2":"1003","A3":"1004","A4":"12","A5":"=COUNT(A1:A4)","B4":"=COUNT(B1:B3)","B3":"7"},
                                  "formats":{"A4":"number"}})~"),
        HasSubstr("| 2 | 1003 | 6 |\n| 3 | 1004 | 7 |\n| 4 | 12.00 | 3 |\n| 5 | 1 | |"));

    call(
        "write",
        R"~({"rows":[["No","Amount"],["1001"]],"start":"A7","header_row":0,"formats":{"A":"text","B7":"text"}})~");
    EXPECT_THAT(call("edit", R"~({"cells":{"A9":"1002","A10":"1003","B8":"5","B9":"7","B10":"=SUM(B8:B9)"}})~"),
                AllOf(HasSubstr("| 10 | 1003 | 12 |"), testing::Not(HasSubstr("Stored as text"))));
    EXPECT_THAT(call("edit", R"~({"cells":{"A11":"1004","B11":"=COUNT(A8:A11)","C11":"=SUM(A8:A11)"}})~"),
                AllOf(HasSubstr("| 11 | 1004 | 0 | 0 |"),
                      HasSubstr("Stored as text, which totals leave out: Sheet1!A8 (1001), "),
                      HasSubstr("Sheet1!A11 (1004).")));
}

TEST_F(Spreadsheet, ATimesheetAddsUp) {
    const auto report = call("write", R"~({"rows":[["Day","From","To","Hours"],
        ["2026-11-02","8:30","17:00","=C2-B2"],["2026-11-03","08:00","23:30:30","=C3-B3"],
        ["2026-11-04 07:15","37:30","=TODAY()>A4","=SUM(D2:D3)"],
        ["=A2+7","=B2*24","=A3-A2","=D4*24"]]})~");
    EXPECT_THAT(report, HasSubstr("| 2 | 2026-11-02 | 8:30 | 17:00 | 8:30 |\n"
                                  "| 3 | 2026-11-03 | 08:00 | 23:30:30 | 15:30 |\n"
                                  "| 4 | 2026-11-04 07:15 | 37:30 | "));
    EXPECT_THAT(report, HasSubstr(" | 24:00 |\n| 5 | 2026-11-09 | 8.5 | 1 | 24.0083333333333 |"));
    EXPECT_THAT(call("edit", R"~({"cells":{"F1":"=TODAY()","F2":"=NOW()"},"formats":{"F2":"0"}})~"),
                testing::ContainsRegex(R"(Hours \| \| 20..-..-.. \|.*
.*8:30 \| \| [0-9]+ \|)"));
}

TEST_F(Spreadsheet, TellsWhatThePersonWouldNotSee) {
    const auto report =
        call("write", R"~({"name":"S","rows":[["22:00","6:00","=B1-A1","=MOD(B1-A1,1)"],[1,2,3]],
                                           "merge":["A2:B2"]})~");
    EXPECT_THAT(report, AllOf(HasSubstr("Excel shows as ####: S!C1. Past"), HasSubstr("count them: S!B2.\n")));
    EXPECT_THAT(call("edit", R"([{"cells":{"C1":null}},{"name":"S","cells":{"B2":""}}])"),
                AllOf(testing::Not(HasSubstr("####")), testing::Not(HasSubstr("Hidden")),
                      testing::Not(testing::ContainsRegex("## S(.|\n)*## S"))));
}

TEST_F(Spreadsheet, HoursOfDaysToComeWillReadAsHours) {
    call("write",
         R"~({"rows":[["In","Out"],["8:30","17:00","=B2-A2"],[null,null,"=B3-A3"],["","","=B4-A4"]]})~");
    EXPECT_THAT(call("edit", R"({"cells":{"A4":"9:00","B4":"17:00"}})"),
                HasSubstr("| 17:00 | 8:30 |\n| 3 | | | 0:00 |\n| 4 | 9:00 | 17:00 | 8:00 |"));
    EXPECT_THAT(call("write", R"~({"rows":[["9:00",""],[null,"8:00"],[5],["=SUM(A2:A3)","=SUM(B1:B3)"]]})~"),
                HasSubstr("| 4 | 5 | 8:00 |"));
}

TEST_F(Spreadsheet, OvertimeReadsAsHours) {
    EXPECT_THAT(call("write", R"~({"rows":[["8:00","18:30","=MAX(0,B1-A1-8/24)","=MAX(0,5)"]]})~"),
                HasSubstr("| 18:30 | 2:30 | 5 |"));
}

TEST_F(Spreadsheet, ASummaryMayStandBeforeWhatItSumsUp) {
    EXPECT_THAT(call("write", R"~([{"name":"Sum","rows":[["=Days!C1","=MAX(Days!A2:A3)"]]},
                                   {"name":"Days","rows":[["","","=SUM(B2:B3)"],["2026-12-01","8:15"],
                                                          ["2026-12-02","20:30"]]}])~"),
                HasSubstr("| 1 | 28:45 | 2026-12-02 |"));
}

TEST_F(Spreadsheet, TimesWithAmAndPmAreTimes) {
    EXPECT_THAT(call("write", R"~({"rows":[["9:00 AM","5:30 pm","=B1-A1"],["13:00 PM","=MIN(A1:B1)"]]})~"),
                HasSubstr("| 1 | 9:00 AM | 5:30 PM | 8:30 |\n| 2 | 13:00 PM | 9:00 | |"));
    EXPECT_THAT(call("edit", R"({"cells":{"A1":"7:15","C1":"40:00"}})"),
                HasSubstr("| 1 | 7:15 AM | 5:30 PM | 40:00 |"));
}

TEST_F(Spreadsheet, AddsUpWhatAPersonWouldTypeInExcel) {
    EXPECT_THAT(call("write", R"~({"rows":[["East",1],["West",2],["East",4],
                                           ["=SUM((A1:A3=\"East\")*B1:B3)","=UNIQUE(A1:A3)"]]})~"),
                AllOf(HasSubstr("Every formula computed"), HasSubstr("don't know UNIQUE and"),
                      HasSubstr("| 4 | 5 | East |\n| 5 | | West |")));
    const auto seen = test::ThroughLibreOffice({folder.Read("b.xlsx")});
    EXPECT_EQ(seen[0].Sheets[0].Find({4, 1})->Stored.Plain(), "5");
    EXPECT_THAT(call("edit", R"~({"cells":{"D1":"=COUNTA(UNIQUE(A1:A3))"}})~"),
                AllOf(HasSubstr("| 1 | East | 1 | | 2 |"), testing::Not(HasSubstr("don't know"))));
    EXPECT_THAT(call("edit", R"({"cells":{"B5":1}})"), HasSubstr("array formula in B4 gives"));
}

// Libraries that calculate nothing name one cell only.
TEST_F(Spreadsheet, ReadsWhatAFormulaWillFill) {
    auto book = xlsx::Workbook::New().value();
    auto& sheet = book.Sheets[book.AddSheet("S").value()];
    for (int row = 1; row <= 3; row++) sheet.SetValue({row, 1}, row).value();
    sheet.SetFormula({1, 2}, "SORT(A1:A3,,-1)").value();
    sheet.Spill({1, 2}, {1, 2, 1, 2});
    folder.Write("b.xlsx", book.Save().value());
    EXPECT_THAT(read(), HasSubstr("| 1 | 1 | 3 |\n| 2 | 2 | 2 |\n| 3 | 3 | 1 |\nFormulas:\n- B1 =SORT"));
}

TEST_F(Spreadsheet, AnEditShowsWhatItChanged) {
    call("write", R"~({"name":"S","rows":[["Item","Cost"]],
                       "cells":{"B200":5,"B400":"=SUM(B2:B300)","C400":"=1/0","D1":"=FOO(1)","AD1":1}})~");
    const auto report = call("edit", R"({"name":"S","cells":{"B201":7}})");
    EXPECT_THAT(report, AllOf(HasSubstr("What this call changed computed without an error.\n\n2 formulas had "
                                        "an error before, such as S!D1: left as they were."),
                              HasSubstr("\n| 1 | Item | Cost |"), HasSubstr("\n| … |\n| 199 |"),
                              HasSubstr("\n| 201 | | 7 |"), HasSubstr("\n| 400 | | 12 | #DIV/0! |"),
                              testing::Not(HasSubstr("| 100 |"))));
}

TEST_F(Spreadsheet, AnEditTellsWhatOtherSheetsNowShow) {
    call("write", R"~([{"name":"Costs","rows":[["Rent",850],["Food",420],["Total","=SUM(B1:B2)"]]},
                       {"name":"Year","cells":{"A1":"=Costs!B3*12","A2":"=Costs!B1","A3":"=REPT(Costs!A3,99)"}}])~");
    // The total has moved down, and the year with it to the wrong cell.
    const auto told =
        call("edit", R"~([{"name":"Costs","start":"A3","rows":[["Net",39.9],["Total","=SUM(B1:B3)"]]}])~");
    EXPECT_THAT(told, HasSubstr("Results that changed in other sheets: Year!A1 = 478.8, Year!A3 = NetNet"));
    EXPECT_THAT(told,
                HasSubstr("….\n\nThese read a cell whose row has moved: Year!A1 =Costs!B3*12 (now in B4), "));
    EXPECT_THAT(call("edit", R"([{"name":"Costs","cells":{"C1":"monthly"}}])"), Not(HasSubstr("other sheets")));

    // As a script leaves it, without results.
    auto book = xlsx::Workbook::Open(folder.Read("b.xlsx")).value();
    for (const int row : {1, 2, 3}) book.Sheets[1].SetResult({row, 1}, {});
    folder.Write("b.xlsx", book.Save().value());
    EXPECT_THAT(call("edit", R"([{"name":"Costs","cells":{"B1":900}}])"),
                HasSubstr("Results that changed in other sheets: Year!A2 = 900.\n"));
}

TEST_F(Spreadsheet, LibreOfficeFindsAllThatWasWritten) {
    call("write", R"~([{"name":"Q1 & <2>","rows":[["Item","Cost"],[" a\u0001b ",1500],["2026-11-01","=B2*2"]],
                        "formats":{"B":"number"},"bold_rows":[3],"widths":{"A":28},"merge":["D1:E1"]}])~");
    ASSERT_THAT(call("edit", R"~({"name":"More","cells":{"A1":"=IFS(TRUE,'Q1 & <2>'!B3)"}})~"),
                HasSubstr("Every formula computed"));
    const auto seen = test::ThroughLibreOffice({folder.Read("b.xlsx")});
    const auto& book = seen[0];
    const auto& sheet = book.Sheets.at(0);
    const auto shown = [&](int index, xlsx::Position at) {
        return book.Shown(book.Sheets.at(index).Find(at)->Stored, book.Sheets[index].StyleAt(at));
    };
    EXPECT_EQ(sheet.Name, "Q1 & <2>");
    EXPECT_EQ(shown(0, {3, 1}), "2026-11-01");
    EXPECT_EQ(shown(0, {3, 2}), "3,000.00");
    EXPECT_THAT(shown(1, {1, 1}), testing::StartsWith("3"));
    EXPECT_EQ(book.Styles.At(sheet.StyleAt({1, 2})).Fill, "EEF1F5");
    EXPECT_TRUE(book.Styles.At(sheet.StyleAt({3, 1})).Bold);
    // Without a window it keeps no panes, whoever wrote them.
    EXPECT_EQ(xlsx::Workbook::Open(folder.Read("b.xlsx"))->Sheets[0].Frozen.Row, 1);
    EXPECT_NEAR(sheet.ColumnAt(1).Width.value(), 28, 0.5);
    EXPECT_THAT(sheet.Merges, testing::ElementsAre(xlsx::Area{1, 4, 1, 5}));
}

TEST_F(Spreadsheet, TheFileKeepsItsModeAndSurvivesAFullDisk) {
    call("write", R"({"rows":[[1]]})");
    ASSERT_EQ(::chmod(folder.File("b.xlsx").c_str(), 0600), 0);
    EXPECT_THAT(call("edit", R"({"cells":{"A1":2}})"),
                HasSubstr("Changed b.xlsx: 1 sheet (Sheet1), 0 formulas."));
    struct stat info;
    ASSERT_EQ(::stat(folder.File("b.xlsx").c_str(), &info), 0);
    EXPECT_EQ(info.st_mode & 0777, 0600u);

    const auto before = folder.Read("b.xlsx");
    const auto answer = [&] {
        const test::FullDisk full;
        return call("edit", R"({"cells":{"A1":3}})");
    }();
    EXPECT_THAT(answer, testing::StartsWith("error: "));
    EXPECT_TRUE(folder.Read("b.xlsx") == before);
}

TEST_F(Spreadsheet, RefusesWhatItCannotWrite) {
    const std::pair<const char*, const char*> cases[] = {
        {"[]", "sheets must list at least one sheet"},
        {R"("[")", "sheets must be a list of sheets: "},
        {R"({"colour":1})", R"(sheets: unknown field "colour" (a sheet has name)"},
        {R"([{"name":"Sheet2"},{}])", R"(two sheets are named "Sheet2")"},
        {R"({"name":"a/b"})", R"(sheet "a/b": )"},
        {R"({"cells":{"A1:B2":1}})", R"(sheet "Sheet1": cell "A1:B2": )"},
        {R"({"rows":[[{}]]})", "A1: a cell is text, a number, true/false or null, not an object"},
        {R"({"rows":[[1,2]],"start":"XFD1"})", "column 16385"},
        {R"({"bold_rows":[0]})", "bold_rows: 0 is not a row number"},
        {R"({"formats":{"A":" "}})", R"(formats "A": a number format is empty)"},
        {R"({"formats":{"3":"date"}})", R"(formats: "3" is not a cell, range or column)"},
        {R"({"cells":{"A10000":1},"formats":{"A:Z":"date"}})", R"("A:Z" covers too many cells)"},
        {R"({"widths":{"B:D":0.5}})", R"(widths: "B:D": 0.5 is not a column and a width)"},
        {R"({"merge":["A1"]})", R"(merge: "A1" is not a range like A1:D1)"},
    };
    for (const auto& [sheets, want] : cases) EXPECT_THAT(call("write", sheets), HasSubstr(want));
    EXPECT_EQ(call("edit", "{}"), "error: b.xlsx does not exist; create it with action write");
    EXPECT_THAT(folder.Call(*NewSpreadsheetTool(), R"({"action":"read","path":"a.XLS"})"),
                HasSubstr("a.XLS is the old binary Excel format"));
}

TEST_F(Spreadsheet, SaysWhatAFilterHides) {
    auto book = xlsx::Workbook::New().value();
    auto& sheet = book.Sheets[book.AddSheet("S").value()];
    for (int row = 1; row <= 300; row++) sheet.SetValue({row, 1}, row).value();
    for (const int row : {2, 4, 5, 199, 201}) sheet.Rows[row].Attributes = R"( hidden="1")";
    folder.Write("b.xlsx", book.Save().value());
    EXPECT_THAT(read(), HasSubstr("| 100 | 100 |\n(hidden from the person: 2:2, 4:5)\n"));
    EXPECT_THAT(call("edit", R"({"cells":{"A199":7}})"),
                HasSubstr("| 201 | 201 |\n(hidden from the person: 199:199, 201:201)\n"));
}

TEST_F(Spreadsheet, SaysThatAPivotTableIsOldOnceItsDataHaveChanged) {
    auto book = xlsx::Workbook::New().value();
    book.AddSheet("Data").value();
    book.Sheets[book.AddSheet("Sums").value()].SetValue({1, 1}, 15).value();
    auto package = xlsx::Package::Open(book.Save().value()).value();
    const auto link = [](std::string_view kind, std::string_view part) {
        return fmt::format(R"(<Relationship Id="p1" Type="/{}" Target="/xl/{}"/></Relationships>)", kind, part);
    };
    const std::string links = "xl/_rels/workbook.xml.rels", cache = "xl/cache.xml";
    package.Put(links, text::ReplaceAll(package.Read(links).value(), "</Relationships>",
                                        link("pivotCacheDefinition", "cache.xml")));
    package.Put("xl/worksheets/_rels/sheet2.xml.rels", "<Relationships>" + link("pivotTable", "pivot.xml"));
    package.Put("xl/_rels/pivot.xml.rels", "<Relationships>" + link("pivotCacheDefinition", "cache.xml"));
    package.Put("xl/pivot.xml", "<pivotTableDefinition/>");
    package.Put(cache, R"(<pivotCacheDefinition><cacheSource type="worksheet">)"
                       R"(<worksheetSource ref="A1:B3" sheet="Data"/></cacheSource></pivotCacheDefinition>)");
    folder.Write("b.xlsx", package.Save().value());
    const auto isRenewed = [&] {
        return xlsx::Package::Open(folder.Read("b.xlsx"))
            .value()
            .Read(cache)
            .value()
            .contains("refreshOnLoad=\"1\"");
    };
    const auto old = HasSubstr("The pivot tables on Sums show numbers from before the last change");
    EXPECT_THAT(call("edit", R"({"name":"Data","cells":{"C2":"=Sums!A1"}})"), Not(old));
    EXPECT_FALSE(isRenewed());
    EXPECT_THAT(call("edit", R"({"name":"Data","cells":{"B2":500}})"), old);
    EXPECT_TRUE(isRenewed());
    EXPECT_THAT(read(), old);

    // Excel has opened and saved it. The wish to be renewed stays in the file.
    const std::string main = "xl/workbook.xml";
    package = xlsx::Package::Open(folder.Read("b.xlsx")).value();
    package.Put(main, text::ReplaceAll(package.Read(main).value(), "fullCalcOnLoad", "calcId"));
    folder.Write("b.xlsx", package.Save().value());
    EXPECT_THAT(read(), Not(old));
}

TEST_F(Spreadsheet, SaysWhichRowsATableTookIn) {
    auto book = xlsx::Workbook::New().value();
    auto& sheet = book.Sheets[book.AddSheet("S").value()];
    sheet.SetValue({1, 1}, "Item").value();
    sheet.SetValue({1, 2}, "Sum").value();
    sheet.SetValue({2, 1}, "x").value();
    sheet.SetValue({2, 2}, 5).value();
    auto package = xlsx::Package::Open(book.Save().value()).value();
    package.Put("xl/worksheets/_rels/sheet1.xml.rels",
                R"(<Relationships><Relationship Id="a" Type="/table" Target="../t.xml"/></Relationships>)");
    package.Put("xl/t.xml", R"(<table displayName="Costs" ref="A1:B2"><tableColumns><tableColumn name="Item"/>)"
                            R"(<tableColumn name="Sum"/></tableColumns></table>)");
    folder.Write("b.xlsx", package.Save().value());
    const auto report =
        call("edit", R"({"rows":[["a",1],["b",2],["Prices exclude VAT."],["Thanks"]],"start":"A3"})");
    EXPECT_THAT(report, HasSubstr("Now part of the table Costs, and of what adds it up: rows 3 to 4."));
    EXPECT_THAT(report, HasSubstr("Not part of the table Costs, nor of what adds it up: rows 5 to 6."));

    package = xlsx::Package::Open(folder.Read("b.xlsx")).value();
    package.Put("xl/t.xml",
                text::ReplaceAll(package.Read("xl/t.xml").value(), "<table ", "<table totalsRowCount=\"1\" "));
    folder.Write("b.xlsx", package.Save().value());
    EXPECT_THAT(call("edit", R"({"rows":[["c",3]],"start":"A5"})"),
                HasSubstr("row 5. It ends with its row of totals"));
    EXPECT_THAT(call("edit", R"~({"rows":[["d",4],["Total","=SUM(B2:B4)"]],"start":"A4"})~"),
                HasSubstr("Now part of the table Costs, and of what adds it up: row 4."));
}

TEST_F(Spreadsheet, AListInAnotherOrderTakesItsMarksAlong) {
    call("write", R"({"name":"S","rows":[["Weber","2026-03-02"],["Ahmed","2026-03-01"]],"header_row":0,
                      "bold_rows":[1],"formats":{"B":"dd.mm.yyyy"}})");
    EXPECT_THAT(call("edit", R"({"rows":[["Ahmed","2026-03-01"],["Weber","2026-03-02"]]})"),
                HasSubstr("| 1 | Ahmed | 01.03.2026 |"));
    const auto book = xlsx::Workbook::Open(folder.Read("b.xlsx")).value();
    const auto isBold = [&](int row) { return book.Styles.At(book.Sheets[0].StyleAt({row, 1})).Bold; };
    EXPECT_FALSE(isBold(1));
    EXPECT_TRUE(isBold(2));
    // One column alone may be that of a duty roster, whose weekends stay grey.
    call("edit", R"({"rows":[["Weber"],["Ahmed"]]})");
    const auto after = xlsx::Workbook::Open(folder.Read("b.xlsx")).value();
    EXPECT_FALSE(after.Styles.At(after.Sheets[0].StyleAt({1, 1})).Bold);
    EXPECT_THAT(call("edit", R"({"rows":[["Weber","2026-03-01"],["a","2026-03-03"],["b","2026-03-04"],
                                         ["c","2026-03-05"],["Ahmed","2026-03-02"]]})"),
                AllOf(HasSubstr("| 2 | a | 03.03.2026 |"), HasSubstr("| 5 | Ahmed | 02.03.2026 |")));
}

TEST_F(Spreadsheet, ATotalTellsWhatItLeavesOut) {
    call("write", R"~({"name":"S","rows":[["'2025",1],[1,1],["'80.5",2]]})~");
    EXPECT_THAT(call("edit", R"~({"cells":{"A5":"=SUM(A1:A3)"}})~"), HasSubstr("leave out: S!A3 (80.5)."));
}

TEST_F(Spreadsheet, NamesWhatADropDownListRefuses) {
    call(
        "write",
        R"([{"name":"S","rows":[["Team","Status"],["Red","Open"]]},{"name":"L","rows":[["Red","19%"],["Blue","7%"]]}])");
    auto package = xlsx::Package::Open(folder.Read("b.xlsx")).value();
    const std::string part = "xl/worksheets/sheet1.xml";
    package.Put(
        part, text::ReplaceAll(package.Read(part).value(), "</sheetData>",
                               R"(</sheetData><dataValidations><dataValidation type="list" sqref="A2:A9">)"
                               R"(<formula1>L!$A$1:$A$2</formula1></dataValidation>)"
                               R"(<dataValidation type="list" sqref="C2:C9"><formula1>L!$B$1:$B$2</formula1>)"
                               R"(</dataValidation>)"
                               R"(<dataValidation type="list" sqref="B2:B9"><formula1>"Open, Paid"</formula1>)"
                               R"(</dataValidation></dataValidations>)"));
    folder.Write("b.xlsx", package.Save().value());
    EXPECT_THAT(call("edit", R"({"name":"S","start":"A3","rows":[["Blue","Done",0.19],["Pink","Paid",0.2]]})"),
                HasSubstr("Not among the choices of a drop-down list: S!A4 (Pink), where the list offers "
                          "\"Red / Blue\", S!C4 (0.2), where the list offers \"19% / 7%\", S!B3 (Done), where "
                          "the list offers \"Open / Paid\"."));
}

TEST_F(Spreadsheet, SaysWhatNobodyButGoogleSheetsCalculates) {
    call("write", R"~({"name":"S","rows":[["=IFERROR(__xludf.DUMMYFUNCTION(\"FILTER(B1:B5)\"),2761)",1]]})~");
    auto package = xlsx::Package::Open(folder.Read("b.xlsx")).value();
    const std::string part = "xl/worksheets/sheet1.xml";
    package.Put(part, text::ReplaceAll(package.Read(part).value(), "2761)</f>", "2761)</f><v>2761</v>"));
    folder.Write("b.xlsx", package.Save().value());
    const auto frozen = HasSubstr("Frozen at what Google Sheets showed when it exported the file: S!A1.");
    EXPECT_THAT(read(), AllOf(HasSubstr("| 1 | 2761 | 1 |"), frozen));
    EXPECT_THAT(call("edit", R"({"cells":{"B1":5}})"), AllOf(HasSubstr("| 1 | 2761 | 5 |"), frozen));
}

TEST_F(Spreadsheet, TellsHowToReadOn) {
    call("write", R"([{"name":"Big","cells":{"B5":"a|b\nc","AD250":1}},{"name":"None"}])");
    EXPECT_THAT(read(), AllOf(HasSubstr("## Big (A1:AD250)\n"),
                              EndsWith("(150 more rows: read with range A101:Z200)\n"
                                       "(columns past Z not shown: read with a range)\n\n## None\n(empty)")));
    EXPECT_THAT(read(R"(,"sheet":"BIG","range":"c6:$B$5")"),
                EndsWith("| | B | C |\n|---|---|---|\n| 5 | a\\|b c | |\n| 6 | | |"));
    EXPECT_EQ(read(R"(,"sheet":"x")"), R"(error: b.xlsx has no sheet "x"; its sheets are Big, None)");
}

TEST_F(Spreadsheet, WarnsBeforeItReplacesAWorkbook) {
    const auto risk = [&] {
        return folder.Classify(*NewSpreadsheetTool(), R"({"action":"write","path":"b.xlsx"})").Risk;
    };
    EXPECT_EQ(risk(), assistant::Risk::Write);
    const auto isPossible = [&] {
        return dynamic_cast<const assistant::Prechecked&>(*NewSpreadsheetTool())
            .Foresee(folder.At, test::Args(R"({"action":"edit","path":"b.xlsx"})"))
            .has_value();
    };
    EXPECT_FALSE(isPossible());
    folder.Write("b.xlsx", "");
    EXPECT_EQ(risk(), assistant::Risk::Destructive);
    EXPECT_TRUE(isPossible());
}

}  // namespace
}  // namespace tools
