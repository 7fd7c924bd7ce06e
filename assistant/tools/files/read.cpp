#include <fmt/format.h>

#include "assistant/tools/args/arguments.h"
#include "assistant/tools/args/workspace.h"
#include "assistant/tools/files/not_text.h"
#include "assistant/tools/files/pieces.h"
#include "assistant/tools/files/tools.h"
#include "assistant/tools/formats/image_result.h"
#include "assistant/tools/formats/pdf_text.h"
#include "assistant/tools/formats/workbook_text.h"
#include "base/files/open_file.h"
#include "base/text.h"
#include "pdf/pdf.h"

namespace tools {
namespace {

constexpr std::size_t maxTextBytes = 200'000;
constexpr std::size_t maxPdfBytes = 25u << 20;
constexpr std::size_t maxWholePdfPages = 10;

// Collects a range of lines out of the pieces in which a text arrives.
class lineSelection {
public:
    lineSelection(std::int64_t start, std::int64_t end) : start(start), end(end) {}

    base::Result<> Take(std::string_view piece) {
        while (!piece.empty() && !Complete()) {
            const auto feed = piece.find('\n');
            const auto part = piece.substr(0, feed == piece.npos ? feed : feed + 1);
            if (line >= start) {
                if (Text.size() + part.size() > maxTextBytes)
                    return base::Error(
                        fmt::format("selected content is too large ({} byte limit)", maxTextBytes));
                Text += part;
            }
            piece.remove_prefix(part.size());
            if (feed != piece.npos) line++;
        }
        return {};
    }
    bool Complete() const { return end > 0 && line > end; }

    std::string Text;

private:
    std::int64_t start, end;  // an end of 0 or less: none
    std::int64_t line = 1;
};

base::Result<std::optional<lineSelection>> readSelectionFromArgs(const Arguments& arguments) {
    const auto start = TRY(IntReadArg(arguments, "start"));
    const auto end = TRY(IntReadArg(arguments, "end"));
    if (!start && !end) return std::nullopt;
    const auto first = start.value_or(1), last = end.value_or(0);
    if (first <= 0) return base::Error("start must be greater than 0");
    if (last > 0 && last < first) return base::Error("end must be greater than or equal to start");
    return lineSelection(first, last);
}

base::Result<std::string> readWhole(const RegularFile& file, std::string_view path, std::size_t limit) {
    if (file.Info.Size > limit)
        return base::Error(fmt::format("{} is too large to read ({} bytes)", path, file.Info.Size));
    return ReadAllWithinLimit(file.File.Number(), limit);
}

base::Result<std::string> readText(base::Context& ctx, const RegularFile& file, std::string_view path,
                                   std::optional<lineSelection> selection) {
    TRY(ctx.Check());
    if (const auto other = NotText(path, file.File.Number())) return *other;
    if (!selection) return readWhole(file, path, maxTextBytes);
    for (Pieces pieces(file.File.Number()); !selection->Complete();) {
        const auto piece = TRY(pieces.Next(ctx));
        if (piece.empty()) break;
        TRY(selection->Take(piece));
    }
    return std::move(selection->Text);
}

std::string startOfLongPdf(std::string_view path, const std::vector<std::string>& pages) {
    const std::vector first{1, 2, 3, 4, 5};
    return fmt::format(
        "{} has {} pages, too many to read at once. Its first {} pages follow. Use read_pdf with path={}: "
        "action=search to find a topic, action=read for other pages ({} at a time), action=view to see charts "
        "or scanned pages.\n\n{}",
        path, pages.size(), first.size(), text::Quote(path), first.size(),
        PdfRead(files::Base(path), pages, first));
}

base::Result<std::string> readPdf(base::Context& ctx, const RegularFile& file, std::string_view path,
                                  std::optional<lineSelection> selection) {
    const auto bytes = TRY(readWhole(file, path, maxPdfBytes));
    const auto pages = TRY(pdf::PageTexts(ctx, bytes), fmt::format("could not extract text from {}", path));
    if (!selection && pages.size() > maxWholePdfPages) return startOfLongPdf(path, pages);

    const auto plain = PdfPlainText(pages);
    if (plain.empty())
        return fmt::format(
            "The PDF contains no extractable text: it is probably scanned. Look at its pages with read_pdf "
            "(path={}, action=view), or with browser_screenshot once it is open in the browser.",
            text::Quote(path));
    if (selection) {
        TRY(selection->Take(plain));
        return std::move(selection->Text);
    }
    if (plain.size() <= maxTextBytes) return plain;
    return fmt::format("{}\n\n[truncated; use start/end to read further]", text::CutBytes(plain, maxTextBytes));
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
        const auto selection = TRY(readSelectionFromArgs(arguments));
        if (IsImagePath(path)) {
            TRY(RejectLargeImage(file.Info.Size, path));
            return ReadImageResult(TRY(files::ReadUpTo(file.File.Number(), MaxImageFileBytes + 1)), path);
        }
        if (IsWorkbookPath(path) && !selection) {
            auto bytes = TRY(ReadWorkbookFile(at.WorkingDir, path, Reach::Anywhere));
            return ToolResult{.Content = TRY(DescribeWorkbook(ctx, path, std::move(bytes)))};
        }
        const auto read = text::Lower(files::Extension(path)) == ".pdf" ? readPdf : readText;
        return ToolResult{.Content = TRY(read(ctx, file, path, selection))};
    }
};

}  // namespace

std::shared_ptr<Tool> NewReadTool() { return std::make_shared<readTool>(); }

}  // namespace tools
