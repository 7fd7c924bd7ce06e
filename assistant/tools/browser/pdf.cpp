// The browser's side of read_pdf, and the tool that reads the PDF in the tab through it.
#include <fmt/format.h>

#include "assistant/browser/tab/destinations.h"
#include "assistant/tools/args/arguments.h"
#include "assistant/tools/browser/core/admission.h"
#include "assistant/tools/browser/texts.h"
#include "assistant/tools/browser/tools.h"
#include "assistant/tools/office/pdf_answers.h"
#include "assistant/tools/office/pdf_tool.h"
#include "base/text.h"
#include "net/url.h"

namespace tools {
namespace {

constexpr auto shownPdf = R"((() => {
    if (document.contentType === "application/pdf") return location.href;
    const holder = document.querySelector('embed[type="application/pdf"], object[type="application/pdf"]');
    return String(holder?.src || holder?.data || "").slice(0, 8000);
})())";

base::Result<std::string> openPdf(base::Context& ctx, browser::Page& page, const std::string& here) {
    const auto shown = page.Evaluate(ctx, shownPdf).value_or(json::Value());
    if (const auto address = json::Text(&shown); !address.empty()) return std::string(address);
    if (text::Lower(here).contains(".pdf")) return here;
    return base::Error(
        fmt::format("the page open in the browser is not a PDF ({}); give the PDF's path or url", here));
}

// A link's address may count from its page.
std::string resolved(const std::string& url, const std::string& here) {
    const auto page = net::Url::Parse(here);
    if (url.contains("://") || !page) return url;
    const auto whole = page->Resolve(url);
    return whole ? whole->Text() : url;
}

class pdfBrowser : public PdfBrowser {
public:
    explicit pdfBrowser(BrowserChat chat) : chat(std::move(chat)) {}

    base::Result<std::string> Address(base::Context& ctx, const std::string& workingDir,
                                      const std::string& url) override {
        const auto tab = TRY(chat.AgentTab(ctx));
        const auto location = TRY(tab->Page().Evaluate(ctx, "location.href"));
        const std::string here(json::Text(&location));
        const auto address = url.empty() ? TRY(openPdf(ctx, tab->Page(), here)) : resolved(url, here);
        const auto file = browser::FilePath(address);
        const bool isThePages = address == here || address.starts_with("blob:");
        if (file || !isThePages) TRY(CheckBrowsableURL(ctx, address, workingDir));
        return file.value_or(address);
    }

    base::Result<std::string> Fetch(base::Context& ctx, const std::string& address) override {
        auto bytes = TRY(chat.AgentTab(ctx))->Page().FetchBinary(ctx, address);
        if (!bytes && bytes.error().Is(browser::ErrEmptyDownload)) return std::string();
        return bytes;
    }

private:
    const BrowserChat chat;
};

class browserPDF : public BrowserTool {
public:
    explicit browserPDF(const BrowserChat& chat)
        : BrowserTool(
              chat, "browser_read_pdf", std::string(texts::browser_read_pdf), {},
              {{"pages", schema::String(fmt::format(
                             R"(Which pages: "1-5", "12", "3,8". At most {}; the first ones if not given.)",
                             PagesToRead))}}),
          reader(NewReadPDFTool(NewPdfBrowser(chat))) {}

    Classification Classify(const ToolContext&, const Arguments&) const override {
        return {.Summary = "read the open PDF", .Warning = "Reads a document open in the agent's browser."};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext& at,
                                     const Arguments& arguments) override {
        const int count = SmallInt(arguments, "pages");
        const auto first = fmt::format("1-{}", count > 0 ? count : static_cast<int>(PagesToRead));
        return reader->Execute(ctx, at,
                               {{"action", "read"}, {"pages", TrimmedString(arguments, "pages", first)}});
    }

private:
    const std::shared_ptr<Tool> reader;
};

}  // namespace

std::shared_ptr<PdfBrowser> NewPdfBrowser(const BrowserChat& chat) {
    return std::make_shared<pdfBrowser>(chat);
}
BrowserToolPtr NewBrowserPDF(const BrowserChat& chat) { return std::make_shared<browserPDF>(chat); }

}  // namespace tools
