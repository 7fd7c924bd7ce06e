#include <fmt/format.h>

#include "assistant/tools/args/arguments.h"
#include "assistant/tools/args/workspace.h"
#include "assistant/tools/files/not_text.h"
#include "assistant/tools/files/tools.h"
#include "assistant/tools/formats/image_result.h"
#include "assistant/tools/formats/workbook_text.h"
#include "base/files/open_file.h"
#include "base/text.h"

namespace tools {
namespace {

constexpr std::size_t combinedBytes = 200'000;

base::Result<std::string> readStart(const std::string& workingDir, const std::string& path, std::size_t size) {
    if (IsImagePath(path) || IsWorkbookPath(path) || text::Lower(files::Extension(path)) == ".pdf")
        return base::Error("its bytes are no text; read shows what is in it");
    const auto opened = TRY(OpenRegularFile(workingDir, path, Reach::Anywhere));
    if (const auto other = NotText(path, opened.File.Number())) return *other;
    return files::ReadUpTo(opened.File.Number(), size);
}

class readFilesTool : public Described, public Classifier, public AlwaysConcurrent {
public:
    readFilesTool()
        : Described("read_files",
                    "Read several files in one call. Prefer this over repeated read calls when you already "
                    "know which files you need; the total output is capped, so ask for the files that matter.",
                    {"paths"},
                    {{"paths", schema::Array("Paths to read, relative to the working directory (or absolute; "
                                             "outside the working directory they need the user's approval).",
                                             schema::String())}}) {}

    Classification Classify(const ToolContext& at, const Arguments& arguments) const override {
        auto paths = OptionalStringSlice(arguments, "paths");
        for (auto& path : paths) path = ExistingPath(at.WorkingDir, path);
        auto summary =
            paths.size() == 1 ? "read " + ShortPath(paths[0]) : fmt::format("read {} file(s)", paths.size());
        return {.Summary = std::move(summary), .Paths = std::move(paths)};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext& at,
                                     const Arguments& arguments) override {
        const auto paths = OptionalStringSlice(arguments, "paths");
        if (paths.empty())
            return base::Error("paths parameter is required and must be a non-empty array of strings");

        std::string blocks;
        std::size_t budget = combinedBytes, read = 0;
        for (const auto& typed : paths) {
            TRY(ctx.Check());
            if (budget == 0) {
                blocks +=
                    fmt::format("===== {} =====\n(skipped: the combined output limit was reached)\n\n", typed);
                continue;
            }
            const auto path = ExistingPath(at.WorkingDir, typed);
            const auto content = readStart(at.WorkingDir, path, budget + 1);
            if (!content) {
                blocks += fmt::format("===== {} =====\nError: {}\n\n", path, content.error().Text());
                continue;
            }
            const auto shown = std::string_view(*content).substr(0, budget);
            const auto* cut =
                content->size() > budget ? " (truncated: the combined output limit was reached)" : "";
            blocks += fmt::format("===== {}{} =====\n{}\n\n", path, cut, shown);
            budget -= shown.size();
            read++;
        }
        return ToolResult{.Content = fmt::format("Read {} of {} file(s).\n\n{}", read, paths.size(), blocks)};
    }
};

}  // namespace

std::shared_ptr<Tool> NewReadFilesTool() { return std::make_shared<readFilesTool>(); }

}  // namespace tools
