#include "assistant/tools/office/pdf_answers.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>
#include <set>

#include "assistant/tools/formats/pdf_text.h"
#include "base/text_forms.h"

namespace tools {
namespace {

constexpr std::size_t startRunes = 600, maxHits = 30, aroundHit = 90;

// Letters as a reader sees them: an accent is one with its letter, a ligature is two, a soft hyphen none.
std::string normalise(std::string_view text) { return text::Compose(text::Fold(text::OneLine(text))); }

// `hyphen` is what stays of one at a line's end: "infor-" and "mation" are one word, "well-" and "known" are
// not.
std::string joinedLines(std::string_view page, std::string_view hyphen) {
    static const RE2 parted(R"((\pL)[-\x{2010}\x{AD}][ \t]*\r?\n\s*(\pL))");
    std::string joined(page);
    RE2::GlobalReplace(&joined, parted, fmt::format("\\1{}\\2", hyphen));
    return normalise(joined);
}

// The upper levels, as many as leave the whole to be seen at once.
std::string outlineText(const std::vector<pdf::OutlineItem>& outline) {
    constexpr std::ptrdiff_t maxLines = 120;
    int levels = 1;
    const auto upTo = [&](int level) {
        return std::ranges::count_if(outline, [&](const auto& item) { return item.Level <= level; });
    };
    while (upTo(levels) < std::ssize(outline) && upTo(levels + 1) <= maxLines) levels++;

    std::string text = "\nOutline:\n";
    std::ptrdiff_t lines = 0;
    for (const auto& item : outline) {
        if (item.Level > levels || lines == maxLines) continue;
        lines++;
        text +=
            fmt::format("{}{}{}\n", std::string(2 * static_cast<std::size_t>(std::max(item.Level, 1) - 1), ' '),
                        item.Title, item.Page > 0 ? fmt::format(" (p.{})", item.Page) : "");
    }
    if (lines < std::ssize(outline))
        text += fmt::format("({} more entries not shown: use action=search to find them)\n",
                            std::ssize(outline) - lines);
    return text;
}

struct matches {
    void Add(int page, std::string_view text, std::size_t at, std::size_t size) {
        if (Counts.empty() || Counts.back().first != page) Counts.emplace_back(page, 0);
        Counts.back().second++;
        if (++Total > maxHits) return;
        const auto inCharacter = [&](std::size_t i) { return i < text.size() && (text[i] & 0xC0) == 0x80; };
        auto from = at - std::min(at, aroundHit), to = at + size + aroundHit;
        while (from > 0 && inCharacter(from)) from--;
        while (inCharacter(to)) to++;
        Lines += fmt::format("p.{}: …{}…\n", page, text::Trim(text.substr(from, to - from)));
    }

    // Those with the most matches, ascending.
    std::vector<int> Pages(std::size_t most) const {
        auto best = Counts;
        std::ranges::stable_sort(best, std::greater(), &std::pair<int, int>::second);
        std::set<int> pages;
        for (std::size_t i = 0; i < best.size() && i < most; i++) pages.insert(best[i].first);
        return {pages.begin(), pages.end()};
    }

