#include "assistant/tools/office/spreadsheet.h"

#include <fmt/format.h>

#include "assistant/tools/args/arguments.h"
#include "assistant/tools/args/change_lock.h"
#include "assistant/tools/args/writes_inside.h"
#include "assistant/tools/formats/workbook_text.h"
#include "assistant/tools/office/sheet_arguments.h"
#include "base/text_forms.h"
#include "xlsx/calc/open.h"
#include "xlsx/calc/references.h"

namespace tools {
namespace {

constexpr std::size_t maxProblemLines = 20, maxShownRunes = 40;
constexpr std::chrono::seconds computingTime{60};

struct draft {
    xlsx::Workbook Book;
    std::vector<int> Touched{};
    std::set<int> Created{};
    std::vector<xlsx::Place> NumberLike{};  // cells whose text only looks like a number
    std::vector<xlsx::RowsBelow> Below{};   // tables

    base::Result<int> Add(const std::string& name) {
        const int index = TRY(Book.AddSheet(name), "sheet " + text::Quote(name));
        Created.insert(index);
        return index;
    }

    base::Result<> Apply(int index, bool created, const SheetArgs& args) {
        auto& sheet = Book.Sheets[index];
        for (const auto at : TRY(ApplySheet(Book, sheet, created, args)))
            if (sheet.Find(at)->Stored.IsText()) NumberLike.push_back({index, at});
        return {};
    }
};

base::Result<draft> writeSpreadsheet(std::string_view path, const std::vector<SheetArgs>& sheets) {
    const auto extension = files::Extension(path);
    if (!text::EqualFold(extension, ".xlsx"))
        return base::Error(
            fmt::format("write makes .xlsx workbooks; name the file {}.xlsx (for a .csv, use the write tool)",
                        path.substr(0, path.size() - extension.size())));
    draft made{TRY(xlsx::Workbook::New())};
    for (const auto& sheet : sheets) {
        std::string name(text::Trim(sheet.Name));
        if (name.empty()) name = fmt::format("Sheet{}", made.Touched.size() + 1);
        if (made.Book.FindSheet(name))
            return base::Error(
                fmt::format("two sheets are named {}; each sheet needs its own name", text::Quote(name)));
        made.Touched.push_back(TRY(made.Add(name)));
    }
    for (const int index : made.Touched) TRY(made.Apply(index, true, sheets[index]));
    return made;
}

base::Result<draft> editSpreadsheet(base::Context& ctx, const std::string& workingDir, std::string_view path,
                                    const std::vector<SheetArgs>& sheets) {
    if (const auto relative = CleanWorkspacePath(workingDir, path))
        if (const auto info = StatWithinWorkspace(workingDir, *relative);
            !info && info.error().Is(base::ErrNotExist))
            return base::Error(fmt::format("{} does not exist; create it with action write", path));
    auto bytes = TRY(ReadWorkbookFile(workingDir, path, Reach::Workspace));
    base::Context computing(ctx, computingTime);
    draft changed{TRY(xlsx::OpenWorkbook(computing, std::move(bytes)), path)};
    auto& book = changed.Book;
    // What a script left out: else nobody could tell which of them change.
    xlsx::Calculate(computing, book, xlsx::Recalculate::Missing);
    for (const auto& sheet : sheets) {
        const std::string name(text::Trim(sheet.Name));
        const auto known =
            name.empty() && !book.Sheets.empty() ? std::optional(book.ActiveSheet) : book.FindSheet(name);
        const int index = known ? *known : TRY(changed.Add(name));
        TRY(changed.Apply(index, !known, sheet));
        if (std::ranges::count(changed.Touched, index) == 0) changed.Touched.push_back(index);
    }
    changed.Below = TRY(book.GrowTables());
    TRY(book.FollowHeadings());
    return changed;
}

std::string formulas(std::size_t count) {
    return fmt::format("{} {}", count, count == 1 ? "formula" : "formulas");
}

std::string problemList(const std::vector<xlsx::FormulaProblem>& problems, std::string_view what) {
    if (problems.empty()) return "";
    auto out = fmt::format("\n\n{} {}:", formulas(problems.size()), what);
    for (const auto& problem : problems | std::views::take(maxProblemLines)) out += "\n- " + problem.Text();
    if (problems.size() > maxProblemLines)
        out += fmt::format("\n… and {} more", problems.size() - maxProblemLines);
    return out;
}

std::string verdict(const xlsx::Calculation& done) {
    if (done.Formulas == 0) return "";
    std::vector<xlsx::FormulaProblem> old, excels, own;
    for (const auto& problem : done.Problems)
        (problem.IsOld ? old : problem.IsExcels ? excels : own).push_back(problem);
    auto out = problemList(own, "did not compute cleanly — fix these") +
               problemList(excels, "can only be computed by Excel, which does so on opening — nothing to fix");
    if (done.Problems.empty())
        out =
            " Every formula computed without an error; each stores its result, so the totals show in any app.";
    else if (own.empty() && excels.empty())
        out = " What this call changed computed without an error.";
    if (!old.empty())
        out += fmt::format("\n\n{} had an error before, such as {}!{}: left as {}.", formulas(old.size()),
                           old[0].Sheet, old[0].Ref, old.size() == 1 ? "it was" : "they were");
    if (!done.Youngest.empty())
        out += fmt::format(
            "\n\nExcel before 2021 and LibreOffice before 24.8 don't know {} and show #NAME? in its place.",
            text::Join({done.Youngest.begin(), done.Youngest.end()}, ", "));
    return out;
}

std::string listed(std::vector<std::string> cells) {
    const auto more = cells.size() > maxProblemLines ? cells.size() - maxProblemLines : 0;
    cells.resize(cells.size() - more);
    return text::Join(cells, ", ") + (more ? fmt::format(" and {} more", more) : "");
}

std::vector<xlsx::Range> cellsInTotals(const xlsx::Workbook& book, bool onlyOfEdited = false) {
    constexpr std::string_view totals[] = {"AVERAGE", "MAX", "MIN", "SUBTOTAL", "SUM"};
    std::vector<xlsx::Range> all;
    for (int sheet = 0; sheet < std::ssize(book.Sheets); sheet++) {
        const auto& edited = book.Sheets[sheet].Edited;
        const std::set<xlsx::Position> set(edited.begin(), edited.end());
        for (const auto& [at, cell] : book.Sheets[sheet].Cells()) {
            if (!cell->Formula || (onlyOfEdited && !set.contains(at))) continue;
            const auto formula = cell->Formula->TextAt(at);
            bool isTotal = false;
            for (const auto& token : TokensRead(formula, xlsx::Reads::Surely)) {
                if (token.Is == xlsx::Token::Kind::Function)
                    isTotal = text::IsOneOf(xlsx::FunctionName(token.Body), totals);
                else if (isTotal)
                    std::ranges::copy(CellsRead(book, token, {sheet, at}).Ranges, std::back_inserter(all));
            }
        }
    }
    return all;
}

// Exports hold some numbers as text, and the tables that are shown here don't tell which.
void addOldTexts(const xlsx::Workbook& book, std::vector<xlsx::Place>& cells) {
    std::set<xlsx::Place> all(cells.begin(), cells.end());
    for (const auto& [index, area] : cellsInTotals(book, true)) {
        std::vector<xlsx::Place> texts;
        bool hasNumbers = false;  // else the total is 0, which is seen
        const auto& columns = book.Sheets[index].Columns;
        for (auto column = columns.lower_bound(area.Left);
             column != columns.end() && column->first <= area.Right; column++)
            for (auto cell = column->second.lower_bound(area.Top);
                 cell != column->second.end() && cell->first <= area.Bottom; cell++) {
                const auto& value = cell->second.Stored;
                hasNumbers = hasNumbers || value.IsNumber();
                const bool isHeading = cell == column->second.begin();  // "2025"
                if (!isHeading && !cell->second.Formula && value.IsText() &&
                    value.Text().find_first_not_of("-+0123456789., ") == std::string::npos &&
                    xlsx::NumberIn(value.Text(), book.Calendar))
                    texts.push_back({index, {cell->first, column->first}});
            }
        if (hasNumbers) all.insert(texts.begin(), texts.end());
    }
    cells.assign(all.begin(), all.end());
}

// The person would believe a total that leaves some of its numbers out. But article numbers and the like are
// texts on purpose.
std::string numbersAsText(const xlsx::Workbook& book, const std::vector<xlsx::Place>& cells) {
    std::optional<std::vector<xlsx::Range>> totals;
    std::vector<std::string> leftOut;
    for (const auto& [index, at] : cells) {
        const auto& sheet = book.Sheets[index];
        if (book.Styles.FormatAt(sheet.StyleAt(at)).IsText()) {
            if (!totals) totals = cellsInTotals(book);
            if (std::ranges::none_of(*totals, [&](const xlsx::Range& range) {
                    return range.Sheet == index && range.Area.Holds(at);
                }))
                continue;
        }
        leftOut.push_back(fmt::format("{}!{} ({})", sheet.Name, CellName(at), sheet.Find(at)->Stored.Text()));
    }
    if (leftOut.empty()) return "";
    return fmt::format(
        "\n\nStored as text, which totals leave out: {}. Write them as plain numbers, with a number format.",
        listed(std::move(leftOut)));
}

// Sums, counts and means over a table change with its rows.
std::string tableRows(const std::vector<xlsx::RowsBelow>& tables) {
    const auto rows = [](int first, int count) {
        return count == 1 ? fmt::format("row {}", first)
                          : fmt::format("rows {} to {}", first, first + count - 1);
    };
    std::string out;
    for (const auto& [table, first, joined, leftOut, hasTotals] : tables) {
        if (joined > 0)
            out += fmt::format(
                "\n\nNow part of the table {}, and of what adds it up: {}. "
                "A total or a note belongs below an empty row.",
                table, rows(first, joined));
        if (leftOut > 0)
            out += fmt::format("\n\nNot part of the table {}, though right below it: {}. {}", table,
                               rows(first + joined, leftOut),
                               hasTotals ? "It ends with its row of totals, and takes in no rows below that."
                                         : "It takes in rows that are set whole, with all that its other rows "
                                           "have, and no totals.");
    }
    return out;
}

using changedCells = std::map<int, std::set<xlsx::Position>>;  // by sheet

// Totals that end right above the rows that were set: the person would believe them.
std::string endAbove(const xlsx::Workbook& book, const changedCells& changed, const std::set<int>& created) {
    constexpr std::string_view totals[] = {"AVERAGE", "AVERAGEIF", "AVERAGEIFS", "COUNT",     "COUNTA",
                                           "COUNTIF", "COUNTIFS",  "MAX",        "MIN",       "SUBTOTAL",
                                           "SUM",     "SUMIF",     "SUMIFS",     "SUMPRODUCT"};
    const auto isNew = [&](int sheet, xlsx::Position at) {
        const auto cells = changed.find(sheet);
        if (cells == changed.end() || !cells->second.contains(at) || created.contains(sheet)) return false;
        // "Tax", whose rate is another now, was there before.
        const xlsx::Position beside{at.Row, at.Column - 1};
        const auto cell = book.Sheets[sheet].Find(at), label = book.Sheets[sheet].Find(beside);
        return cell && !cell->Formula && !cell->IsEmpty() &&
               (!label || label->IsEmpty() || cells->second.contains(beside));
    };
    std::vector<std::string> found;
    for (int sheet = 0; sheet < std::ssize(book.Sheets); sheet++)
        for (const auto& [at, cell] : book.Sheets[sheet].Cells()) {
            if (!cell->Formula) continue;
            const auto formula = cell->Formula->TextAt(at);
            bool isTotal = false, isShort = false;
            for (const auto& token : TokensRead(formula, xlsx::Reads::Surely)) {
                if (token.Is == xlsx::Token::Kind::Function)
                    isTotal = isTotal || text::IsOneOf(xlsx::FunctionName(token.Body), totals);
                else if (isTotal)
                    for (const auto& [on, area] : CellsRead(book, token, {sheet, at}).Ranges) {
                        const bool isRunning = on == sheet && at.Row <= area.Bottom;
                        isShort = isShort || (area.Height() > 1 && area.Width() == 1 && !isRunning &&
                                              isNew(on, {area.Bottom + 1, area.Left}));
                    }
            }
            if (isShort)
                found.push_back(fmt::format("{}!{} ={}", book.Sheets[sheet].Name, CellName(at), formula));
        }
    return found.empty() ? ""
                         : "\n\nThese end above the rows that you have set, and leave them out: " +
                               listed(std::move(found)) + ". Extend them where the rows belong to them.";
}

// The reply shows only the edited sheets. Where a total has moved down a row, an overview elsewhere now reads
// what stands in its old place.
std::string changedElsewhere(const xlsx::Workbook& book, const xlsx::Calculation& done,
                             const changedCells& shown) {
    std::vector<std::string> results;
    for (const auto& [index, at] : done.Computed) {
        const auto& sheet = book.Sheets[index];
        const auto cell = shown.contains(index) ? nullptr : sheet.Find(at);
        if (!cell) continue;
        results.push_back(fmt::format("{}!{} = {}", sheet.Name, xlsx::CellName(at),
                                      text::Fit(book.Shown(cell->Stored, cell->Style), maxShownRunes)));
    }
    return results.empty() ? ""
                           : "\n\nResults that changed in other sheets: " + listed(std::move(results)) + ".";
}

// What the applications show otherwise than the reply does.
std::string unseen(const xlsx::Workbook& book, const changedCells& changed) {
    std::vector<std::string> negative, covered, notes;
    for (const auto& [index, cells] : changed) {
        const auto& sheet = book.Sheets[index];
        for (const auto at : cells) {
            const auto cell = sheet.Find(at);
            const auto name = [&] { return fmt::format("{}!{}", sheet.Name, xlsx::CellName(at)); };
            if (const auto note = sheet.Notes.find(at); note != sheet.Notes.end() && (!cell || !cell->Formula))
                notes.push_back(name() + " " +
                                text::Quote(text::Fit(text::OneLine(note->second), maxShownRunes)));
            if (!cell || cell->IsEmpty()) continue;
            if (cell->Stored.IsNumber() && cell->Stored.Number() < 0 && !book.Calendar.From1904) {
                const auto shows = book.Styles.FormatAt(cell->Style).Shows();
                if (shows.Day || shows.Hour) negative.push_back(name());
            }
            if (std::ranges::any_of(sheet.Merges, [&](const auto& area) {
                    return area.Holds(at) && at != xlsx::Position{area.Top, area.Left};
                }))
                covered.push_back(name());
        }
    }
    std::string out;
    if (!negative.empty())
        out += fmt::format(
            "\n\nNegative times, which Excel shows as ####: {}. Past midnight, =MOD(end-start,1) "
            "gives the hours.",
            listed(std::move(negative)));
    if (!notes.empty())
        out += fmt::format("\n\nNotes hang on their cells, whatever stands there now: {}.",
                           listed(std::move(notes)));
    if (!covered.empty())
        out += fmt::format("\n\nHidden behind merged cells, though totals count them: {}.",
                           listed(std::move(covered)));
    return out;
}

base::Result<std::string> saveAndDescribe(base::Context& ctx, const std::string& workingDir,
                                          std::string_view path, draft made, std::string_view verb,
                                          const FileThen& then) {
    made.Book.Path = path.starts_with('/') ? std::string(path) : files::Join(workingDir, path);
    TRY(FormatFormulas(made.Book, made.Touched));
    base::Context computing(ctx, computingTime);
    const auto done = xlsx::Calculate(computing, made.Book, xlsx::Recalculate::All);
    for (const int index : made.Created) FitColumns(made.Book, made.Book.Sheets[index]);
    auto bytes = TRY(made.Book.Save(), fmt::format("could not save {}", path));
    TRY(ctx.Check());
    TRY(WriteFileAtomic(workingDir, path, bytes, then));

    changedCells changed;
    for (const int index : made.Touched) {
        const auto& edited = made.Book.Sheets[index].Edited;
        changed[index].insert(edited.begin(), edited.end());
    }
    for (const auto& place : done.Computed)
        if (const auto cells = changed.find(place.Sheet); cells != changed.end())
            cells->second.insert(place.At);
    addOldTexts(made.Book, made.NumberLike);
    const auto asText = done.Formulas > 0 ? numbersAsText(made.Book, made.NumberLike) : "";
    const auto elsewhere =
        changedElsewhere(made.Book, done, changed) + endAbove(made.Book, changed, made.Created);
    made.Book.Sheets.clear();  // one copy in memory is enough
    const auto saved =
        TRY(xlsx::Workbook::Open(std::move(bytes)), fmt::format("{} was saved but cannot be read back", path));
    auto out = fmt::format("{} {}: {}, {}.{}{}{}{}{}\n\nAs the person sees it:\n", verb, path, SheetList(saved),
                           formulas(done.Formulas), verdict(done), elsewhere, tableRows(made.Below), asText,
                           unseen(saved, changed) + OldPivots(saved));
    for (const int index : made.Touched)
        out += "\n" + RenderSheet(saved, index,
                                  {.Around = made.Created.contains(index)
                                                 ? std::vector<xlsx::Position>()
                                                 : std::vector(changed[index].begin(), changed[index].end())});
    out.pop_back();
    return out + NoteIfOpenElsewhere(workingDir, std::string(path));
}

sdk::ToolProperty sheetSchema() {
    using namespace schema;
    sdk::ToolProperty cell;
    cell.Type = {"string", "number", "boolean", "null"};
    return Object(
        "", {"name"},
        {
            {"name", String("The sheet's tab name (31 characters at most, none of : \\ / ? * [ ]).")},
            {"rows",
             Array(R"(The sheet's rows from start (default A1), each a list of cells: )"
                   R"([["Category", "Budget", "Actual", "Difference"], ["Rent", 1500, 1500, "=C2-B2"]]. )"
                   "null leaves a cell as it is, \"\" empties it.",
                   Array("", cell))},
            {"start", String("The cell rows begins at, e.g. A3. Default A1.")},
            {"cells", Object(R"~(Single cells to set, by reference: {"B14": "=SUM(B2:B13)", "A14": "Total"}. )~"
                             "null clears a cell.",
                             {}, {})},
            {"formats",
             Object(R"(Number formats by cell, range or column: {"B:D": "$#,##0.00", "E": "percent"}. )"
                    "An Excel format code, or integer, number, percent, date, text.",
                    {}, {})},
            {"header_row", Integer("The row of column headings: bold, shaded, and kept in view while "
                                   "scrolling. write defaults to 1; 0 for none.")},
            {"bold_rows", Array("Rows to set in bold, e.g. totals and section titles.", Integer())},
            {"widths",
             Object(R"(Column widths in characters, e.g. {"A": 28}. write sizes the other columns to fit.)", {},
                    {})},
            {"merge", Array(R"(Ranges to merge, e.g. ["A1:D1"] for a title across the top.)", String())},
        });
}

std::string actionOf(const Arguments& arguments) { return text::Lower(TrimmedString(arguments, "action")); }

// A new file's name is never repaired: it might turn into that of a file which exists.
std::string pathOf(const ToolContext& at, const Arguments& arguments) {
    const auto action = actionOf(arguments);
    const auto path = TrimmedString(arguments, "path");
    return action == "edit" || action == "read" ? ExistingPath(at.WorkingDir, path)
                                                : MeantPath(at.WorkingDir, path);
}

class spreadsheetTool : public Described,
                        public WritesInside,
                        public AlwaysAsks,
                        public assistant::ConcurrencySafe {
public:
    spreadsheetTool()
        : Described(
              "spreadsheet",
              "Make, change and check Excel workbooks (.xlsx) — no Python or packages needed. write creates "
              "(or replaces) a workbook from rows; edit changes cells of an existing one; read shows one. "
              "Cells take what you would type in Excel: \"=SUM(C2:C9)\" is a formula, a plain number or 12% is "
              "a number, 2026-11-01 is a date, a leading apostrophe keeps text as text. Every formula is "
              "computed and stored with its result, so the file shows its totals in any app, and the reply "
              "shows each sheet as the person will see it plus any formula that failed (#DIV/0!, #REF!, …) — "
              "no separate check needed.",
              {"action", "path"},
              {
                  {"action", schema::OneOf("write: create or replace the workbook from sheets. edit: change "
                                           "the cells given in sheets, leaving the rest of the workbook as it "
                                           "is. read: show the workbook (values and formulas).",
                                           {"write", "edit", "read"})},
                  {"path", schema::String("The .xlsx file, relative to the working directory.")},
                  {"sheets", schema::Array("write/edit: the sheets, in order. For edit, only the sheets to "
                                           "change (a new name adds a sheet).",
                                           sheetSchema())},
                  {"sheet", schema::String("read: one sheet to show (default: all).")},
                  {"range",
                   schema::String(
                       "read: the part of the sheet to show, e.g. A1:H200 (default: the first 100 rows).")},
              }) {}

    bool IsConcurrencySafe(const Arguments& arguments) const override { return actionOf(arguments) == "read"; }

    base::Result<> Precheck(const ToolContext& at, const Arguments& arguments) const override {
        return actionOf(arguments) == "read" ? base::Result<>() : WritesInside::Precheck(at, arguments);
    }

    Classification Classify(const ToolContext& at, const Arguments& arguments) const override {
        const auto action = actionOf(arguments), path = pathOf(at, arguments);
        const auto card = [&](Risk risk, std::string summary, std::string warning = {}) {
            return Classification{.Risk = risk,
                                  .Summary = summary + ShortPath(path),
                                  .Warning = warning,
                                  .Paths = {path},
                                  .Scope = path};
        };
        if (action == "read") return card(Risk::ReadOnly, "read the spreadsheet ");
        if (action == "edit") return card(Risk::Write, "change cells in ");
        const auto info = files::Stat(
            path.starts_with('/') || at.WorkingDir.empty() ? path : files::Join(at.WorkingDir, path));
        if (!info || info->IsFolder) return card(Risk::Write, "create the spreadsheet ");
        return card(Risk::Destructive, "replace the spreadsheet ",
                    "overwrites the existing workbook; its current contents are lost");
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext& at,
                                     const Arguments& arguments) override {
        TRY(RequiredString(arguments, "path"));
        TRY(ctx.Check());
        const auto action = actionOf(arguments), path = pathOf(at, arguments);
        if (action == "read") {
            auto bytes = TRY(ReadWorkbookFile(at.WorkingDir, path, Reach::Anywhere));
            std::optional<xlsx::Area> window;
            if (const auto range = TrimmedString(arguments, "range"); !range.empty())
                window = TRY(ParseWindow(range));
            return ToolResult{.Content = TRY(DescribeWorkbook(ctx, path, std::move(bytes),
                                                              TrimmedString(arguments, "sheet"), window))};
        }
        if (action != "write" && action != "edit") return base::Error("action must be write, edit or read");
        const auto given = arguments.if_contains("sheets");
        const auto sheets = TRY(ParseSheets(given ? *given : json::Value()));
        const auto lock = LockForChange(at.WorkingDir, path);
        const FileThen then(at.WorkingDir, path);
        auto made = TRY(action == "write" ? writeSpreadsheet(path, sheets)
                                          : editSpreadsheet(ctx, at.WorkingDir, path, sheets));
        return ToolResult{.Content = TRY(saveAndDescribe(ctx, at.WorkingDir, path, std::move(made),
                                                         action == "write" ? "Wrote" : "Changed", then))};
    }
};

}  // namespace

std::shared_ptr<Tool> NewSpreadsheetTool() { return std::make_shared<spreadsheetTool>(); }

}  // namespace tools
