/*
 * Calculates example formulas over a small fixed workbook and checks each outcome against the
 * value written behind " => " in the example file or, where there is none, against what
 * LibreOffice makes of the same workbook. A formula's cell follows from its index in the list of
 * examples, so writing and looking up must walk that list in the same order. The array formulas
 * are also saved and opened again before they are checked. The last test compares no values: it
 * asks that each function of the listed families occurs in some example.
 */
#include "xlsx/calc/functions.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "xlsx/calc/calculator.h"
#include "xlsx/calc/test_office.h"

namespace xlsx {
namespace {

// To the right of columns 1 to 5, which workbookWithCells fills, so that no formula overwrites
// what others read.
constexpr int formulaColumn = 8;

struct example {
    std::string Formula;
    // Empty when the line has no " => "; LibreOffice's result is then the measure.
    std::optional<std::string> ByHand;
};

std::vector<example> examples(const std::string& file = "formulas.txt") {
    const auto table = files::Read(KOVOWENLO_TREE "/xlsx/calc/testdata/" + file).value();
    std::vector<example> all;
    for (const auto line : text::Split(table, "\n")) {
        // Only "#" alone or "# " opens a remark, so that a formula beginning with an error value
        // such as #N/A remains an example.
        if (line.empty() || line == "#" || line.starts_with("# ")) continue;
        const auto parts = text::Cut(line, " => ");
        all.push_back({std::string(parts ? parts->first : line)});
        if (parts) all.back().ByHand = parts->second;
    }
    return all;
}

void fillColumn(Sheet& sheet, int column, std::vector<Value> values) {
    for (int row = 0; const auto& value : values) sheet.SetValue({++row, column}, value).value();
}

// As the first lines of formulas.txt show it.
Workbook workbookWithCells(Calendar calendar = {}) {
    auto book = Workbook::New().value();
    auto& sheet = book.Sheets[book.AddSheet("S").value()];
    fillColumn(sheet, 1, {1, 2, 4, 8});
    fillColumn(sheet, 2, {"apple", "Pear", "fig", "apricot", "a*b"});
    fillColumn(sheet, 3, {"5", 5, true});
    // Row 4 of this column stays blank, between the plain values above and two formulas below, the
    // second of which gives an error.
    sheet.SetFormula({5, 3}, "\"\"").value();
    sheet.SetFormula({6, 3}, "1/0").value();
    fillColumn(sheet, 4, {10, 8, 8, 3, 1});
    for (int row = 0; const auto date : {"2024-01-31", "2024-02-29", "2026-11-01", "2026-12-25"})
        sheet.SetValue({++row, 5}, calendar.Parse(date).value()).value();
    auto& other = book.Sheets[book.AddSheet("Other").value()];
    for (int row = 1; row <= 40; row++) {
        other.SetValue({row, 1}, row * 10).value();
        other.SetValue({row, 2}, "k" + std::to_string(row)).value();
    }
    other.Rows[2].Attributes = R"( hidden="1")";
    return book;
}

// Without results.
std::string workbookOf(const std::vector<example>& examples, Calendar calendar) {
    auto book = workbookWithCells(calendar);
    for (int row = 0; const auto& example : examples)
        book.Sheets[0].SetFormula({++row, formulaColumn}, example.Formula).value();
    // The name Amounts and the date system are written straight into the XML of the saved package.
    auto package = Package::Open(book.Save().value()).value();
    auto main = package.Read("xl/workbook.xml").value();
    // The schema fixes the order of these elements: definedNames has to stand before calcPr, and
    // workbookPr below before bookViews.
    main = text::ReplaceAll(
        main, "<calcPr",
        R"(<definedNames><definedName name="Amounts">S!$A$1:$A$4</definedName></definedNames><calcPr)");
    if (calendar.From1904) main.insert(main.find("<bookViews"), R"(<workbookPr date1904="1"/>)");
    package.Put("xl/workbook.xml", main);
    return package.Save().value();
}

// The tolerance is relative: 200 may be off by 2e-7, while an expected 0 must be met exactly.
// Whatever isn't a pair of numbers must agree in both type and text.
void expectAlike(const Value& ours, const Value& theirs) {
    if (ours.IsNumber() && theirs.IsNumber())
        EXPECT_NEAR(ours.Number(), theirs.Number(), std::abs(theirs.Number()) * 1e-9);
    else if (ours.IsBool() && theirs.IsNumber())  // it has no truth values, only a format for 0 and 1
        EXPECT_EQ(ours.Bool(), theirs.Number());
    else
        EXPECT_EQ(std::pair(int(ours.Type()), ours.Plain()), std::pair(int(theirs.Type()), theirs.Plain()));
}

TEST(Functions, CalculateAsLibreOfficeDoes) {
    const auto all = examples();
    // The order matters: from1904 serves as the index below, false for the first file and true for
    // the second.
    const std::vector files{workbookOf(all, {}), workbookOf(all, {.From1904 = true})};
    auto theirs = test::ThroughLibreOffice(files);
    for (const bool from1904 : {false, true}) {
        const auto ours = Workbook::Open(files[from1904]).value();
        ASSERT_EQ(theirs[from1904].Calendar.From1904, from1904);
        base::Context ctx;
        EXPECT_EQ(theirs[from1904].Results, Results::Unproven);  // they don't seem to contradict themselves
        Calculator calculator(ctx, ours, Recalculate::All);
        // The row is raised before each use, so the first example is looked up in row 1, where
        // workbookOf put it.
        for (Position at{0, formulaColumn}; const auto& [formula, byHand] : all) {
            at.Row++;
            SCOPED_TRACE(formula + (from1904 ? " from 1904" : ""));
            const auto result = calculator.Compute({0, at});
            if (!result)
                ADD_FAILURE() << result.error().Text();
            else if (byHand)
                EXPECT_EQ(result->Plain(), *byHand);
            else
                expectAlike(*result, theirs[from1904].Sheets[0].Find(at)->Stored);
        }
    }
}

TEST(ArrayFormulas, AreStoredAsWhatTheyAreWhenTyped) {
    constexpr int apart = 4;  // columns, so that each has room
    const auto all = examples("array_formulas.txt");
    auto book = workbookWithCells();
    auto& sheet = book.Sheets[0];
    // The example with index 2 stands in column 8 + 2 * 4 = 16. A result wider than four columns
    // would run into the next formula.
    const auto placeOf = [&](std::size_t index) { return Position{1, formulaColumn + int(index) * apart}; };
    for (std::size_t at = 0; at < all.size(); at++) sheet.SetFormula(placeOf(at), all[at].Formula).value();
    base::Context ctx;
    Calculate(ctx, book, Recalculate::All);
    // Read back from the saved bytes, so it keeps its results when those of the book are cleared
    // below.
    const auto ours = Workbook::Open(book.Save().value()).value();
    // Now without results, so that it calculates them.
    for (const auto& [at, cell] : sheet.Cells())
        if (cell->Formula || sheet.Filled.contains(at)) sheet.SetResult(at, {});
    const auto theirs = test::ThroughLibreOffice({book.Save().value()});
    for (std::size_t index = 0; index < all.size(); index++) {
        SCOPED_TRACE(all[index].Formula);
        const auto& formula = *ours.Sheets[0].Find(placeOf(index))->Formula;
        const auto [row, column] = placeOf(index);
        // A formula that fills no area is checked as an area of one cell.
        const auto area = formula.Fills.value_or(Area{row, column, row, column});
        std::string shown;
        // Builds the text as an array constant is written, with "," between columns and ";"
        // between rows: 1 and 2 above 3 and 4 give "1,2;3,4".
        for (Position at{area.Top, area.Left}; at.Row <= area.Bottom; at = {at.Row + 1, area.Left})
            for (; at.Column <= area.Right; at.Column++) {
                const auto& value = ours.Sheets[0].Find(at)->Stored;
                shown += (at == placeOf(index) ? "" : at.Column == area.Left ? ";" : ",") + value.Plain();
                if (!all[index].ByHand) expectAlike(value, theirs[0].Sheets[0].Find(at)->Stored);
            }
        // Without a value by hand this compares the text with itself; the cells have then been
        // checked one by one in the loop.
        EXPECT_EQ(shown, all[index].ByHand.value_or(shown));
    }
}

TEST(Functions, EachHasAnExample) {
    // Holds the names as the tokens have them; they must equal the functions' own names letter for
    // letter.
    std::set<std::string> used;
    for (const auto* file : {"formulas.txt", "array_formulas.txt"})
        for (const auto& example : examples(file))
            for (const auto& token : Tokenize(example.Formula))
                if (token.Is == Token::Kind::Function) used.emplace(token.Body);
    // A new family has to be added here, else its functions go unchecked.
    for (const auto family :
         {ArrayFunctions(), ConditionalFunctions(), DateFunctions(), FinanceFunctions(), LogicFunctions(),
          LookupFunctions(), MathFunctions(), StatisticsFunctions(), TextFunctions()})
        for (const auto& function : family)
            EXPECT_TRUE(used.contains(std::string(function.Name))) << function.Name;
}

}  // namespace
}  // namespace xlsx
