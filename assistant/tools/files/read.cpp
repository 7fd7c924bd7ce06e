#include <fmt/format.h>

#include "assistant/tools/args/arguments.h"
#include "assistant/tools/args/workspace.h"
#include "assistant/tools/files/letters.h"
#include "assistant/tools/files/lines.h"
#include "assistant/tools/files/not_text.h"
#include "assistant/tools/files/tools.h"
#include "assistant/tools/formats/image_result.h"
#include "assistant/tools/formats/pdf_text.h"
#include "assistant/tools/formats/workbook_text.h"
#include "base/files/open_file.h"
#include "base/text.h"
#include "pdf/pdf.h"

namespace tools {
namespace {

constexpr std::size_t maxPdfBytes = 25u << 20;
constexpr std::size_t maxWholePdfPages = 10;

base::Result<std::optional<LineRange>> rangeFromArgs(const Arguments& arguments) {
    const auto start = TRY(IntReadArg(arguments, "start"));
    const auto end = TRY(IntReadArg(arguments, "end"));
    if (!start && !end) return std::nullopt;
    const LineRange range{start.value_or(1), end.value_or(0)};
    if (range.Start <= 0) return base::Error("start must be greater than 0");
    if (range.End > 0 && range.End < range.Start)
        return base::Error("end must be greater than or equal to start");
    return range;
}

ToolResult resultOf(LineSelection read) {
    auto passage = read.Passage();
    return {.Content = std::move(read.Text) + NoteOn(read.Letters), .Passages = {std::move(passage)}};
}

std::string startOfLongPdf(std::string_view path, const std::vector<pdf::Page>& pages) {
    const std::vector first{1, 2, 3, 4, 5};
    return fmt::format(
        "{} has {} pages, too many to read at once. Its first {} pages follow. Use read_pdf with path={}: "
        "action=search to find a topic, action=read for other pages ({} at a time), action=view to see charts "
        "or scanned pages.\n\n{}",
        path, pages.size(), first.size(), text::Quote(path), first.size(),
        PdfRead(files::Base(path), pages, first));
}

// Else a letter would seem to have no attachment where that is scanned.
std::string pagesToSee(std::string_view path, const std::vector<pdf::Page>& pages) {
    const auto little = PagesWithLittleText(pages), recognised = RecognisedPages(pages);
    std::string notes;
    if (!little.empty())
        notes += fmt::format(
            "\n[Pages with little or no text, such as scans and charts: {}. See them with read_pdf (path={}, "
            "action=view).]\n",
            PageRanges(little), text::Quote(path));
    if (!recognised.empty())
        notes += fmt::format(
            "\n[Scans, whose text was recognised, so that amounts may be missing or wrong: pages {}. Compare "
            "with "
            "read_pdf (path={}, action=view).]\n",
            PageRanges(recognised), text::Quote(path));
    return notes;
}

base::Result<ToolResult> readPdf(base::Context& ctx, const RegularFile& file, std::string_view path,
                                 std::optional<LineRange> range) {
    if (file.Info.Size > maxPdfBytes)
        return base::Error(fmt::format("{} is too large to read ({} bytes)", path, file.Info.Size));
    const auto bytes = TRY(ReadAllWithinLimit(file.File.Number(), maxPdfBytes));
    const auto pages = TRY(pdf::ReadPages(ctx, bytes), fmt::format("could not extract text from {}", path));
    if (!range && pages.size() > maxWholePdfPages)
        return ToolResult{.Content = startOfLongPdf(path, pages) + pagesToSee(path, pages)};

    const auto plain = PdfPlainText(pages);
    if (plain.empty())
        return ToolResult{
            .Content =
                fmt::format("The PDF contains no extractable text: it is probably scanned. Look at its pages "
                            "with read_pdf (path={}, action=view), or with browser_screenshot once it is open "
                            "in the browser.",
                            text::Quote(path))};
    LineSelection selection(range.value_or(LineRange()));
    TRY(selection.Take(plain));
    auto result = resultOf(std::move(selection));
    result.Content += pagesToSee(path, pages);
    return result;
}

class readTool : public Described, public Classifier, public AlwaysAsks, public AlwaysConcurrent {
public:
    readTool()
        : Described(
              "read",
              "Read a file from the current working directory. A short PDF is converted to plain text with "
              "page markers; for a long one, search it or read a few pages, or see its charts and scans, use "
              "read_pdf. An Excel workbook (.xlsx) shows its sheets as tables, with the formulas behind them. "
              "Images (png, jpg, gif, webp) are attached as pixels for vision models, downscaled to the "
              "model's limits.",
              {"path"},
              {
                  {"path",
                   schema::String("Path to the file to read, relative to the working directory (or an absolute "
                                  "path; outside the working directory it needs the user's approval).")},
                  {"start", schema::Integer("Optional 1-based line to start reading from.")},
                  {"end", schema::Integer("Optional 1-based inclusive line to stop reading at.")},
              }) {}

    Classification Classify(const ToolContext& at, const Arguments& arguments) const override {
        const auto path = ExistingPath(at.WorkingDir, OptionalString(arguments, "path"));
        return {.Summary = "read " + ShortPath(path), .Paths = {path}, .Scope = path};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext& at,
                                     const Arguments& arguments) override {
        const auto path = ExistingPath(at.WorkingDir, OptionalString(arguments, "path"));
        const auto file = TRY(OpenRegularFile(at.WorkingDir, path, Reach::Anywhere));
        const auto range = TRY(rangeFromArgs(arguments));
        if (IsImagePath(path)) {
            TRY(RejectLargeImage(file.Info.Size, path));
            return ReadImageResult(TRY(files::ReadUpTo(file.File.Number(), MaxImageFileBytes + 1)), path);
        }
        if (IsWorkbookPath(path) && !range) {
            auto bytes = TRY(ReadWorkbookFile(at.WorkingDir, path, Reach::Anywhere));
            return ToolResult{.Content = TRY(DescribeWorkbook(ctx, path, std::move(bytes)))};
        }
        if (text::Lower(files::Extension(path)) == ".pdf") return readPdf(ctx, file, path, range);
        if (const auto other = NotText(path, file.File.Number())) return *other;
        return resultOf(TRY(ReadLines(ctx, file.File.Number(), range.value_or(LineRange()))));
    }
};

}  // namespace

std::shared_ptr<Tool> NewReadTool() { return std::make_shared<readTool>(); }

}  // namespace tools
