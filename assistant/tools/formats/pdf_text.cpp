#include "assistant/tools/formats/pdf_text.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text_forms.h"

namespace tools {
namespace {

constexpr std::size_t fewRunes = 20;
constexpr std::ptrdiff_t fewLines = 2;  // which a fax machine or a signing service prints on a scan
constexpr std::size_t maxPageRunes = 16'000;

bool hasLittleText(const pdf::Page& page) {
    const auto lines = text::Split(page.Text, "\n");
    return text::CountRunes(text::OneLine(page.Text)) < fewRunes ||
           (page.IsScan &&
            std::ranges::count_if(lines, [](auto line) { return !text::Trim(line).empty(); }) <= fewLines);
}

template <typename Is>
std::vector<int> numbersOf(const std::vector<pdf::Page>& pages, Is is) {
    std::vector<int> numbers;
    for (int number = 0; const auto& page : pages)
        if (++number; is(page)) numbers.push_back(number);
    return numbers;
}

std::string shownPage(const pdf::Page& page) {
    const auto text = text::Trim(page.Text);
    if (text.empty())
        return "[No text on this page: it is a picture, a chart or a scan. Use action=view to see it.]";
    if (hasLittleText(page))
        return fmt::format(
            "[Only a few words of text: if this page is a chart, a picture or a scan, use action=view to see "
            "it.]\n{}",
            text);
    const auto start = text::CutRunes(text, maxPageRunes);
    return fmt::format("{}{}{}",
                       page.IsScan ? "[A scan, whose text was recognised: amounts may be missing or wrong. Use "
                                     "action=view to compare.]\n"
                                   : "",
                       start, start.size() < text.size() ? "\n[page text cut short]" : "");
}

}  // namespace

std::vector<int> PagesWithLittleText(const std::vector<pdf::Page>& pages) {
    return numbersOf(pages, hasLittleText);
}

std::vector<int> RecognisedPages(const std::vector<pdf::Page>& pages) {
    return numbersOf(pages, [](const auto& page) { return page.IsScan && !hasLittleText(page); });
}

std::string PdfPlainText(const std::vector<pdf::Page>& pages) {
    std::vector<std::string> parts;
    for (std::size_t i = 0; i < pages.size(); i++)
        if (!text::Trim(pages[i].Text).empty())
            parts.push_back(fmt::format("--- page {} ---\n{}", i + 1, pages[i].Text));
    return text::Join(parts, "\n\n");
}

std::string PdfRead(std::string_view name, const std::vector<pdf::Page>& pages,
                    const std::vector<int>& wanted) {
    auto out = fmt::format("{}, pages {} of {}.\n", name, PageRanges(wanted), pages.size());
    for (const int number : wanted)
        out += fmt::format("\n--- page {} ---\n{}\n", number, shownPage(pages[number - 1]));
    return out;
}

std::string PageRanges(const std::vector<int>& ascending) {
    std::vector<std::string> runs;
    for (std::size_t at = 0; at < ascending.size(); at++) {
        const int first = ascending[at];
        while (at + 1 < ascending.size() && ascending[at + 1] == ascending[at] + 1) at++;
        runs.push_back(ascending[at] == first ? std::to_string(first)
                                              : fmt::format("{}-{}", first, ascending[at]));
    }
    return runs.empty() ? "none" : text::Join(runs, ", ");
}

}  // namespace tools
