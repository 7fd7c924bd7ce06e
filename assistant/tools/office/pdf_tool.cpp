#include "assistant/tools/office/pdf_tool.h"

#include <fmt/format.h>

#include <deque>
#include <mutex>

#include "assistant/permissions/policy.h"
#include "assistant/tools/args/arguments.h"
#include "assistant/tools/args/workspace.h"
#include "assistant/tools/formats/image_result.h"
#include "assistant/tools/formats/pdf_text.h"
#include "assistant/tools/office/pdf_answers.h"
#include "assistant/tools/office/texts.h"
#include "base/text.h"

namespace tools {
namespace {

constexpr std::size_t maxFile = 100 << 20, keptDocuments = 6;

struct pdfDoc {
    std::string Key, Name;
    pdf::Document Content;
    // For drawing its pages. A download stays in memory: on the disk, others might find what a sign-in gave.
    std::function<base::Result<std::string>()> Bytes;
};
using document = std::shared_ptr<const pdfDoc>;

// The last documents. Safe to use from several threads, since sub-agents share the tool.
class documentCache {
public:
    document Find(const std::string& key) {
        std::lock_guard lock(mutex);
        for (const auto& known : documents)
            if (known->Key == key) return known;
        return nullptr;
    }

    document Remember(pdfDoc parsed) {
        std::lock_guard lock(mutex);
        if (documents.size() == keptDocuments) documents.pop_front();
        return documents.emplace_back(std::make_shared<pdfDoc>(std::move(parsed)));
    }

private:
    std::mutex mutex;
    std::deque<document> documents;
};

base::Result<ToolResult> view(base::Context& ctx, const pdfDoc& doc, const PageChoice& choice) {
    const auto bytes = TRY(doc.Bytes(), "the pages could not be drawn");
    ToolResult result;
    std::vector<int> drawn;
    std::vector<std::string> labels;
    std::string failure;
    for (const int page : choice.Pages) {
        auto picture = pdf::PagePicture(ctx, bytes, page);
        if (!picture && drawn.empty()) return picture.error().Wrap("the pages could not be drawn");
        if (!picture) {
            failure = fmt::format(" Page {} could not be drawn: {}", page, picture.error().Text());
            break;
        }
        auto fitted = ReadImageResult(*std::move(picture), fmt::format("page {}", page));
        if (!fitted) continue;
        result.Images.push_back(std::move(fitted->Images[0]));
        drawn.push_back(page);
        labels.push_back(fmt::format("p.{}", page));
    }
    if (drawn.empty()) return base::Error("the pages could not be drawn");
    result.Content = fmt::format("{}: pages {} of {} attached as pictures ({}), in that order.{}{}", doc.Name,
                                 PageRanges(drawn), doc.Content.Pages.size(), text::Join(labels, ", "), failure,
                                 choice.Note);
    return result;
}

// Also 3, and [3, 4]: else page 1 would pass for what was asked.
std::string pagesOf(const Arguments& arguments) {
    const auto* given = arguments.if_contains("pages");
    if (!given || given->is_string() || given->is_null()) return OptionalString(arguments, "pages", "1");
    return std::string(text::TrimAny(json::Write(*given), "[]"));
}

class readPDFTool : public Described, public Classifier, public AlwaysAsks, public NeverConcurrent {
public:
    explicit readPDFTool(std::shared_ptr<PdfBrowser> browser)
        : Described("read_pdf", fmt::format(texts::read_pdf, PagesToRead, PagesToView), {"action"},
                    {{"action", schema::String("info, search, read or view.")},
                     {"path", schema::String(
                                  "The PDF file: a path inside the working directory, or an absolute path.")},
                     {"url", schema::String("The PDF's web address, instead of a path.")},
                     {"query", schema::String("What to find (search): a word or phrase; several words find "
                                              "pages with all of them.")},
                     {"pages", schema::String(fmt::format(R"(Which pages (read, view): "4", "10-14", "2,7,9". )"
                                                          "At most {} to read or {} to view a call.",
                                                          PagesToRead, PagesToView))}}),
          browser(std::move(browser)) {}

