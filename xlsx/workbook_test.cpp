#include "xlsx/workbook.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <random>

#include "base/text.h"
#include "xlsx/formula.h"

namespace xlsx {
namespace {

using testing::HasSubstr;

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

std::string withTable(const std::string& rows, const std::string& table) {
    auto package = Package::Open(withRows(rows)).value();
    package.Put("xl/worksheets/_rels/sheet1.xml.rels",
                R"(<Relationships><Relationship Id="a" Type="/table" Target="../t.xml"/></Relationships>)");
    package.Put("xl/t.xml", table);
    return package.Save().value();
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

// Changing an archive in memory once freed its bytes twice, but only where large parts were left as they were.
TEST(Workbook, CanBeSavedAgainAndAgain) {
    std::string noise(300'000, ' ');
    std::ranges::generate(noise, std::mt19937());
    auto book = Workbook::Open(withPart("xl/media/image1.png", noise)).value();
    for (int round = 1; round <= 3; round++) {
        book.Sheets[0].SetValue({round, 1}, round).value();
        const auto saved = book.Save().value();
        EXPECT_TRUE(Package::Open(saved)->Read("xl/media/image1.png").value() == noise);
        EXPECT_EQ(Workbook::Open(saved)->Sheets[0].Extent().Row, round);
    }
}

TEST(Workbook, ATableFollowsItsHeadings) {
    auto package =
        Package::Open(
            withTable(R"(<row><c t="str"><v>Price</v></c><c t="str"><v>Sum</v></c></row>)"
                      "<row><c/><c><f>Sales[[#This Row],[price]]*2</f></c>"
                      R"(<c><f>SUM(Sales[Price],Costs[Price])&amp;"[Price]"</f></c></row>)",
                      R"(<table displayName="Sales" ref="A1:B2"><tableColumns><tableColumn name="Price"/>)"
                      R"(<tableColumn name="Sum"><calculatedColumnFormula>[Price]*2)"
                      "</calculatedColumnFormula></tableColumn></tableColumns></table>"))
            .value();
    package.Put(
        "xl/workbook.xml",
        text::ReplaceAll(
            package.Read("xl/workbook.xml").value(), "<calcPr",
            R"(<definedNames><definedName name="All">Sales[Price]</definedName></definedNames><calcPr)"));
    const std::tuple<Value, std::string, std::string> cases[] = {{"Net [#]", "Net [#]", "Net '['#']"},
                                                                 {2026, "2026", "2026"},
                                                                 {"SUM", "SUM2", "SUM2"},
                                                                 {{}, "Column1", "Column1"}};
    for (const auto& [typed, name, written] : cases) {
        auto book = Workbook::Open(package.Save().value()).value();
        book.Sheets[0].SetValue({1, 1}, typed).value();
        book.FollowHeadings().value();
        const auto bytes = book.Save().value();
        const auto saved = Workbook::Open(bytes).value();
        const auto& sheet = saved.Sheets[0];
        EXPECT_EQ(sheet.Find({1, 1})->Stored.Text(), name);
        EXPECT_THAT(sheet.Tables[0].Columns, testing::ElementsAre(name, "Sum"));
        EXPECT_EQ(*sheet.Find({2, 2})->Formula->Source, "Sales[[#This Row],[" + written + "]]*2");
        EXPECT_EQ(*sheet.Find({2, 3})->Formula->Source,
                  "SUM(Sales[" + written + R"(],Costs[Price])&"[Price]")");
        EXPECT_EQ(saved.Names[0].Formula, "Sales[" + written + "]");
        EXPECT_THAT(Package::Open(bytes)->Read("xl/t.xml").value(), HasSubstr(">[" + written + "]*2<"));
    }
    auto book = Workbook::Open(package.Save().value()).value();
    book.Sheets[0].SetFormula({1, 1}, "1+1").value();
    EXPECT_THAT(book.FollowHeadings().error().Text(), HasSubstr("A1 is a heading of the table Sales"));
}

TEST(Workbook, ATableTakesInTheRowsSetRightBelowIt) {
    const auto file = withTable(
        R"(<row><c t="str"><v>Item</v></c><c t="str"><v>Net</v></c><c t="str"><v>Gross</v></c></row>)"
        R"(<row><c t="str"><v>a</v></c><c><v>5</v></c><c s="1"><f>B2*2</f></c></row>)",
        R"(<table displayName="T" ref="A1:C2"><autoFilter ref="A1:C2"/><tableColumns><tableColumn name="Item"/>)"
        R"(<tableColumn name="Net"/><tableColumn name="Gross"><calculatedColumnFormula>B2*2)"
        "</calculatedColumnFormula></tableColumn></tableColumns></table>");
    const auto grown = [&](auto change) {
        auto book = Workbook::Open(file).value();
        change(book.Sheets[0]);
        book.GrowTables().value();
        book.FollowRows().value();
        book.FollowHeadings().value();
        return Workbook::Open(book.Save().value()).value();
    };
    const auto book = grown([](Sheet& sheet) {
        for (int row = 3; row <= 4; row++) {
            sheet.SetValue({row, 1}, "b").value();
            sheet.SetValue({row, 2}, row).value();
        }
        sheet.SetFormula({3, 3}, "[@Net]*2").value();
        sheet.SetValue({5, 1}, "Total").value();
        sheet.SetFormula({5, 2}, "SUM(B2:B4)").value();
    });
    const auto& sheet = book.Sheets[0];
    EXPECT_EQ(sheet.Tables[0].Area, (Area{1, 1, 4, 3}));
    EXPECT_EQ(sheet.Find({3, 3})->Formula->TextAt({3, 3}), "T[[#This Row],[Net]]*2");
    EXPECT_EQ(sheet.Find({4, 3})->Formula->TextAt({4, 3}), "T[[#This Row],[Net]]*2");
    EXPECT_EQ(sheet.Find({4, 3})->Style, 1);
    EXPECT_FALSE(sheet.Find({5, 3}));
    const auto unchanged = grown([](Sheet& sheet) { sheet.SetValue({4, 1}, "a note").value(); });
    EXPECT_EQ(unchanged.Sheets[0].Tables[0].Area.Bottom, 2);
}

TEST(Workbook, ATableTakesInNeitherNotesNorTotals) {
    const std::string
        first = R"(<row><c t="str"><v>Item</v></c><c t="str"><v>Sum</v></c><c t="str"><v>Note</v></c></row>)"
                R"(<row><c t="str"><v>a</v></c><c><v>5</v></c><c t="str"><v>x</v></c></row>)",
        second = R"(<row><c t="str"><v>b</v></c><c><v>6</v></c></row>)";
    const struct {
        bool HasTwo;
        const char *Item, *Sum;  // of the row below
        bool Joins;
    } cases[] = {
        {true, "c", "7", true},
        {true, "Prices exclude VAT.", "", false},
        {true, "", "7", false},
        {true, "Total", "=B2+B3", false},
        {true, "Total", "=SUM(T[Sum])", false},
        {true, "Total", "=SUM(B2:B3)", false},
        {true, "c", "=B3*1.1", true},
        {true, "c", "=B3+E4", true},
        {false, "c", "7", true},
        {false, "Total", "5", false},  // it lacks a note, and adds up the one row
    };
    for (const auto& [hasTwo, item, sum, joins] : cases) {
        const int below = hasTwo ? 4 : 3;
        auto book =
            Workbook::Open(withTable(first + (hasTwo ? second : ""),
                                     fmt::format(R"(<table displayName="T" ref="A1:C{}"><tableColumns>)"
                                                 R"(<tableColumn name="Item"/><tableColumn name="Sum"/>)"
                                                 R"(<tableColumn name="Note"/></tableColumns></table>)",
                                                 below - 1)))
                .value();
        auto& sheet = book.Sheets[0];
        sheet.SetValue({below, 1}, item).value();
        if (*sum == '=')
            sheet.SetFormula({below, 2}, sum + 1).value();
        else if (*sum)
            sheet.SetValue({below, 2}, std::stod(sum)).value();
        const auto told = book.GrowTables().value();
        ASSERT_EQ(told.size(), 1u);
        EXPECT_EQ(sheet.Tables[0].Area.Bottom, below - !joins) << item << sum;
        EXPECT_EQ(told[0].Joined, joins) << item << sum;
        EXPECT_EQ(told[0].LeftOut, !joins) << item << sum;
    }
    // Of a table with one row, too.
    for (const auto& [formula, joins] : {std::pair("A2", false), {"SUM(A2)", false}, {"A2+7", true}}) {
        auto book =
            Workbook::Open(withTable(R"(<row><c t="str"><v>Sum</v></c></row><row><c><v>5</v></c></row>)",
                                     R"(<table displayName="T" ref="A1:A2"><tableColumns>)"
                                     R"(<tableColumn name="Sum"/></tableColumns></table>)"))
                .value();
        book.Sheets[0].SetFormula({3, 1}, formula).value();
        EXPECT_EQ(book.GrowTables().value()[0].Joined, joins) << formula;
    }
}

TEST(Workbook, ARowThatLacksOneEntryJoinsButATypedTotalDoesNot) {
    const auto row = [](auto item, auto note, int net, int tax) {
        return fmt::format(
            R"(<row><c t="str"><v>{}</v></c><c t="str"><v>{}</v></c><c><v>{}</v></c><c><v>{}</v></c></row>)",
            item, note, net, tax);
    };
    const std::string heads = R"(<row><c t="str"><v>A</v></c><c t="str"><v>B</v></c><c t="str"><v>C</v></c>)"
                              R"(<c t="str"><v>D</v></c></row>)";
    for (const bool hasTotals : {false, true})
        for (const auto& [net, joins] : {std::pair(40, true), {30, false}}) {
            auto book =
                Workbook::Open(
                    withTable(
                        heads + row("a", "x", 10, 1) + row("b", "y", 20, 2) +
                            (hasTotals ? row("Total", "", 30, 3) : ""),
                        fmt::format(R"(<table displayName="T" ref="A1:D{}" totalsRowCount="{}">)"
                                    R"(<tableColumns><tableColumn name="A"/><tableColumn name="B"/>)"
                                    R"(<tableColumn name="C"/><tableColumn name="D"/></tableColumns></table>)",
                                    hasTotals ? 4 : 3, int(hasTotals))))
                    .value();
            auto& sheet = book.Sheets[0];
            sheet.SetValue({4, 1}, joins ? "c" : "Total").value();
            sheet.SetValue({4, 2}, "").value();
            sheet.SetValue({4, 3}, net).value();
            sheet.SetValue({4, 4}, 9).value();
            book.GrowTables().value();
            EXPECT_EQ(sheet.Tables[0].Area.Bottom - sheet.Tables[0].TotalRows, joins ? 4 : 3)
                << hasTotals << net;
        }
}

TEST(Workbook, ATableContinuesAFormulaThatAllItsRowsHave) {
    for (const auto& [second, continued] : {std::pair("A3*2", "A4*2"), {"A3*3", ""}}) {
        auto book =
            Workbook::Open(
                withTable(R"(<row><c t="str"><v>Net</v></c><c t="str"><v>Gross</v></c></row>)"
                          R"(<row><c><v>5</v></c><c><f>A2*2</f></c></row>)"
                          R"(<row><c><v>6</v></c><c><f>)" +
                              std::string(second) + "</f></c></row>",
                          R"(<table displayName="T" ref="A1:B3"><tableColumns>)"
                          R"(<tableColumn name="Net"/><tableColumn name="Gross"/></tableColumns></table>)"))
                .value();
        auto& sheet = book.Sheets[0];
        sheet.SetValue({4, 1}, 7).value();
        book.GrowTables().value();
        const auto cell = sheet.Find({4, 2});
        EXPECT_EQ(cell && cell->Formula ? cell->Formula->TextAt({4, 2}) : "", continued);
    }
}

// Else applications take a formula that grows for one that always fills the same cells.
TEST(Workbook, MarksFormulasThatGrow) {
    constexpr auto others =
        R"(<metadata><metadataTypes count="1"><metadataType name="XLRICHVALUE"/></metadataTypes>)"
        R"(<futureMetadata name="XLRICHVALUE"/><cellMetadata count="1"><bk><rc t="1" v="0"/></bk></cellMetadata>)"
        R"(<valueMetadata/></metadata>)";
    for (const bool hasOthers : {false, true}) {
        auto book = Workbook::New().value();
        book.AddSheet("S").value();
        auto bytes = book.Save().value();
        if (hasOthers) {
            auto package = Package::Open(bytes).value();
            package.Put("xl/metadata.xml", others);
            package.Put(
                "xl/_rels/workbook.xml.rels",
                text::ReplaceAll(package.Read("xl/_rels/workbook.xml.rels").value(), "</Rel",
                                 R"(<Relationship Id="m" Type="/sheetMetadata" Target="metadata.xml"/></Rel)"));
            bytes = package.Save().value();
        }
        for (int column = 1; column <= 2; column++) {
            auto opened = Workbook::Open(bytes).value();
            opened.Sheets[0].SetFormula({1, column}, "UNIQUE(D1:D9)").value();
            opened.Sheets[0].Spill({1, column}, {1, column, 2, column});
            bytes = opened.Save().value();
        }
        const auto package = Package::Open(bytes).value();
        const auto sheet = package.Read("xl/worksheets/sheet1.xml").value();
        const auto mark = hasOthers ? "2" : "1";
        EXPECT_THAT(sheet, HasSubstr(fmt::format(
                               R"(<c r="A1" cm="{}"><f t="array" ref="A1:A2">_xlfn.UNIQUE(D1:D9)</f>)", mark)));
        EXPECT_THAT(sheet, HasSubstr(fmt::format(R"(<c r="B1" cm="{}">)", mark)));
        const auto metadata = package.Read("xl/metadata.xml").value();
        EXPECT_THAT(metadata, HasSubstr(fmt::format(R"(<bk><rc t="{}" v="0"/></bk></cellMetadata>)", mark)));
        EXPECT_EQ(text::Split(metadata, R"(Metadata name="XLDAPR")").size(), 2u);
    }
}

TEST(Workbook, StoresFormulasAsFilesKnowThem) {
    EXPECT_EQ(AsStored(R"(ifs(T[@Net sum],T[@[a]:[b]],[@],"[@x]"))"),
              R"(_xlfn.IFS(T[[#This Row],[Net sum]],T[[#This Row],[a]:[b]],[#This Row],"[@x]"))");
    EXPECT_EQ(AsStored("SUM(D2#,'a b'!$D$2#)+#REF!"),
              "SUM(_xlfn.ANCHORARRAY(D2),_xlfn.ANCHORARRAY('a b'!$D$2))+#REF!");
    EXPECT_EQ(AsTyped("SUM(_xlfn.ANCHORARRAY('a b'!$D$2),1)"), "SUM('a b'!$D$2#,1)");
    constexpr auto typed = "LET(x, 1,Y,{1,2},f,LAMBDA(a,a+Rate),f(x)+SUM(y,x),x)+x";
    constexpr auto stored =
        "_xlfn.LET(_xlpm.x, 1,_xlpm.Y,{1,2},_xlpm.f,_xlfn.LAMBDA(_xlpm.a,_xlpm.a+Rate),"
        "_xlpm.f(_xlpm.x)+SUM(_xlpm.y,_xlpm.x),_xlpm.x)+_xlpm.x";
    EXPECT_EQ(AsStored(typed), stored);
    EXPECT_EQ(AsTyped(stored), typed);
    EXPECT_EQ(AsStored(stored), stored);
}

TEST(Workbook, ExpandsNoEntities) {
    std::string entities = R"(<!ENTITY e0 SYSTEM "file:///etc/passwd">)";
    for (int level = 1; level <= 40; level++)
        entities += fmt::format(R"(<!ENTITY e{0} "&e{1};&e{1};">)", level, level - 1);
    const auto book = Workbook::Open(withPart(
        "xl/worksheets/sheet1.xml",
        "<!DOCTYPE worksheet [" + entities +
            R"(]><worksheet><sheetData><row><c t="str"><v>&e40;</v></c></row></sheetData></worksheet>)"));
    EXPECT_EQ(book->Sheets[0].Find({1, 1})->Stored.Plain(), "&e40;");
}

TEST(Workbook, DoesNotBelieveAStatedSize) {
    auto bytes = withRows(std::string(1 << 20, ' '));
    constexpr int sizeBeforeName = 22;  // in the archive's list of parts
    bytes.replace(bytes.rfind("xl/worksheets/sheet1.xml") - sizeBeforeName, 4, std::string("\x10\0\0\0", 4));
    EXPECT_THAT(Workbook::Open(bytes).error().Text(), HasSubstr("is damaged"));
    EXPECT_THAT(Workbook::Open(bytes.substr(0, 500)).error().Text(), HasSubstr("or a damaged one"));
}

TEST(Workbook, RefusesBombs) {
    EXPECT_THAT(
        Workbook::Open(withRows("<row><c><f>" + std::string(1 << 20, '1') + "</f></c></row>")).error().Text(),
        HasSubstr("longer than a cell can be"));
    std::string opening, closing;
    for (int depth = 0; depth < 100'000; depth++) {
        opening += "<a>";
        closing += "</a>";
    }
    EXPECT_THAT(Workbook::Open(withRows(opening + closing)).error().Text(), HasSubstr("nested too deeply"));
    EXPECT_EQ(Workbook::Open(withPart("big", std::string(200 << 20, ' '))).error().Text(),
              "unzip size exceeds the 209715200 bytes limit");
}

}  // namespace
}  // namespace xlsx
