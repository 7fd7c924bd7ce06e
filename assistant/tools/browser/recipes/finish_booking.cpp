// browser_finish_booking. It presses nothing.
#include <fmt/format.h>

#include "assistant/tools/args/arguments.h"
#include "assistant/tools/browser/core/cycle.h"
#include "assistant/tools/browser/core/report.h"
#include "assistant/tools/browser/core/steps.h"
#include "assistant/tools/browser/recipes/booking.h"
#include "assistant/tools/browser/recipes/making/patterns.h"
#include "assistant/tools/browser/recipes/recipes.h"
#include "assistant/tools/browser/recipes/texts.h"
#include "base/files/folders.h"
#include "base/text.h"
#include "base/text_forms.h"

namespace tools {
namespace {

using namespace std::chrono_literals;

constexpr auto timeForOutcome = 15s, timeForDownload = 20s;
constexpr int mostLinks = 200, mostCopies = 99, previewLength = 900;

const re2::LazyRE2 ticketLink{
    R"((?i)e-?ticket|itinerary|boarding\s*pass|download.*(ticket|pdf|booking)|ticket.*pdf|\bpdf\b)"};

struct reading {
    std::string Text;
    BookingDetails Booking{.Status = BookingStatus::Unknown};
};

// A payment often leads through pages that only say "one moment". The model is asked when one has come to rest.
base::Result<reading> readOutcome(base::Context& ctx, const assistant::AskModel& ask, browser::Page& page) {
    using clock = base::Context::Clock;
    page.AwaitContent(ctx, SettleBudget);
    auto deadline = clock::now() + timeForOutcome;
    reading judged;
    for (std::string last, known;;) {
        const auto text = TRY(page.Text(ctx, "", 0));
        auto words = text;
        std::erase_if(words, [](char c) { return c >= '0' && c <= '9'; });  // a clock that runs is no news
        const bool isLate = clock::now() >= deadline;
        if (words != known && (isLate || words == last)) {
            const auto asked = clock::now();
            judged = {text, ReadBooking(ctx, ask, text)};
            known = words;
            deadline += clock::now() - asked;  // the page may have moved on meanwhile
        }
        if (isLate || judged.Booking.Status < BookingStatus::Unknown) return judged;
        last = std::move(words);
        page.Begin(ctx).Settle(ctx, 1s);
        TRY(ctx.Sleep(300ms));
    }
}

struct ticket {
    std::string Bytes, Source;
};

base::Result<ticket> fetchTicket(base::Context& ctx, browser::Page& page) {
    for (const auto& link : page.Links(ctx, mostLinks).value_or(std::vector<browser::Link>{})) {
        if (link.Href.empty() || link.Href.starts_with("javascript:") ||
            !pattern::In(link.Text + " " + link.Href, ticketLink))
            continue;
        base::Context limited(ctx, timeForDownload);
        if (auto bytes = page.FetchBinary(limited, link.Href); bytes && bytes->starts_with("%PDF"))
            return ticket{std::move(*bytes), "the site's own download, " + text::Quote(text::Trim(link.Text))};
    }
    return ticket{TRY(page.PrintPDF(ctx)), "the confirmation page printed to PDF"};
}

base::Result<std::string> writeUnderFreeName(const std::string& folder, const std::string& name,
                                             std::string_view bytes) {
    const auto extension = files::Extension(name);
    const auto stem = TRY(files::Absolute(folder)) + "/" + name.substr(0, name.size() - extension.size());
    auto path = files::WriteUnderFreeName(stem, extension, bytes, 0644, mostCopies);
    if (path || !path.error().Is(base::ErrExist)) return path;
    return base::Error("no free name for " + name);
}

// The sentence that tells it.
base::Result<std::string> saveETicket(base::Context& ctx, browser::Page& page, const std::string& folder,
                                      const std::string& name) {
    if (text::Trim(folder).empty()) return base::Error("this task has no folder to save it in");
    const auto ticket = TRY(fetchTicket(ctx, page));
    const auto path = TRY(writeUnderFreeName(folder, name, ticket.Bytes));
    return fmt::format("Saved the e-ticket ({}, {} KB) to {}.", ticket.Source,
                       (ticket.Bytes.size() + 1023) / 1024, path);
}

std::string excerptsOf(const std::string& page) {
    std::string kept;
    for (const auto* word : {"PNR", "flight", "passenger", "paid", "total"}) {
        if (!text::Lower(page).contains(text::Lower(word))) continue;
        kept += (kept.empty() ? "" : "\n") + LinesMentioning(page, word, 400);
        if (kept.size() > 1200) break;
    }
    return kept.empty() ? "" : "\nFrom the page:\n" + text::Abridge(kept, 1400);
}

class finishBooking : public BrowserTool {
public:
    explicit finishBooking(BrowserChat chat)
        : BrowserTool(
              std::move(chat), "browser_finish_booking", std::string(texts::finish_booking), {},
              {{"file",
                schema::String("File name for the PDF in the task's folder (default e-ticket-<PNR>.pdf).")},
               {"save",
                schema::Boolean("Save the e-ticket as a PDF (default true when the booking is confirmed).")}}) {
    }

    Classification Classify(const ToolContext&, const Arguments&) const override {
        return {.Risk = Risk::Write,
                .Summary = "finish the booking: confirm it and save the e-ticket",
                .Warning = "Reads the booking's page and saves its e-ticket as a PDF in the task's folder."};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext& at,
                                     const Arguments& arguments) override {
        const auto tab = TRY(Chat.AgentTab(ctx));
        auto& page = tab->Page();
        const auto [text, booking] = TRY(readOutcome(ctx, Chat.Ask, page));
        auto report = booking.Summary();
        if (booking.Status != BookingStatus::Confirmed) {
            // Without a verdict its words are all that is known.
            const auto length = booking.Status == BookingStatus::Unjudged ? 3 * previewLength : previewLength;
            report += fmt::format("\n{}\nThe page ({}):\n{}", booking.NextStep(), PageAddress(ctx, page),
                                  text::Abridge(page.Preview(ctx, length), length));
            return ToolResult{.Content = report};
        }

        if (OptionalBool(arguments, "save", true)) {
            const auto saved = saveETicket(ctx, page, at.WorkingDir,
                                           TicketFileName(TrimmedString(arguments, "file"), booking));
            report += "\n" + (saved ? *saved : "The e-ticket could not be saved: " + saved.error().Text());
        }
        return ToolResult{.Content = report + excerptsOf(text)};
    }
};

}  // namespace

std::shared_ptr<BrowserTool> NewBrowserFinishBooking(BrowserChat chat) {
    return std::make_shared<finishBooking>(std::move(chat));
}

}  // namespace tools
