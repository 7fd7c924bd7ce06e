#include "assistant/tools/office/spreadsheet.h"

#include <fmt/format.h>

#include "assistant/tools/args/arguments.h"
#include "assistant/tools/args/change_lock.h"
#include "assistant/tools/args/writes_inside.h"
#include "assistant/tools/formats/workbook_text.h"
#include "assistant/tools/office/sheet_arguments.h"
#include "assistant/tools/office/sheet_effects.h"
#include "base/text_forms.h"
#include "xlsx/calc/open.h"

namespace tools {
namespace {

constexpr std::size_t maxProblemLines = 20;
constexpr std::chrono::seconds computingTime{60};

struct draft {
    xlsx::Workbook Book;
    std::vector<SheetChange> Changes{};
    Applied Done{};

    base::Result<> Add(const std::string& name, const SheetArgs& args) {
        Changes.push_back({TRY(Book.AddSheet(name), "sheet " + text::Quote(name)), true, &args});
        return {};
    }
    // Each once, in the order of the call.
    std::vector<int> Touched() const {
        std::vector<int> sheets;
        for (const auto& change : Changes)
            if (std::ranges::count(sheets, change.Sheet) == 0) sheets.push_back(change.Sheet);
        return sheets;
    }
    std::set<int> Created() const {
        std::set<int> sheets;
        for (const auto& change : Changes)
            if (change.IsNew) sheets.insert(change.Sheet);
        return sheets;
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
        if (name.empty()) name = fmt::format("Sheet{}", made.Changes.size() + 1);
        if (made.Book.FindSheet(name))
            return base::Error(
                fmt::format("two sheets are named {}; each sheet needs its own name", text::Quote(name)));
        TRY(made.Add(name, sheet));
    }
    made.Done = TRY(ApplySheets(made.Book, made.Changes));
    return made;
}

base::Result<> checkExists(const std::string& workingDir, std::string_view path) {
    if (const auto relative = CleanWorkspacePath(workingDir, path))
        if (const auto info = StatWithinWorkspace(workingDir, *relative);
            !info && info.error().Is(base::ErrNotExist))
            return base::Error(fmt::format("{} does not exist; create it with action write", path));
    return {};
}

base::Result<draft> editSpreadsheet(base::Context& ctx, const std::string& workingDir, std::string_view path,
                                    const std::vector<SheetArgs>& sheets) {
    TRY(checkExists(workingDir, path));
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
        if (known)
            changed.Changes.push_back({*known, false, &sheet});
        else
            TRY(changed.Add(name, sheet));
    }
    changed.Done = TRY(ApplySheets(book, changed.Changes));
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

base::Result<std::string> saveAndDescribe(base::Context& ctx, const std::string& workingDir,
                                          std::string_view path, draft made, std::string_view verb,
                                          const FileThen& then) {
    made.Book.Path = path.starts_with('/') ? std::string(path) : files::Join(workingDir, path);
    const auto touched = made.Touched();
    const auto created = made.Created();
    TRY(FormatFormulas(made.Book, touched));
    base::Context computing(ctx, computingTime);
    const auto done = xlsx::Calculate(computing, made.Book, xlsx::Recalculate::All);
    for (const int index : created) FitColumns(made.Book, made.Book.Sheets[index]);
    auto bytes = TRY(made.Book.Save(), fmt::format("could not save {}", path));
    TRY(ctx.Check());
    TRY(WriteFileAtomic(workingDir, path, bytes, then));

    Effects effects{made.Book, done, made.Done, {}, created};
    for (const int index : touched)
        for (const auto& [at, was] : made.Book.Sheets[index].Edited) effects.Changed[index].insert(at);
    for (const auto& place : done.Computed)
        if (const auto cells = effects.Changed.find(place.Sheet); cells != effects.Changed.end())
            cells->second.insert(place.At);
    const auto told = UnseenEffects(effects);
    made.Book.Sheets.clear();  // one copy in memory is enough
    const auto saved =
        TRY(xlsx::Workbook::Open(std::move(bytes)), fmt::format("{} was saved but cannot be read back", path));
    auto out = fmt::format("{} {}: {}, {}.{}{}{}\n\nAs the person sees it:\n", verb, path, SheetList(saved),
                           formulas(done.Formulas), verdict(done), told, OldNumbers(saved));
    for (const int index : touched)
        out +=
            "\n" + RenderSheet(saved, index,
                               {.Around = created.contains(index) ? std::vector<xlsx::Position>()
                                                                  : std::vector(effects.Changed[index].begin(),
                                                                                effects.Changed[index].end())});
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
    base::Result<> Foresee(const ToolContext& at, const Arguments& arguments) const override {
        return actionOf(arguments) == "edit" ? checkExists(at.WorkingDir, pathOf(at, arguments))
                                             : base::Result<>();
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
