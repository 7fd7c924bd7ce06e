#include "assistant/tools/formats/pdf_text.h"

#include <fmt/format.h>

#include "base/text.h"

namespace tools {
namespace {

constexpr std::size_t fewRunes = 20;
constexpr std::size_t maxPageRunes = 16'000;

std::string shownPage(std::string_view page) {
    if (page.empty())
        return "[No text on this page: it is a picture, a chart or a scan. Use action=view to see it.]";
    if (HasLittleText(page))
        return fmt::format(
            "[Only a few words of text: if this page is a chart, a picture or a scan, use action=view to see "
            "it.]\n{}",
            page);
    const auto start = text::CutRunes(page, maxPageRunes);
    return fmt::format("{}{}", start, start.size() < page.size() ? "\n[page text cut short]" : "");
}

}  // namespace

bool HasLittleText(std::string_view page) { return text::CountRunes(page) < fewRunes; }

std::string PdfPlainText(const std::vector<std::string>& pages) {
    std::vector<std::string> parts;
    for (std::size_t i = 0; i < pages.size(); i++)
        if (!text::Trim(pages[i]).empty()) parts.push_back(fmt::format("--- page {} ---\n{}", i + 1, pages[i]));
    return text::Join(parts, "\n\n");
}

std::string PdfRead(std::string_view name, const std::vector<std::string>& pages,
                    const std::vector<int>& wanted) {
    auto out = fmt::format("{}, pages {} of {}.\n", name, PageRanges(wanted), pages.size());
    for (const int number : wanted)
        out += fmt::format("\n--- page {} ---\n{}\n", number, shownPage(text::Trim(pages[number - 1])));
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
