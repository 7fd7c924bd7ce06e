#include "xlsx/calc/calculator.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "base/text.h"
#include "xlsx/calc/open.h"
#include "xlsx/parts.h"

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
        {"Sales[[#This Row],Sum]+SUM(Sales[[#Data], [Sum]])", "9"},
        {"ROW( C2 )", "2"},
        {"SUM( A2 : A3 )&SUM(A : A)&\" : \"", "77 : "},
        {R"(TEXT(45000,"[$-409]dddd ""tt"" \tt"))", "Wednesday tt tt"},
        {R"(TEXT(45000,"TT.MM.JJJJ"))",
         "its format has the letters of another language than English; Excel knows them"},
        {R"(TEXT(45000,"dd/mm/aaaa"))",
         "its format has the letters of another language than English; Excel knows them"},
        {"INDIRECT(\"C2\")",
         "a circular reference with C2: each depends on the other, so Excel warns and shows 0"},
    };
    for (const auto& [formula, want] : cases) {
        sheet.SetFormula({2, 3}, formula).value();
        EXPECT_EQ(valueAt({2, 3}), want) << formula;
    }
}

TEST_F(Calculating, NamesMonthsInTheLanguageOfTheFormat) {
    const auto shown = [&](const char* formula) {
        sheet.SetFormula({2, 3}, formula).value();
        return valueAt({2, 3});
    };
    // Where the system lacks the language, nothing is made up.
    const auto lacks = testing::HasSubstr("in a language that this system does not have");
    for (const auto* language : {"407", "de-DE", "D000407"})
        EXPECT_THAT(shown(fmt::format(R"(TEXT(46023,"[$-{}]mmmm"))", language).c_str()),
                    testing::AnyOf("Januar", lacks));
    EXPECT_THAT(shown(R"(TEXT(46023,"[$-419]mmmm"))"), lacks);
    EXPECT_EQ(shown(R"(TEXT(46023,"[$-407]dd.mm.yyyy"))"), "01.01.2026");
    EXPECT_EQ(shown(R"(TEXT(46023,"[$-en-GB]mmmm")&TEXT(46023,"[$-F800]mmm"))"), "JanuaryJan");
}

// As an application has saved it, which calculates all of it.
Workbook savedWith(const std::string& sheet) {
    auto blank = Workbook::New().value();
    blank.AddSheet("S").value();
    auto package = Package::Open(blank.Save().value()).value();
    package.Put("xl/worksheets/sheet1.xml", sheet);
    package.Put(MainPart, text::ReplaceAll(package.Read(MainPart).value(), " fullCalcOnLoad=\"1\"", ""));
    return Workbook::Open(package.Save().value()).value();
}

TEST(ArrayFormulas, AreComputedWithAllThatRestsOnThem) {
    auto book = savedWith(
        R"(<worksheet><sheetData><row><c r="A1"><v>1</v></c>)"
        R"(<c r="C1"><f t="array" ref="C1:C3">A1:A3*10</f></c><c r="D1"><f>SUM(C1:C3)</f></c>)"
        R"(<c r="E1"><f t="array" ref="E1">SUM(A1:A3*C1:C3)</f></c>)"
        R"(<c r="F1" cm="1"><f t="array" ref="F1:F2">A1:A3</f></c><c r="G1"><f>SUM(F:F)</f></c>)"
        R"(<c r="H1"><f t="array" ref="H1:H2">I1:I2</f></c><c r="I1"><f>H2</f></c>)"
        R"(<c r="J1"><f t="array" ref="J1">TODAYS.NEW(A1)</f><v>8</v></c><c r="K1"><f>J1</f></c></row>)"
        R"(<row><c r="A2"><v>2</v></c><c r="C2"><v>7</v></c><c r="F2"><v>7</v></c></row>)"
        R"(<row><c r="A3"><v>3</v></c></row></sheetData></worksheet>)");
    base::Context ctx;
    auto& sheet = book.Sheets[0];
    const auto shown = [&](Position at) { return sheet.Find(at)->Stored.Plain(); };
    std::vector<std::string> problems;
    for (const auto& problem : Calculate(ctx, book, Recalculate::All).Problems)
        problems.push_back(problem.Ref + " " + problem.Result.substr(0, 24));
    EXPECT_THAT(problems, testing::ElementsAre("H1 a circular reference wit", "I1 a circular reference wit"));
    EXPECT_EQ(shown({2, 3}) + " " + shown({3, 3}), "20 30");
    EXPECT_EQ(shown({1, 4}) + " " + shown({1, 5}), "60 140");
    EXPECT_EQ(shown({3, 6}) + " " + shown({1, 7}) + " " + shown({1, 11}), "3 6 8");  // it has grown

    EXPECT_EQ(sheet.SetValue({2, 3}, 5).error().Text(),
              "C2: it shows a part of what the array formula in C1 gives; change or clear C1");
    sheet.SetValue({1, 3}, 5).value();
    Calculate(ctx, book, Recalculate::All);
    EXPECT_EQ(shown({1, 4}), "5");
}

