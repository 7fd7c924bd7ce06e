#include "pdf/pdf.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/process/process.h"
#include "base/text.h"
#include "internal/html/tokenizer.h"

namespace pdf {
namespace {

constexpr std::chrono::seconds timeLimit{60};
constexpr int memoryLimitKb = 1 << 20;  // a file of 123 kB can take gigabytes
constexpr std::size_t maxPages = 100'000, maxOutline = 5000;
constexpr auto pictureSide = "1600";

// The program's output for these bytes on its input.
base::Result<std::string> ask(base::Context& ctx, std::string_view bytes, std::vector<std::string> command) {
    const auto name = command.front();
    command.front() = TRY(base::FindProgram(name), "poppler's programs are not installed");
    command.insert(
        command.begin(),
        {"/bin/sh", "-c", fmt::format(R"(ulimit -v {} 2>/dev/null; exec "$@")", memoryLimitKb), "sh"});
    auto done = base::Run(ctx, {.Arguments = std::move(command), .Input = std::string(bytes)});
    if (!done && done.error().Is(base::ErrDeadline)) return done.error().WithText("reading it takes too long");
    if (!done) return done.error();
    if (done->Signal != 0 || done->Truncated) return base::Error("it is damaged, or too large to be read");
    if (done->Status != 0) {
        const auto said = text::Trim(done->Errors);
        if (said.empty()) return base::Error(fmt::format("{} ended with status {}", name, done->Status));
        return base::Error(std::string(said.substr(said.rfind('\n') + 1)));
    }
    return std::move(done->Output);
}

base::Result<std::size_t> countPages(base::Context& ctx, std::string_view bytes) {
    const auto info = "\n" + TRY(ask(ctx, bytes, {"pdfinfo", "-"}));
    // The last one: the title stands before it, and may hold anything.
    const auto line = text::CutLast(info, "\nPages:");
    const auto count =
        line ? text::Parse<std::size_t>(text::Trim(line->second.substr(0, line->second.find('\n'))))
             : std::nullopt;
    if (!count) return base::Error("the number of its pages is not known");
    if (*count > maxPages) return base::Error(fmt::format("it has more than {} pages", maxPages));
    return *count;
}

// A form feed follows each page.
base::Result<std::string> extract(base::Context& ctx, std::string_view bytes, std::size_t first,
                                  std::size_t last) {
    return ask(ctx, bytes,
               {"pdftotext", "-layout", "-enc", "UTF-8", "-f", std::to_string(first), "-l",
                std::to_string(last), "-", "-"});
}

base::Result<> appendPages(base::Context& ctx, std::string_view bytes, std::size_t first, std::size_t last,
                           std::vector<std::string>& pages) {
    const auto all = TRY(extract(ctx, bytes, first, last));
    const auto pieces = text::Split(all, "\f");
    if (pieces.size() == last - first + 2) {
        pages.insert(pages.end(), pieces.begin(), pieces.end() - 1);
    } else if (first == last) {
        pages.push_back(text::ReplaceAll(all, "\f", ""));
    } else {  // some page's own text holds a form feed
        const auto middle = first + (last - first) / 2;
        TRY(appendPages(ctx, bytes, first, middle, pages));
        TRY(appendPages(ctx, bytes, middle + 1, last, pages));
    }
    return {};
}

std::string infoField(std::string_view info, std::string_view label) {
    for (const auto line : text::Split(info, "\n"))
        if (line.starts_with(label)) return std::string(text::Trim(line.substr(label.size())));
    return "";
}

// <outline><item page="3">A</item><outline><item page="4">Below A</item></outline></outline>
std::vector<OutlineItem> outlineOf(std::string_view xml) {
    using enum html::Token::Kind;
    std::vector<OutlineItem> items;
    int depth = 0, page = 0;
    bool inItem = false;
    html::Tokenizer tokens(xml);
    for (auto token = tokens.Next(); token && items.size() < maxOutline; token = tokens.Next()) {
        if (token->Name == "outline") depth = token->Type == StartTag ? depth + 1 : depth - (depth > 0);
        if (const auto title = text::Trim(token->Text); inItem && token->Type == Text && !title.empty())
            items.push_back({html::Decode(title), depth, page});
        inItem = depth > 0 && token->Type == StartTag && token->Name == "item";
        if (!inItem) continue;
        const auto link = std::ranges::find(token->Attributes, "page", &html::Attribute::Name);
        page = link == token->Attributes.end() ? 0 : text::Parse<int>(link->Value).value_or(0);
    }
    return items;
}

}  // namespace

base::Result<std::vector<std::string>> PageTexts(base::Context& ctx, std::string_view bytes) {
    base::Context limited(ctx, timeLimit);
    const auto count = TRY(countPages(limited, bytes), "parse PDF");
    std::vector<std::string> pages;
    if (count > 0) TRY(appendPages(limited, bytes, 1, count, pages), "parse PDF");
    return pages;
}

base::Result<Document> Parse(base::Context& ctx, std::string_view bytes) {
    Document document{.Pages = TRY(PageTexts(ctx, bytes))};
    for (auto& page : document.Pages) page = std::string(text::Trim(page));

    // The pages are worth having without these. The last word names a file that is never written.
    base::Context limited(ctx, timeLimit);
    const auto info = ask(limited, bytes, {"pdfinfo", "-enc", "UTF-8", "-"}).value_or("");
    document.Title = infoField(info, "Title:");
    document.Author = infoField(info, "Author:");
    document.Outline =
        outlineOf(ask(limited, bytes, {"pdftohtml", "-xml", "-stdout", "-i", "-f", "1", "-l", "1", "-", "none"})
                      .value_or(""));
    TRY(ctx.Check());
    return document;
}

base::Result<std::string> PagePicture(base::Context& ctx, std::string_view bytes, int page) {
    base::Context limited(ctx, timeLimit);
    const auto number = std::to_string(page);
    return ask(limited, bytes,
               {"pdftoppm", "-png", "-singlefile", "-scale-to", pictureSide, "-f", number, "-l", number, "-"});
}

}  // namespace pdf
