// The commonest errands with a list: add a row, sort it, add a total. Each with the real tool; what the
// formulas then give is compared with LibreOffice.
#include <fmt/format.h>
#include <gmock/gmock.h>

#include "assistant/tools/args/test_workspace.h"
#include "assistant/tools/office/spreadsheet.h"
#include "base/text.h"
#include "xlsx/calc/test_office.h"

namespace tools {
namespace {

using testing::HasSubstr;
using testing::Not;

struct list {
    std::string_view Sheets;  // as they are written at first
    // An Excel table over cells of the first one; empty: there is none. Its last row may hold totals.
    std::string_view Table{}, Area{};
    bool HasTotals = false;
};

std::string withTable(const std::string& workbook, const list& made) {
    const auto& [sheets, name, area, hasTotals] = made;
    auto package = xlsx::Package::Open(workbook).value();
    const auto corners = xlsx::ParseArea(area).value();
    const auto book = xlsx::Workbook::Open(workbook).value();
    std::string columns;
    for (int column = corners.Left; column <= corners.Right; column++) {
        const auto heading = book.Sheets[0].Find({corners.Top, column})->Stored.Text();
        const auto last = book.Sheets[0].Find({corners.Bottom, column});
        columns += fmt::format(R"(<tableColumn id="{}" name="{}"{}/>)", column, heading,
                               !hasTotals || !last ? ""
                               : last->Formula     ? R"( totalsRowFunction="sum")"
                                                   : R"( totalsRowLabel="Total")");
    }
    package.Put("xl/worksheets/_rels/sheet1.xml.rels",
                R"(<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships">)"
                R"(<Relationship Id="t" Type="http://schemas.openxmlformats.org/officeDocument/2006/)"
                R"(relationships/table" Target="../tables/table1.xml"/></Relationships>)");
    package.Put(
        "xl/tables/table1.xml",
        fmt::format(R"(<table xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main" id="1" )"
                    R"(name="{0}" displayName="{0}" ref="{1}" totalsRowCount="{2}">)"
                    R"(<autoFilter ref="{3}"/><tableColumns count="{4}">{5}</tableColumns></table>)",
                    name, area, int(hasTotals),
                    xlsx::AreaName({corners.Top, corners.Left, corners.Bottom - hasTotals, corners.Right}),
                    corners.Width(), columns));
    const std::string types = "[Content_Types].xml", sheet = "xl/worksheets/sheet1.xml";
    package.Put(types,
                text::ReplaceAll(package.Read(types).value(), "</Types>",
                                 R"(<Override PartName="/xl/tables/table1.xml" ContentType="application/)"
                                 R"(vnd.openxmlformats-officedocument.spreadsheetml.table+xml"/></Types>)"));
    package.Put(sheet, text::ReplaceAll(
                           package.Read(sheet).value(), "</worksheet>",
                           R"(<tableParts count="1"><tablePart xmlns:r="http://schemas.openxmlformats.)"
                           R"(org/officeDocument/2006/relationships" r:id="t"/></tableParts></worksheet>)"));
    return package.Save().value();
}

const list costs{R"~([{"name":"Costs","rows":[["Date","Item","Net","Gross"],["2026-03-01","Paint",40,"=C2*1.2"],
    ["2026-03-02","Brush",60,"=C3*1.2"],["Total","","=SUBTOTAL(109,Costs[Net])","=SUM(D2:D3)"]]},
    {"name":"Year","rows":[["=Costs!C4","=SUM(Costs!C2:C3)","=SUM(Costs[Net])"]]}])~",
                 "Costs", "A1:D4", true};
const list costsAndNote{R"~({"name":"Costs","rows":[["Date","Item","Net"],["2026-03-01","Paint",40],
    ["2026-03-02","Brush",60],["Total","","=SUM(C2:C3)"],["Prices exclude VAT."]]})~",
                        "Costs", "A1:C4", true};
const list invoices{R"~({"name":"S","rows":[["No.","Customer","Amount","Paid on","","Open","All","Count"],
    [1,"Weber",100,"2026-03-01","","=SUMIFS(Invoices[Amount],Invoices[Paid on],\"\")","=SUM(Invoices[Amount])",
     "=ROWS(Invoices[Paid on])"],
    [2,"Ahmed",200,"2026-03-05"],[3,"Li",50,"2026-03-09"]]})~",
                    "Invoices", "A1:D4"};
const list taxed{R"~({"name":"S","rows":[["Item","Net","Tax","Gross"],["a",100,"=B2*0.2","=B2+C2"],
    ["b",60,"=B3*0.2","=B3+C3"],["Total","=SUM(B2:B3)","=SUM(C2:C3)","=$B$4+C4"]]})~",
                 "Taxed", "A1:D4", true};