TEST(ArrayFormulas, AFewLettersDoNotAskForMillionsOfCells) {
    auto blank = Workbook::New().value();
    for (const auto* name : {"S", "T"}) blank.AddSheet(name).value();
    auto package = Package::Open(blank.Save().value()).value();
    for (const auto* sheet : {"xl/worksheets/sheet1.xml", "xl/worksheets/sheet2.xml"})
        package.Put(sheet, R"(<worksheet><sheetData><row><c r="A1"><f t="array" ref="A1:A200000">1</f><v>7</v>)"
                           R"(</c></row></sheetData></worksheet>)");
    const auto book = Workbook::Open(package.Save().value()).value();
    EXPECT_TRUE(book.Sheets[0].Find({1, 1})->Formula->Computable);
    EXPECT_FALSE(book.Sheets[1].Find({1, 1})->Formula->Computable);  // it keeps its result
    EXPECT_FALSE(book.Sheets[1].Find({2, 1}));
}

// As long as it is right. Then there is none, lest somebody is told a number that is wrong by now.
TEST(FormulasThatWeLack, KeepTheirResultUntilSomethingThatTheyReadChanges) {
    auto book =
        savedWith(R"(<worksheet><sheetData><row><c r="A1"><v>1</v></c><c r="B1"><f>A1*2</f><v>2</v></c>)"
                  R"(<c r="C1"><f t="array" ref="C1:C2">NEWEST(B1:B3)</f><v>5</v></c>)"
                  R"(<c r="D1"><f>SUM(C1:C2)</f><v>12</v></c><c r="E1" vm="1"><f>B1+1</f><v>3</v></c>)"
                  R"(<c r="F1"><f>NEWEST(H1)</f><v>0</v></c><c r="G1"><f>F1+[1]Costs!A1</f><v>9</v></c>)"
                  R"(</row><row><c r="C2"><v>7</v></c></row></sheetData></worksheet>)");
    auto& sheet = book.Sheets[0];
    const auto calculate = [&] {
        base::Context ctx;
        std::vector<std::string> problems, shown;
        for (const auto& problem : Calculate(ctx, book, Recalculate::All).Problems)
            problems.push_back(problem.Ref + " " + problem.Result.substr(0, 21));
        for (int column = 2; column <= 7; column++) shown.push_back(sheet.Find({1, column})->Stored.Plain());
        return text::Join(shown, " ") + ": " + text::Join(problems, ", ");
    };
    EXPECT_EQ(calculate(), "2 5 12 3 0 9: ");
    sheet.SetValue({1, 1}, 10).value();
    EXPECT_EQ(calculate(),
              "20    0 9: C1 NEWEST is not a funct, D1 it depends on S!C1, w, E1 this checker does not");
    EXPECT_EQ(sheet.Find({2, 3})->Stored.Plain(), "");
    sheet.SetValue({1, 8}, 1).value();
    EXPECT_THAT(calculate(), testing::EndsWith("F1 NEWEST is not a funct, G1 it depends on S!F1, w"));
}

