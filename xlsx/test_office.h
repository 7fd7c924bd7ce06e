// LibreOffice as a second opinion.
#pragma once
#include <string>
#include <vector>

#include "base/files/files.h"
#include "base/process/process.h"
#include "xlsx/workbook.h"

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
    base::Context ctx;
    // Texts become numbers and dates as its language has it.
    command.insert(command.begin(), {"env", "LC_ALL=en_US.UTF-8"});
    base::Run(ctx, {.Arguments = command, .Folder = folder}).value();
    std::vector<xlsx::Workbook> saved;
    for (const auto& name : names)
        saved.push_back(xlsx::Workbook::Open(files::Read(folder + "/out/" + name).value()).value());
    (void)files::RemoveAll(folder);  // only a leftover
    return saved;
}

}  // namespace test