    std::vector<std::pair<int, int>> Counts;  // by page
    std::size_t Total = 0;
    std::string Lines;
};

std::string notFound(std::string_view name, const pdf::Document& document, std::string_view query) {
    auto text =
        fmt::format("{} is not in the text of {} ({} pages).", text::Quote(query), name, document.Pages.size());
    if (const auto count = PagesWithLittleText(document.Pages).size(); count > 0)
        text += fmt::format(
            " {} pages have no text layer, so it may be on one of those: check them with action=view.", count);
    return text + " Try other words, a shorter phrase, or action=info for the outline.";
}

}  // namespace

base::Result<PageChoice> PdfPages(std::string_view asked, std::size_t count, std::size_t limit) {
    if (count == 0) return base::Error("the PDF has no pages");
    const auto list = text::ReplaceAll(asked, " ", "");
    std::set<int> chosen;
    for (const auto piece : text::Split(list, ",")) {
        if (piece.empty()) continue;
        const auto dash = piece.find('-', 1);
        const auto one = text::Parse<std::int64_t>(piece.substr(0, dash));
        const auto other = dash == piece.npos ? one : text::Parse<std::int64_t>(piece.substr(dash + 1));
        if (!one || !other)
            return base::Error(
                fmt::format(R"(pages must look like "4", "3-7" or "2,5,9", not {})", text::Quote(asked)));
        const auto last = std::min(std::max(*one, *other), static_cast<std::int64_t>(count));
        for (auto page = std::max<std::int64_t>(std::min(*one, *other), 1); page <= last; page++)
            chosen.insert(static_cast<int>(page));
    }
    if (chosen.empty())
        return base::Error(
            fmt::format("the PDF has pages 1 to {}; {} names none of them", count, text::Quote(asked)));
    if (chosen.size() <= limit) return PageChoice{{chosen.begin(), chosen.end()}};
    const auto cut = std::next(chosen.begin(), static_cast<std::ptrdiff_t>(limit));
    return PageChoice{{chosen.begin(), cut},
                      fmt::format("\n\n[{} of the {} pages asked for; ask for {} next.]", limit, chosen.size(),
                                  PageRanges({cut, chosen.end()}))};
}

std::string PdfInfo(std::string_view name, const pdf::Document& document) {
    auto text = fmt::format("{}: {} pages", name, document.Pages.size());
    if (!document.Title.empty()) text += ", titled " + text::Quote(document.Title);
    if (!document.Author.empty()) text += ", by " + document.Author;
    text += ".\n";
    if (!document.Outline.empty()) text += outlineText(document.Outline);

    if (const auto little = PagesWithLittleText(document.Pages); little.size() == document.Pages.size()) {
        text +=
            "\nNo page has a text layer: it is scanned or made of pictures. Use action=view to look at "
            "pages.\n";
    } else {
        if (!little.empty())
            text +=
                fmt::format("\nPages with little or no text (scans, charts, figures — use action=view): {}.\n",
                            PageRanges(little));
        if (const auto& first = document.Pages[0].Text; !first.empty())
            text += fmt::format("\nPage 1 begins:\n{}\n", text::Abridge(first, startRunes));
    }
    return text +
           fmt::format("\nNext: action=search to find a topic, or action=read pages (at most {} a call).",
                       PagesToRead);
}

std::string PdfSearch(std::string_view name, const pdf::Document& document, std::string_view query) {
    const auto phrase = normalise(query);
    const auto words = text::Words(phrase);
    if (words.empty()) return notFound(name, document, query);
    matches ofPhrase, ofWords;
    for (int number = 0; const auto& written : document.Pages) {
        auto page = joinedLines(written.Text, "");
        if (phrase.contains('-') && !page.contains(phrase)) page = joinedLines(written.Text, "-");
        number++;
        for (auto at = page.find(phrase); at != page.npos; at = page.find(phrase, at + phrase.size()))
            ofPhrase.Add(number, page, at, phrase.size());
        if (std::ranges::all_of(words, [&](std::string_view word) { return page.contains(word); }))
            ofWords.Add(number, page, page.find(words[0]), words[0].size());
    }
    const auto& found = ofPhrase.Total > 0 ? ofPhrase : ofWords;
    if (found.Total == 0) return notFound(name, document, query);

    auto text = fmt::format("Found {} ({}) {} times on {} pages: {}.\n\n{}", text::Quote(query),
                            ofPhrase.Total > 0 ? "the phrase" : "all of its words", found.Total,
                            found.Counts.size(), PageRanges(found.Pages(SIZE_MAX)), found.Lines);
    if (found.Total > maxHits) text += fmt::format("({} more not shown)\n", found.Total - maxHits);
    return text + fmt::format("\nNext: action=read pages=\"{}\"",
                              text::ReplaceAll(PageRanges(found.Pages(PagesToRead)), " ", ""));
}

}  // namespace tools