// Some programs calculate nothing and write 0 for every formula.
TEST(Placeholders, AreNoResults) {
    auto blank = Workbook::New().value();
    blank.AddSheet("S").value();
    auto package = Package::Open(blank.Save().value()).value();
    package.Put(
        "xl/worksheets/sheet1.xml",
        R"(<worksheet><sheetData><row><c r="A1"><f>2+3</f><v>0</v></c><c r="B1"><f>A1*2</f><v>0</v></c>)"
        R"(<c r="C1"><f>NEWEST()</f><v>0</v></c><c r="D1"><f>A1-5</f><v>0</v></c>)"
        R"(<c r="E1"><f>1+1</f><v>7</v></c></row></sheetData></worksheet>)");
    auto book = Workbook::Open(package.Save().value()).value();
    base::Context ctx;
    const auto done = Calculate(ctx, book, Recalculate::Missing);
    std::string shown;
    for (const auto& [at, cell] : book.Sheets[0].Cells()) shown += cell->Stored.Plain() + " ";
    EXPECT_EQ(shown, "5 10  0 2 ");
    EXPECT_EQ(done.Computed, (std::set<Place>{{0, {1, 1}}, {0, {1, 2}}, {0, {1, 5}}}));
    EXPECT_EQ(done.Problems.size(), 1u);
}

// The sheet is still empty, as in a form to fill in: a formula must be stored for what it will have to do.
TEST_F(Calculating, KnowsWhichFormulasApplicationsWouldReadOtherwise) {
    const std::pair<const char*, bool> cases[] = {
        {"SUM(A1:A9)*2", false},
        {"VLOOKUP(A1,A1:B9,2,0)", false},
        {"COUNTIF(A1:A9,\"x\")", false},
        {"XLOOKUP(1,A1:A9,B1:B9)", false},
        {"SUMPRODUCT((A1:A9=\"x\")*B1:B9)", false},
        {"LOOKUP(2,1/(A1:A9<>\"\"),A1:A9)", false},
        {"SUM((A1:A9=\"x\")*B1:B9)", true},
        {"SUM((Amounts=\"x\")*B1:B9)", true},
        {"INDEX(A1:A9,MATCH(1,(A1:A9=1)*(B1:B9=2),0))", true},
        {"SUMPRODUCT(IF(A1:A9>1,B1:B9))", true},
        {"TEXTJOIN(\",\",TRUE,IF(A1:A9>1,A1:A9,\"\"))", true},
        {"COUNTA(UNIQUE(A1:A9))", false},
        {"UNIQUE(A1:A1)", true},
        {"NEWEST(A1)", false},
        {"NEWEST(A1:A9)", true},
    };
    book.Names.push_back({"Amounts", "'Q1 ''24'!$A$1:$A$9"});
    for (const auto& [formula, isArray] : cases) {
        sheet.SetFormula({4, 8}, formula).value();
        base::Context ctx;
        Calculate(ctx, book, Recalculate::All);
        EXPECT_EQ(sheet.Find({4, 8})->Formula->Fills.has_value(), isArray) << formula;
    }
}