const list budget{R"~({"name":"S","rows":[["House","Customer","Amount","Paid on","","Left"],
    [1,"Weber",100,"2026-03-01"],[2,"Ahmed",60,"2026-03-05"],["Total","","=SUM(C2:C3)","","","=500-C4"]]})~",
                  "Budget", "A1:D4", true};
const list halves{R"~({"name":"S","rows":[["Who","Sum","","Half"],["a",10,"","=B2/2"],["b",20,"","=B3/2"],
    ["c",30,"","=B4/2"]]})~"};
const list rest{R"~({"name":"S","rows":[["Who","Sum","","Left"],["a",100],["b",60],
    ["Total","=SUM(B2:B3)","","=500-B4"]]})~"};
const list members{R"~({"name":"S","rows":[["Name","Fee","","=SUM(B2:B4)"],["a",10],["b",20],["Tax",7]]})~"};
const list balance{R"~({"name":"S","rows":[["What","In","Out","","=SUM(C2:C4)"],["start",100],["rent","",60],
    ["pay",500]]})~"};
const list exported{R"~({"name":"S","rows":[["Art.","Sum"],["'7.5",300],["'7.5","'125.50"],["c",80]]})~"};

TEST(Lists, AddUpAfterEachErrand) {
    const struct {
        std::string_view Errand;
        const list& Of;
        std::string_view Edit;
        std::vector<const char*> Says, Leaves{};
    } scenes[] = {
        {"a row over the totals, and the totals again",
         costs,
         R"~("start":"A4","rows":[["2026-03-05","Tape",40],["Total","","=SUM(C2:C4)","=SUM(D2:D4)"]])~",
         {"| 4 | 2026-03-05 | Tape | 40 | 48 |\n| 5 | Total | | 140 | 168 |", "Year!A1 =Costs!C4 (now in C5)",
          "leave them out: Year!B1 =SUM(Costs!C2:C3)", "Now part of the table Costs"}},
        {"a row over the totals",
         costs,
         R"~("start":"A4","rows":[["2026-03-05","Tape",40]])~",
         {"| 4 | 2026-03-05 | Tape | 40 | 48 |\n| 5 | Total | | 140 | 168 |", "Year!A1 =Costs!C4 (now in C5)"}},
        {"a row over totals that add up each other",
         taxed,
         R"~("start":"A4","rows":[["c",10]])~",
         {"| 4 | c | 10 | 2 | 12 |\n| 5 | Total | 170 | 34 | 204 |"}},
        {"an entry over the totals that holds a word where the others have dates",
         budget,
         R"~("start":"A4","rows":[[4,"Novak",30,"open"],[5,"Kim",10,"2026-04-01"]])~",
         {"| 6 | Total | | 200 | |", "whose row has moved: S!F4 =500-C4 (now in C6)"}},
        {"… or where they have numbers",
         budget,
         R"~("start":"A4","rows":[["7b","Novak",30]])~",
         {"| 5 | Total | | 190 | |", "whose row has moved: S!F4 =500-C4 (now in C5)"}},
        {"totals that are typed over",
         budget,
         R"~("start":"A4","rows":[["Total","2 customers",165,"all"]])~",
         {"| 4 | Total | 2 customers | 165 | all |"},
         {"table Budget"}},
        {"words beside the totals",
         budget,
         R"~("cells":{"B4":"2 customers","D4":"all"})~",
         {"| 4 | Total | 2 customers | 160 | all |"},
         {"table Budget"}},
        {"other formulas in the totals",
         taxed,
         R"~("cells":{"C4":"=B4*0.2","D4":"=B4+C4"})~",
         {"| 4 | Total | 160 | 32 | 192 |"},
         {"table Taxed"}},
        {"an entry that begins beside the word of the totals",
         budget,
         R"~("start":"B4","rows":[["Novak",30,"open"]])~",
         {"| 4 | | Novak | 30 | open |", "| 5 | Total | | 190 | |"}},
        {"another name for the totals",
         budget,
         R"~("cells":{"A4":"Sum"})~",
         {"| 4 | Sum | | 160 |"},
         {"table Budget"}},
        {"a total that moves away from what is reckoned beside it",
         rest,
         R"~("start":"A4","rows":[["c",30],["Total","=SUM(B2:B4)"]])~",
         {"whose row has moved: S!D4 =500-B4 (now in B5)"}},
        {"another order beside a column that each row calculates",
         halves,
         R"~("start":"A2","rows":[["c",30],["a",10],["b",20]])~",
         {"| 2 | c | 30 | | 15 |"},
         {"row has moved"}},
        {"a row in the middle",
         costs,
         R"~("start":"A3","rows":[["2026-03-02","Bolt",7],["2026-03-02","Brush",60]])~",
         {"| 4 | 2026-03-02 | Brush | 60 | 72 |\n| 5 | Total | | 107 | 128.4 |"}},
        {"a row taken out",
         costs,
         R"~("start":"A3","rows":[["Total","","=SUM(C2:C2)","=SUM(D2:D2)"],["","","",""]])~",
         {"| 3 | Total | | 40 | 48 |", "Year!C1 = 40"},
         {"table Costs"}},
        {"another kind of total",
         costs,
         R"~("cells":{"A4":"Mean","C4":"=AVERAGE(C2:C3)"})~",
         {"| 4 | Mean | | 50 | 120 |"},
         {"table Costs"}},
        {"a note below the totals leaves no room",
         costsAndNote,
         R"~("start":"A4","rows":[["2026-03-05","Tape",40]])~",
         {"error: sheet \"Costs\": row 4 holds the totals of the table Costs", "row 5 is not empty"}},
        {"… unless it is written anew",
         costsAndNote,
         R"~("start":"A4","rows":[["2026-03-05","Tape",40],["Total","","=SUM(C2:C4)"],["Prices exclude VAT."]])~",
         {"| 5 | Total | | 140 |\n| 6 | Prices exclude VAT. | | |"}},
        {"an unpaid invoice, and the next one",
         invoices,
         R"~("start":"A5","rows":[[4,"Novak",450],[5,"Kim",10,"2026-04-01"]])~",
         {"| 2 | 1 | Weber | 100 | 2026-03-01 | | 450 | 810 |", "what adds it up: rows 5 to 6."}},
        {"an amount that happens to equal the sum",
         invoices,
         R"~("start":"A5","rows":[[4,"Novak",350]])~",
         {"| 350 | 700 | 4 |", "Now part of the table Invoices"}},
        {"a typed total",
         invoices,
         R"~("start":"A5","rows":[["","Total",350],[4,"Novak",450]])~",
         {"| 0 | 350 |", "Not part of the table Invoices, nor of what adds it up: rows 5 to 6."}},
        {"a second list",
         invoices,
         R"~("start":"A5","rows":[["Item","Shop","Price"],["x","y",5]])~",
         {"| 0 | 350 |", "Not part of the table Invoices"}},
        {"an invoice further down",
         invoices,
         R"~("start":"A7","rows":[[4,"Novak",450]])~",
         {"| 0 | 350 |", "Not part of the table Invoices, nor of what adds it up: row 7."}},
        {"a total below an empty row",
         invoices,
         R"~("start":"A6","rows":[["","Total","=SUM(C2:C4)"]])~",
         {"| Total | 350 |"},
         {"table Invoices"}},
        {"a new member below a sum",
         members,
         R"~("start":"A5","rows":[["c",5]])~",
         {"leave them out: S!D1 =SUM(B2:B4). Extend"}},
        {"an expense below an income",
         balance,
         R"~("start":"A5","rows":[["food","",40]])~",
         {"| 60 |", "leave them out: S!E1 =SUM(C2:C4). Extend"}},
        {"another tax rate",
         members,
         R"~("cells":{"B4":19,"D1":"=SUM(B2:B3)"})~",
         {"| 30 |"},
         {"leave them out"}},
        {"a total over an export",
         exported,
         R"~("cells":{"B5":"=SUM(B2:B4)"})~",
         {"| 5 | | 380 |", "Stored as text, which totals leave out: S!B3 (125.50)."}},
        {"a total of one kind",
         exported,
         R"~("cells":{"B5":"=SUMIF(A2:A4,\"c\",B2:B4)"})~",
         {"| 5 | | 80 |", "Stored as text, which totals leave out: S!B3 (125.50)."}},
    };
    std::vector<std::string> saved;
    for (const auto& scene : scenes) {
        SCOPED_TRACE(scene.Errand);
        test::Workspace folder;
        const auto call = [&](std::string_view action, std::string_view sheets) {
            return folder.Call(*NewSpreadsheetTool(),
                               fmt::format(R"({{"action":"{}","path":"b.xlsx","sheets":{}}})", action, sheets));
        };
        call("write", scene.Of.Sheets);
        if (!scene.Of.Table.empty()) folder.Write("b.xlsx", withTable(folder.Read("b.xlsx"), scene.Of));
        const auto reply = call("edit", fmt::format("{{{}}}", scene.Edit));
        for (const auto text : scene.Says) EXPECT_THAT(reply, HasSubstr(text));
        for (const auto text : scene.Leaves) EXPECT_THAT(reply, Not(HasSubstr(text)));
        if (!reply.starts_with("error")) saved.push_back(folder.Read("b.xlsx"));
    }
    EXPECT_THAT(test::DifferencesToLibreOffice(saved), testing::IsEmpty());
}

}  // namespace
}  // namespace tools