    Classification Classify(const ToolContext& at, const Arguments& arguments) const override {
        const auto given = OptionalString(arguments, "path");
        const auto url = TrimmedString(arguments, "url");
        // Of files, the browser gives only those in the working folder.
        if (given.empty() && !url.empty() && !url.starts_with("file:"))
            return {.Risk = Risk::Write,
                    .Summary = "read " + url,
                    .Warning = "Asks for it with the cookies and logins of the app's browser.",
                    .Network = true,
                    .Scope = url};
        if (given.empty()) return {.Summary = "read " + (url.empty() ? "the open PDF" : url)};
        const auto path = ExistingPath(at.WorkingDir, given);
        return {.Summary = "read " + path, .Paths = {path}, .Scope = path};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext& at,
                                     const Arguments& arguments) override {
        const auto action = text::Lower(TrimmedString(arguments, "action", "info"));
        const auto path = OptionalString(arguments, "path");
        const auto doc = TRY(path.empty() ? download(ctx, at, TrimmedString(arguments, "url"))
                                          : load(ctx, at.WorkingDir, ExistingPath(at.WorkingDir, path)));
        if (action == "info") return ToolResult{.Content = PdfInfo(doc->Name, doc->Content)};
        if (action == "search") {
            const auto query = TrimmedString(arguments, "query");
            if (query.empty()) return base::Error("search needs a query");
            return ToolResult{.Content = PdfSearch(doc->Name, doc->Content, query)};
        }
        if (action != "read" && action != "view")
            return base::Error("action must be info, search, read or view, not " + text::Quote(action));
        const auto choice = TRY(PdfPages(pagesOf(arguments), doc->Content.Pages.size(),
                                         action == "read" ? PagesToRead : PagesToView));
        if (action == "view") return view(ctx, *doc, choice);
        return ToolResult{.Content = PdfRead(doc->Name, doc->Content.Pages, choice.Pages) + choice.Note};
    }

private:
    base::Result<document> load(base::Context& ctx, const std::string& workingDir, const std::string& path) {
        const auto file = TRY(OpenRegularFile(workingDir, path, Reach::Anywhere));
        if (file.Info.Size > maxFile)
            return base::Error(fmt::format("{} is too large to read ({} MB)", path, file.Info.Size >> 20));
        const auto full = path.starts_with('/') ? path : files::Join(workingDir, path);
        const auto key = fmt::format("file:{}:{}:{}", full, file.Info.Size, file.Info.Modified.Text());
        if (auto known = cache.Find(key)) return known;

        auto parsed = pdf::Parse(ctx, TRY(ReadAllWithinLimit(file.File.Number(), maxFile)));
        if (!parsed)
            return parsed.error().WithText(fmt::format(
                "{} could not be decoded as a PDF ({}); if it opens in the browser, look at it there "
                "with browser_screenshot",
                path, parsed.error().Text()));
        const auto readAgain = [workingDir, path]() -> base::Result<std::string> {
            const auto again = TRY(OpenRegularFile(workingDir, path, Reach::Anywhere));
            return ReadAllWithinLimit(again.File.Number(), maxFile);
        };
        return cache.Remember({key, std::string(files::Base(full)), *std::move(parsed), readAgain});
    }

    base::Result<document> download(base::Context& ctx, const ToolContext& at, const std::string& url) {
        if (!browser)
            return base::Error("this task has no browser to fetch a PDF with; give the path of a PDF file");
        const auto address = TRY(browser->Address(ctx, at.WorkingDir, url));
        if (address.starts_with('/')) {
            // An address, or the page in the tab, has named it: no rule was held against it yet.
            const Classification call{.Summary = "read " + address, .Paths = {address}, .Scope = address};
            if (at.Policy && at.Policy->Check(Name(), call).Behavior != assistant::Behavior::Allow)
                return base::Error("this file needs the user's leave: call again with its path, " + address);
            return load(ctx, at.WorkingDir, address);
        }
        if (auto known = cache.Find("url:" + address)) return known;

        auto bytes = TRY(browser->Fetch(ctx, address));
        if (bytes.empty())
            return base::Error(
                fmt::format("the PDF at {} came back empty; it may need a sign-in (browser_ask_user), or be "
                            "made on the fly — look at it in the browser with browser_screenshot",
                            address));
        auto parsed = pdf::Parse(ctx, bytes);
        if (!parsed)
            return parsed.error().WithText(
                fmt::format("the file at {} could not be decoded as a PDF ({}); look at it in the browser with "
                            "browser_screenshot",
                            address, parsed.error().Text()));
        return cache.Remember(
            {"url:" + address, address, *std::move(parsed), [bytes = std::move(bytes)] { return bytes; }});
    }

    const std::shared_ptr<PdfBrowser> browser;
    documentCache cache;
};

}  // namespace

std::shared_ptr<Tool> NewReadPDFTool(std::shared_ptr<PdfBrowser> browser) {
    return std::make_shared<readPDFTool>(std::move(browser));
}

}  // namespace tools
