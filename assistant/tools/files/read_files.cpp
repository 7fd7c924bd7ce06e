#include <fmt/format.h>

#include "assistant/tools/args/arguments.h"
#include "assistant/tools/args/workspace.h"
#include "assistant/tools/files/letters.h"
#include "assistant/tools/files/lines.h"
#include "assistant/tools/files/not_text.h"
#include "assistant/tools/files/tools.h"
#include "assistant/tools/formats/image_result.h"
#include "assistant/tools/formats/workbook_text.h"
#include "base/text.h"

namespace tools {
namespace {

base::Result<LineSelection> readOne(base::Context& ctx, const std::string& workingDir,
                                    const std::string& path) {
    if (IsImagePath(path) || IsWorkbookPath(path) || text::Lower(files::Extension(path)) == ".pdf")
        return base::Error("its bytes are no text; read shows what is in it");
    const auto opened = TRY(OpenRegularFile(workingDir, path, Reach::Anywhere));
    if (const auto other = NotText(path, opened.File.Number())) return *other;
    return ReadLines(ctx, opened.File.Number());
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

        ToolResult result;
        std::size_t read = 0;
        std::string blocks;
        for (const auto& typed : paths) {
            TRY(ctx.Check());
            const auto path = ExistingPath(at.WorkingDir, typed);
            blocks += fmt::format("===== {} =====\n", path);
            const auto content = readOne(ctx, at.WorkingDir, path);
            if (content) {
                read++;
                result.Passages.push_back(content->Passage(path));
                result.Passages.back().Begin = blocks.size();
            }
            blocks += content ? content->Text + NoteOn(content->Letters) : "Error: " + content.error().Text();
            blocks += "\n\n";
        }
        const auto heading = fmt::format("Read {} of {} file(s).\n\n", read, paths.size());
        for (auto& passage : result.Passages) passage.Begin += heading.size();
        result.Content = heading + blocks;
        return result;
    }
};

}  // namespace

std::shared_ptr<Tool> NewReadFilesTool() { return std::make_shared<readFilesTool>(); }

}  // namespace tools