class Editing : public testing::Test {
protected:
    // `rows` as the file has them.
    static std::string file(std::string_view rows, std::string_view settings = "") {
        auto blank = Workbook::New().value();
        blank.AddSheet("S").value();
        auto package = Package::Open(blank.Save().value()).value();
        package.Put("xl/worksheets/sheet1.xml",
                    fmt::format("<worksheet><sheetData>{}</sheetData></worksheet>", rows));
        const auto main = package.Read(MainPart).value();
        const auto ours = main.find("<calcPr"), end = main.find("/>", ours);
        package.Put(MainPart, main.substr(0, ours) + fmt::format("<calcPr {}", settings) + main.substr(end));
        return package.Save().value();
    }
    void open(std::string_view rows, std::string_view settings = "") {
        book.emplace(Workbook::Open(file(rows, settings)).value());
    }
    std::string edit(Position at, Value value) {
        book->Sheets[0].SetValue(at, std::move(value)).value();
        return calculate();
    }
    std::string calculate() {
        base::Context ctx;
        std::string shown;
        problems.clear();
        for (const auto& problem : Calculate(ctx, *book, Recalculate::All).Problems)
            problems.push_back(problem.Ref + (problem.IsOld ? " before" : ""));
        for (const auto& [at, cell] : book->Sheets[0].Cells())
            if (cell->Formula) shown += (shown.empty() ? "" : " ") + cell->Stored.Plain();
        return shown;
    }
    std::optional<Workbook> book;
    std::vector<std::string> problems;
};

// Whoever calculated them may have known more, such as the names of months in another language.
TEST_F(Editing, LeavesResultsThatRestOnNothingThatChanged) {
    const auto rows = R"(<row><c r="A1"><v>1</v></c><c r="B1"><v>2</v></c>)"
                      R"(<c r="C1" t="str"><f>TEXT(A1,"mmmm")</f><v>Januar</v></c>)"
                      R"(<c r="D1" t="str"><f>C1&amp;"!"</f><v>Januar!</v></c>)"
                      R"(<c r="E1"><f>B1*3</f><v>99</v></c>)"
                      R"(<c r="F1"><f>INDEX(A1:F1,2)</f><v>98</v></c>)"
                      R"(<c r="G1"><f>ROWS(G$1:G1)</f><v>97</v></c>)"
                      R"(<c r="H1"><f>1/0</f><v>96</v></c>)"
                      R"(<c r="I1"><f>SUMIF(A1:B1,"&gt;0",A1)</f><v>95</v></c>)"
                      R"(<c r="J1"><f>SUMIF(A1:A2,"&gt;0",A1:A2)</f><v>94</v></c></row>)";
    open(rows);
    EXPECT_EQ(edit({2, 1}, 5), "Januar Januar! 99 2 97 96 3 6");  // only what might read itself is looked at
    EXPECT_EQ(edit({1, 2}, 3), "Januar Januar! 9 3 97 96 4 6");
    EXPECT_EQ(edit({1, 1}, 40), "February February! 9 3 97 96 43 45");
    open(rows, R"(calcMode="manual")");
    EXPECT_EQ(edit({2, 1}, 5), "January January! 6 2 1 #DIV/0! 3 6");
}

// A program filled in new inputs, left the old results and asks for a calculation.
TEST_F(Editing, BelievesNoResultsOfAFileThatAsksToBeCalculated) {
    const auto rows = R"(<row><c r="A1"><v>3</v></c><c r="B1"><f>A1*2</f><v>200</v></c>)"
                      R"(<c r="C1"><f>SUM(B1:B1)</f><v>200</v></c><c r="D1"><f>NEWEST(A1)</f><v>7</v></c>)"
                      R"(<c r="E1"><f>[1]Rates!A1</f><v>8</v></c></row>)";
    open(rows, R"(fullCalcOnLoad="1")");
    EXPECT_EQ(edit({2, 1}, 5), "6 6  8");
    EXPECT_THAT(problems, testing::ElementsAre("D1"));

    // Ours asks for it too, but is calculated; until another program fills it in, and keeps all that we wrote.
    open(rows);
    const auto ours = book->Save().value();
    book.emplace(Workbook::Open(ours).value());
    EXPECT_EQ(edit({2, 1}, 5), "200 200 7 8");
    auto package = Package::Open(ours).value();
    const std::string part = "xl/worksheets/sheet1.xml";
    package.Put(part, text::ReplaceAll(package.Read(part).value(), "<v>3</v>", "<v>4</v>"));
    book.emplace(Workbook::Open(package.Save().value()).value());
    EXPECT_EQ(edit({2, 1}, 5), "8 8  8");
}

