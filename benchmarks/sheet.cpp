// Opens, calculates and saves a workbook of 200,000 cells, half of them formulas, beside LibreOffice.
#include <fmt/format.h>
#include <sys/resource.h>

#include "base/files/files.h"
#include "base/process/process.h"
#include "xlsx/calc/calculator.h"

namespace {

// Writes a workbook, then times two programs on that same file: this process reads, recalculates
// and saves it, then soffice converts it as a child. 33,334 rows of six cells make 200,004, of
// which three columns, 100,002 cells, are formulas. An error in any step ends the comparison, and
// main still removes the folder and returns 1.
constexpr int rows = 33'334, kinds = 100;

base::Result<> make(const std::string& path) {
    auto book = TRY(xlsx::Workbook::New());
    auto& sheet = book.Sheets[TRY(book.AddSheet("Sales"))];
    for (int row = 1; row <= rows; row++) {
        TRY(sheet.SetValue({row, 1}, row));
        TRY(sheet.SetValue({row, 2}, fmt::format("kind {}", row % kinds)));
        TRY(sheet.SetValue({row, 3}, row % 977 / 4.0));
        // Looks the numbers up from the far end: row 1 seeks 33,334, and row 33,334 seeks 1.
        TRY(sheet.SetFormula({row, 4}, fmt::format("VLOOKUP({}-A{},A:C,3,FALSE)", rows + 1, row)));
        // Row n sums n cells, so adding each range afresh would cost the square of the rows.
        TRY(sheet.SetFormula({row, 5}, fmt::format("SUM($C$1:C{})", row)));
        TRY(sheet.SetFormula({row, 6}, fmt::format("SUMIF(B:B,B{},C:C)", row)));
    }
    return files::Write(path, TRY(book.Save()));
}

base::Result<> compare(const std::string& folder) {
    using Clock = std::chrono::steady_clock;
    const auto since = [](Clock::time_point start) {
        return std::chrono::duration<double>(Clock::now() - start).count();
    };
    TRY(make(folder + "/in.xlsx"));
    base::Context ctx;

    auto start = Clock::now();
    auto book = TRY(xlsx::Workbook::Open(TRY(files::Read(folder + "/in.xlsx"))));
    const auto done = xlsx::Calculate(ctx, book, xlsx::Recalculate::All);
    if (!done.Problems.empty()) return base::Error(done.Problems[0].Text());
    TRY(files::Write(folder + "/ours.xlsx", TRY(book.Save())));
    const auto ours = since(start);
    // The peak of the whole process, so `make` counts too; Linux gives it in kB.
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    fmt::print("ours         {:.2f} s, {} MB\n", ours, usage.ru_maxrss / 1024);
    std::fflush(stdout);

    start = Clock::now();
    // A profile of its own keeps it apart from the user's settings and from a running instance.
    TRY(base::Run(ctx, {.Arguments = {"soffice", "-env:UserInstallation=file://" + folder + "/profile",
                                      "--headless", "--convert-to", "xlsx", "--outdir", "out", "in.xlsx"},
                        .Folder = folder}));
    TRY(files::Stat(folder + "/out/in.xlsx"));
    fmt::print("LibreOffice  {:.2f} s, with its start\n", since(start));
    return {};
}

}  // namespace

int main() {
    const auto folder = files::MakeTemporaryFolder("sheet-*").value();
    const auto outcome = compare(folder);
    (void)files::RemoveAll(folder);  // only a leftover
    if (!outcome) fmt::print(stderr, "{}\n", outcome.error().Text());
    return !outcome;
}
