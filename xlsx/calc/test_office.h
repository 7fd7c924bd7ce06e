// LibreOffice as a second opinion.
#pragma once
#include <string>
#include <vector>

#include "base/files/files.h"
#include "base/process/process.h"
#include "xlsx/calc/open.h"

namespace test {

// These workbooks after it has opened and saved them. It calculates the formulas that have no result.
inline std::vector<xlsx::Workbook> ThroughLibreOffice(const std::vector<std::string>& workbooks) {
    const auto folder = files::MakeTemporaryFolder("office-*").value();
    std::vector<std::string> names, command{"soffice",    "-env:UserInstallation=file://" + folder + "/profile",
                                            "--headless", "--convert-to",
                                            "xlsx",       "--outdir",
                                            "out"};
    for (const auto& bytes : workbooks) {
        command.push_back(names.emplace_back(std::to_string(names.size()) + ".xlsx"));
        files::Write(files::Join(folder, names.back()), bytes).value();
    }
    base::Context always, ctx(always, std::chrono::minutes(3));  // it has been seen to hang
    // Texts become numbers and dates as its language has it.
    command.insert(command.begin(), {"env", "LC_ALL=en_US.UTF-8"});
    base::Run(ctx, {.Arguments = command, .Folder = folder}).value();
    std::vector<xlsx::Workbook> saved;
    for (const auto& name : names)
        saved.push_back(xlsx::OpenWorkbook(always, files::Read(folder + "/out/" + name).value()).value());
    (void)files::RemoveAll(folder);  // only a leftover
    return saved;
}

// Its own results for all formulas of these workbooks, where they differ from those that are stored: "S!B2: 3,
// not 4".
inline std::vector<std::string> DifferencesToLibreOffice(const std::vector<std::string>& workbooks) {
    std::vector<std::string> bare, differences;
    const auto eachFormula = [](xlsx::Workbook& book, auto visit) {
        for (int sheet = 0; sheet < std::ssize(book.Sheets); sheet++)
            for (const auto& [at, cell] : book.Sheets[sheet].Cells())
                if (cell->Formula) visit(sheet, at);
    };
    for (const auto& bytes : workbooks) {
        auto book = xlsx::Workbook::Open(bytes).value();
        eachFormula(book, [&](int sheet, xlsx::Position at) { book.Sheets[sheet].SetResult(at, {}); });
        bare.push_back(book.Save().value());
    }
    const auto theirs = ThroughLibreOffice(bare);
    for (std::size_t index = 0; index < workbooks.size(); index++) {
        auto ours = xlsx::Workbook::Open(workbooks[index]).value();
        eachFormula(ours, [&](int sheet, xlsx::Position at) {
            const auto cell = theirs[index].Sheets.at(sheet).Find(at);
            const auto own = ours.Sheets[sheet].Find(at)->Stored.Plain(),
                       other = cell ? cell->Stored.Plain() : "";
            if (own != other)
                differences.push_back(ours.Sheets[sheet].Name + "!" + xlsx::CellName(at) + ": " + other +
                                      ", not " + own);
        });
    }
    return differences;
}

}  // namespace test