// So does a script that uses one of the common libraries; some don't even ask for a calculation.
TEST_F(Editing, BelievesNoResultsOfAFileThatContradictsItself) {
    const auto cell = [](std::string_view name, std::string_view formula, std::string_view result) {
        return fmt::format(R"(<c r="{}"><f>{}</f>{}</c>)", name, formula, result);
    };
    const std::string names = R"(<c r="F1" t="str"><v>co-op</v></c><c r="G1" t="str"><v>coop</v></c>)"
                              R"(<c r="H1" t="b"><v>1</v></c>)";
    const struct {
        std::string Cells;  // beside A1 = 3, B1 = 4, C1 = "5"
        const char* Settings;
        bool IsOld;
    } cases[] = {
        {cell("D1", "A1*B1", "<v>12</v>") + cell("E1", "SUM(A1:D1)", "<v>19</v>"), "", false},
        {cell("D1", "A1*B1", "<v>8</v>"), "", true},
        {cell("D1", "IF(A1=\"\",\"\",A1*B1)", "<v>8</v>"), "", true},
        {cell("D1", "RAND()", "<v>8</v>") + cell("E1", "D1+A1", "<v>10</v>"), "", true},
        // A formula was added, and not the result that the sum needs.
        {cell("D1", "A1*B1", "") + cell("E1", "SUM(A1:B1,D1)", "<v>7</v>"), "", true},
        {cell("D1", "SUMIF(F1:G1,\"coop\",A1:B1)", "<v>3</v>") + names, "", true},
        // An earlier version has saved it.
        {cell("D1", "A1*B1", "<v>12</v>"), "fullCalcOnLoad=\"1\" calcCompleted=\"1\"", false},
        {cell("D1", "A1*B1", "<v>8</v>"), "fullCalcOnLoad=\"1\" calcCompleted=\"1\"", true},
        // Here the contradiction is meant, or nobody can tell.
        {cell("D1", "A1*B1", "<v>8</v>"), "calcMode=\"manual\"", false},
        {cell("D1", "A1/B1", "<v>0.8</v>"), "fullPrecision=\"0\"", false},
        {cell("D1", "E1+1", "<v>0</v>") + cell("E1", "D1+1", "<v>0</v>"), "", false},
        {cell("D1", "C1*2", "<v>8</v>"), "", false},
        {cell("D1", "0.1+0.2-0.3", "<v>0</v>") + cell("E1", "ROUND(A1,0)", "<v>4</v>"), "", false},
        {cell("D1", "TODAY()", "<v>46000</v>") + cell("E1", "D1+1", "<v>46001</v>"), "", false},
        {cell("D1", "[1]Rates!A1*2", "<v>8</v>"), "", false},
        // Applications differ on these.
        {cell("D1", "IF(0.1+0.2-0.3=0,1,2)", "<v>1</v>"), "", false},
        {cell("D1", "COUNTIF(F1:G1,\"&lt;\"&amp;F1)", "<v>1</v>") + names, "", false},
        {cell("D1", "IF(F1&gt;G1,1,0)", "<v>1</v>") + names, "", false},
        {cell("D1", "COUNTIF(A1:C1,5)", "<v>0</v>"), "", false},
        {cell("D1", "SUM(F1:H1)", "<v>1</v>") + names, "", false},
        {cell("D1", "SUMPRODUCT(F1:G1=\"coop\",A1:B1)", "<v>4</v>") + names, "", false},
    };
    base::Context ctx;
    for (const auto& [cells, settings, isOld] : cases) {
        const auto row = R"(<row><c r="A1"><v>3</v></c><c r="B1"><v>4</v></c><c r="C1" t="str"><v>5</v></c>)" +
                         cells + "</row>";
        EXPECT_EQ(OpenWorkbook(ctx, file(row, settings))->Results == Results::Old, isOld) << cells << settings;
    }
    book.emplace(OpenWorkbook(ctx, file(R"(<row><c r="A1"><v>3</v></c>)" + cell("B1", "A1*2", "<v>4</v>") +
                                        cell("C1", "SUM(B1,1)", "<v>5</v>") + "</row>"))
                     .value());
    EXPECT_EQ(edit({2, 1}, 5), "6 7");
}

