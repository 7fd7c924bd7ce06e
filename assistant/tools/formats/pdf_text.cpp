#include "assistant/tools/formats/pdf_text.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include "base/text_forms.h"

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

bool HasLittleText(std::string_view page) {
    // What scanners, signing services and fax machines print on the picture of a page.
    static const RE2 stamp(
        R"((?im)^.*(scanned (with|by|using) |docusign envelope id|\bfax\b|)"
        R"([0-9]:[0-9]{2}\b.*\b(p|page|pg)[.:]? ?[0-9]|[0-9]:[0-9]{2}\b.* [0-9]+/[0-9]+\s*$).*$)");
    std::string own(page);
    RE2::GlobalReplace(&own, stamp, "");
    return text::CountRunes(text::OneLine(own)) < fewRunes;
}

std::vector<int> PagesWithLittleText(const std::vector<std::string>& pages) {
    std::vector<int> numbers;
    for (int number = 0; const auto& page : pages)
        if (++number; HasLittleText(page)) numbers.push_back(number);
    return numbers;
}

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
