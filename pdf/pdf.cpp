/*
 * Hands a PDF's bytes to poppler's command-line programs on their standard input and parses what
 * they print. Both ReadPages and Parse go through ask, which starts the program and turns its
 * failures into errors. ReadPages counts the pages, extracts their text and only then looks for
 * scans, because findScans marks entries of the finished vector. Parse builds on ReadPages and
 * adds title, author and outline, which stay empty when their program fails.
 */
#include "pdf/pdf.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>
#include <ranges>
#include <set>

#include "base/process/process.h"
#include "base/text.h"
#include "internal/html/tokenizer.h"

namespace pdf {
namespace {

// Set on a context that several programs share, so it bounds their sum. Parse makes a second such
// context for its extras.
constexpr std::chrono::seconds timeLimit{60};
// ulimit -v counts in units of 1024 bytes, so this is 1 GiB of address space.
constexpr int memoryLimitKb = 1 << 20;  // a file of 123 kB can take gigabytes
constexpr std::size_t maxPages = 100'000, maxOutline = 5000;
constexpr auto pictureSide = "1600";

// The program's output for these bytes on its input.
base::Result<std::string> ask(base::Context& ctx, std::string_view bytes, std::vector<std::string> command) {
    // Copied before the path replaces it, since the error below shows the short name.
    const auto name = command.front();
    command.front() = TRY(base::FindProgram(name), "poppler's programs are not installed");
    // The shell limits itself, and exec then puts the program in its place, which inherits the
    // limit. The last "sh" becomes $0, so "$@" is exactly the program and its arguments, and
    // nothing needs quoting.
    command.insert(
        command.begin(),
        {"/bin/sh", "-c", fmt::format(R"(ulimit -v {} 2>/dev/null; exec "$@")", memoryLimitKb), "sh"});
    auto done = base::Run(ctx, {.Arguments = std::move(command), .Input = std::string(bytes)});
    if (!done && done.error().Is(base::ErrDeadline)) return done.error().WithText("reading it takes too long");
    if (!done) return done.error();
    // In both cases the output may stop anywhere, so it is refused instead of being parsed as if
    // it were whole.
    if (done->Signal != 0 || done->Truncated) return base::Error("it is damaged, or too large to be read");
    if (done->Status != 0) {
        const auto said = text::Trim(done->Errors);
        if (said.empty()) return base::Error(fmt::format("{} ended with status {}", name, done->Status));
        // Only the last line is reported. With a single line rfind gives npos, and npos + 1 is 0,
        // which keeps all of it.
        return base::Error(std::string(said.substr(said.rfind('\n') + 1)));
    }
    return std::move(done->Output);
}

base::Result<std::size_t> countPages(base::Context& ctx, std::string_view bytes) {
    // The newline in front lets "Pages:" match even on the first line.
    const auto info = "\n" + TRY(ask(ctx, bytes, {"pdfinfo", "-"}));
    // The last one: the title stands before it, and may hold anything.
    const auto line = text::CutLast(info, "\nPages:");
    // From "\nPages:   12\nEncrypted: no" this takes what follows the label up to the next
    // newline, trims it and parses 12.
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

// Appends one entry for each page from first to last, in order, however many form feeds the text
// holds. It needs first <= last.
base::Result<> appendPages(base::Context& ctx, std::string_view bytes, std::size_t first, std::size_t last,
                           std::vector<Page>& pages) {
    const auto all = TRY(extract(ctx, bytes, first, last));
    const auto pieces = text::Split(all, "\f");
    // Each page ends in a form feed, so pages 1 to 4 give 4 - 1 + 2 = 5 pieces. The last one,
    // after the final feed, belongs to no page.
    if (pieces.size() == last - first + 2) {
        for (const auto piece : pieces | std::views::take(pieces.size() - 1))
            pages.emplace_back(std::string(piece));
    } else if (first == last) {
        pages.emplace_back(text::ReplaceAll(all, "\f", ""));
    } else {  // some page's own text holds a form feed
        // With a stray feed on page 3 of 4 there are 6 pieces. Pages 1 to 2 then fit, 3 to 4 are
        // halved again, and page 3 alone just loses its feeds. Each half is shorter than the
        // whole, so this ends.
        const auto middle = first + (last - first) / 2;
        TRY(appendPages(ctx, bytes, first, middle, pages));
        TRY(appendPages(ctx, bytes, middle + 1, last, pages));
    }
    return {};
}

// A missing or unreadable attribute counts as 0, which is no page's number.
int numberIn(const html::Token& tag, std::string_view attribute) {
    const auto found = std::ranges::find(tag.Attributes, attribute, &html::Attribute::Name);
    return found == tag.Attributes.end() ? 0 : text::Parse<int>(found->Value).value_or(0);
}

// In square points, by page. In strips, too: only their sum counts.
std::map<int, double> areasOfPictures(std::string_view list) {
    constexpr std::size_t columns = 14;
    std::map<int, double> areas;
    for (const auto line : text::Split(list, "\n")) {
        // page, number, type, width, height … dots an inch across, and down, size, ratio
        const auto words = text::Words(line);
        // This drops the heading and also soft masks, whose area would otherwise count twice.
        if (words.size() < columns || (words[2] != "image" && words[2] != "stencil")) continue;
        const auto inches = [&](std::size_t dots, std::size_t fromEnd) {
            const auto ofInch = text::Parse<double>(words[words.size() - fromEnd]).value_or(0);
            return ofInch > 0 ? text::Parse<double>(words[dots]).value_or(0) / ofInch : 0;
        };
        // A picture of 1700 by 2200 dots at 200 an inch is 8.5 by 11 inches, or 484,704 square
        // points. A density of 0 adds nothing.
        areas[text::Parse<int>(words[0]).value_or(0)] += inches(3, 4) * inches(4, 3) * 72 * 72;
    }
    return areas;
}

// Recognised text is hidden behind the picture, or in it. Slides on a background show theirs.
void findScans(base::Context& ctx, std::string_view bytes, std::vector<Page>& pages) {
    constexpr double most = 0.8;
    constexpr std::size_t fewLines = 2;  // a fax machine's or a signing service's
    // A failure here leaves the pages unmarked, and is no error for the caller.
    const auto areas = areasOfPictures(ask(ctx, bytes, {"pdfimages", "-list", "-"}).value_or(""));
    if (areas.empty()) return;
    // The map is sorted, so its ends are the first and last pages with pictures. Zoom 1 makes the
    // page sizes come in points, like the areas. Invisible text is left out unless asked for with
    // -hidden, so hidden recognised text adds no lines.
    const auto seen =
        ask(ctx, bytes,
            {"pdftohtml", "-xml", "-zoom", "1", "-stdout", "-i", "-f", std::to_string(areas.begin()->first),
             "-l", std::to_string(areas.rbegin()->first), "-", "none"})
            .value_or("");
    Page* page = nullptr;
    std::set<int> lines;
    html::Tokenizer tokens(seen);
    for (auto token = tokens.Next(); token; token = tokens.Next()) {
        if (token->Type != html::Token::Kind::StartTag) continue;
        if (token->Name == "page") {
            const auto area = areas.find(numberIn(*token, "number"));
            // A page of 612 by 792 points needs more than 387,763 square points of pictures. The
            // bounds on the number keep the index below inside the vector.
            const bool isCovered = area != areas.end() && area->first > 0 && area->first <= std::ssize(pages) &&
                                   area->second > most * numberIn(*token, "width") * numberIn(*token, "height");
            page = isCovered ? &pages[area->first - 1] : nullptr;
            lines.clear();
        } else if (page && token->Name == "text") {
            // Pieces of text at the same height count as one line.
            lines.insert(numberIn(*token, "top"));
        }
        // Decided anew at each tag: a covered page starts as a scan, and its third line takes that
        // back.
        if (page) page->IsScan = lines.size() <= fewLines;
    }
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
        // A stray closing tag can't take the depth below 0.
        if (token->Name == "outline") depth = token->Type == StartTag ? depth + 1 : depth - (depth > 0);
        if (const auto title = text::Trim(token->Text); inItem && token->Type == Text && !title.empty())
            items.push_back({html::Decode(title), depth, page});
        // True just for the token right after an item's start tag, so the line above takes only
        // that text as a title. In the example "A" gets level 1 and page 3, "Below A" level 2 and
        // page 4.
        inItem = depth > 0 && token->Type == StartTag && token->Name == "item";
        if (!inItem) continue;
        page = numberIn(*token, "page");
    }
    return items;
}

}  // namespace

base::Result<std::vector<Page>> ReadPages(base::Context& ctx, std::string_view bytes) {
    base::Context limited(ctx, timeLimit);
    const auto count = TRY(countPages(limited, bytes), "parse PDF");
    std::vector<Page> pages;
    if (count > 0) TRY(appendPages(limited, bytes, 1, count, pages), "parse PDF");
    findScans(limited, bytes, pages);
    // findScans swallows its errors, so a caller's cancelled context would otherwise look like
    // success. The caller's context is asked, not the limited one: running out of time for scans
    // alone is no failure.
    TRY(ctx.Check());
    return pages;
}

base::Result<Document> Parse(base::Context& ctx, std::string_view bytes) {
    Document document{.Pages = TRY(ReadPages(ctx, bytes))};
    for (auto& page : document.Pages) page.Text = std::string(text::Trim(page.Text));

    // The pages are worth having without these. The last word names a file that is never written.
    base::Context limited(ctx, timeLimit);
    const auto info = ask(limited, bytes, {"pdfinfo", "-enc", "UTF-8", "-"}).value_or("");
    document.Title = infoField(info, "Title:");
    document.Author = infoField(info, "Author:");
    // The outline is printed whole whichever pages are asked for, so the first page will do.
    document.Outline =
        outlineOf(ask(limited, bytes, {"pdftohtml", "-xml", "-stdout", "-i", "-f", "1", "-l", "1", "-", "none"})
                      .value_or(""));
    TRY(ctx.Check());
    return document;
}

base::Result<std::string> PagePicture(base::Context& ctx, std::string_view bytes, int page) {
    base::Context limited(ctx, timeLimit);
    const auto number = std::to_string(page);
    // With no output name after the dash, pdftoppm writes the picture to its standard output.
    return ask(limited, bytes,
               {"pdftoppm", "-png", "-singlefile", "-scale-to", pictureSide, "-f", number, "-l", number, "-"});
}

}  // namespace pdf