TEST_F(Editing, SeesAChangeBetweenTheEndsOfARange) {
    open(R"(<row><c r="A1"><v>1</v></c><c r="B1"><v>2</v></c><c r="C1"><v>3</v></c>)"
         R"(<c r="D1"><f>SUM( A1 : C1 )</f><v>6</v></c></row>)");
    EXPECT_EQ(edit({1, 2}, 10), "14");
}

TEST_F(Editing, DoesNotBelieveALibraryThatWritesOnlyZeros) {
    const auto rows = R"(<row><c r="A1"><v>1</v></c><c r="B1"><f>A1+1</f><v>0</v></c>)"
                      R"(<c r="C1"><f>NEWEST(A1)</f><v>0</v></c>)";
    open(rows + std::string("</row>"));
    EXPECT_EQ(edit({2, 1}, 5), "2 0");
    EXPECT_EQ(edit({1, 1}, 5), "6 ");
    open(rows + std::string(R"(<c r="D1"><f>A1*3</f><v>3</v></c></row>)"));
    EXPECT_EQ(edit({2, 1}, 5), "0 0 3");
}

TEST_F(Editing, WhatIfTablesAreExcelsOnceWhatTheyRestOnHasChanged) {
    // B2 shows the same whatever D1 holds, but what the table shows for 2 does not.
    const auto rows = R"(<row><c r="A1"><v>3</v></c><c r="B1"><f>A1*10*D1</f><v>30</v></c>)"
                      R"(<c r="D1"><v>1</v></c></row><row><c r="B2"><f>MIN(B1,25)</f><v>25</v></c></row>)"
                      R"(<row><c r="A3"><v>2</v></c>)"
                      R"(<c r="B3"><f t="dataTable" ref="B3:B4" dt2D="0" dtr="0" r1="A1"/><v>20</v></c>)"
                      R"(<c r="C3"><f>SUM(B3:B4)</f><v>45</v></c></row>)"
                      R"(<row><c r="A4"><v>6</v></c><c r="B4"><v>25</v></c></row>)";
    const auto shownBelow = [&] { return book->Sheets[0].Find({4, 2})->Stored.Plain(); };
    const std::pair<Position, const char*> others[] = {{{9, 1}, "30 25 20 45"}, {{1, 1}, "70 25 20 45"}};
    for (const auto& [at, want] : others) {
        open(rows);
        EXPECT_EQ(edit(at, 7), want);
        EXPECT_EQ(shownBelow(), "25");
        EXPECT_THAT(problems, testing::IsEmpty());
    }
    const std::pair<Position, const char*> inputs[] = {{{1, 4}, "210 25  "}, {{4, 1}, "30 25  "}};
    for (const auto& [at, want] : inputs) {
        open(rows);
        EXPECT_EQ(edit(at, 7), want);
        EXPECT_EQ(shownBelow(), "");
        EXPECT_THAT(problems, testing::ElementsAre("B3", "C3"));
    }
    book->Sheets[0].SetFormula({5, 1}, "B4*2").value();
    calculate();
    EXPECT_THAT(problems, testing::ElementsAre("C3 before", "A5"));
}

