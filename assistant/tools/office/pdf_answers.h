// What read_pdf tells of a document.
#pragma once
#include "pdf/pdf.h"

namespace tools {

inline constexpr std::size_t PagesToRead = 5, PagesToView = 3;  // in one call

struct PageChoice {
    std::vector<int> Pages;
    std::string Note;  // of those beyond the limit
};
base::Result<PageChoice> PdfPages(std::string_view asked, std::size_t count, std::size_t limit);  // "2,5-7"

std::string PdfInfo(std::string_view name, const pdf::Document& document);
std::string PdfSearch(std::string_view name, const pdf::Document& document, std::string_view query);

}  // namespace tools