TEST_F(Editing, KeepsWhatCellsThatReferToThemselvesHaveRecorded) {
    const auto rows =
        R"(<row><c r="A1"><v>1</v></c><c r="B1"><f>IF(A1=1,IF(B1=0,NOW(),B1),0)</f><v>44000</v></c>)"
        R"(<c r="C1"><f>B1+1</f><v>44001</v></c><c r="D1"><f>D1+A1</f></c>)"
        R"(<c r="E1"><f>E1+A1</f><v>7</v></c><c r="F1"><f>E1+1</f><v>8</v></c>)"
        R"(<c r="G1"><f>MAX(0,G1-A1)</f><v>50</v></c></row>)";
    open(rows, R"(iterate="1" iterateCount="1")");
    EXPECT_EQ(edit({2, 1}, 2), "44000 44001  7 8 50");
    EXPECT_THAT(problems, testing::ElementsAre("D1 before"));
    EXPECT_EQ(edit({1, 1}, 2), "0 1  7 8 50");  // one that counts on is Excel's, which calculates on opening
    EXPECT_THAT(problems, testing::ElementsAre("D1 before", "E1", "G1"));
    EXPECT_EQ(edit({1, 1}, "a slip"), "0 1 #VALUE! 7 8 50");
    EXPECT_THAT(problems, testing::ElementsAre("D1", "E1", "G1"));
    open(rows);
    EXPECT_EQ(edit({2, 1}, 2), "44000 44001  7 8 50");
    EXPECT_THAT(problems, testing::ElementsAre("B1 before", "D1 before", "E1 before", "G1 before"));
}

TEST_F(Editing, TellsNewErrorsFromOldOnes) {
    open(R"(<row><c r="A1"><v>1</v></c><c r="B1" t="e"><f>1/(A1-1)</f><v>#DIV/0!</v></c>)"
         R"(<c r="C1"><f>1/(A1-2)</f><v>-1</v></c><c r="D1"><f>NEWEST(A1)</f></c></row>)");
    edit({2, 1}, 1);
    EXPECT_THAT(problems, testing::ElementsAre("B1 before", "D1 before"));
    edit({1, 1}, 2);
    EXPECT_THAT(problems, testing::ElementsAre("C1", "D1 before"));
}

TEST_F(Editing, AFormulaThatGrowsPushesNothingAside) {
    open(
        R"(<row><c r="A1"><v>1</v></c></row><row><c r="A2"><v>2</v></c></row><row><c r="C3"><v>7</v></c></row>)");
    auto& sheet = book->Sheets[0];
    sheet.SetFormula({1, 3}, "SORT(A1:A9,,-1)").value();
    EXPECT_EQ(calculate(), "#SPILL!");
    sheet.SetValue({3, 3}, {}).value();
    sheet.SetFormula({1, 3}, "FILTER(A1:A9,A1:A9>0)").value();
    sheet.SetFormula({1, 4}, "C1:C2*2").value();
    sheet.SetFormula({1, 5}, "SUM(D1:D9)").value();
    sheet.SetFormula({1, 6}, "ROWS(C1#)").value();
    EXPECT_EQ(calculate(), "1 2 6 2");
    EXPECT_EQ(edit({3, 1}, 3), "1 2 6 3");
    EXPECT_EQ(sheet.Find({3, 3})->Stored.Plain(), "3");
    EXPECT_EQ(edit({2, 1}, 0), "1 2 8 2");  // and C3 is empty again
    EXPECT_EQ(sheet.Find({3, 3})->Stored.Plain(), "");
    // One that is meant for its own row stays what it is.
    for (int row = 1; row <= 3; row++) sheet.SetFormula({row, 7}, "A1:A3*2").value();
    calculate();
    EXPECT_EQ(sheet.Find({3, 7})->Stored.Plain(), "6");
    EXPECT_FALSE(sheet.Find({3, 7})->Formula->Fills);
}

TEST_F(Calculating, FollowsALongChain) {
    for (int row = 1; row <= 100'000; row++) sheet.SetFormula({row, 1}, "1+" + CellName({row + 1, 1})).value();
    EXPECT_EQ(valueAt({1, 1}), "100000");
}

}  // namespace
}  // namespace xlsx
