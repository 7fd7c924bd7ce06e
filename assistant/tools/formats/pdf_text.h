// The pages of a PDF as the model reads them.
#pragma once
#include "pdf/pdf.h"

namespace tools {

std::vector<int> PagesWithLittleText(const std::vector<pdf::Page>& pages);  // so they may be scans or charts
std::vector<int> RecognisedPages(const std::vector<pdf::Page>& pages);      // scans with more

// Each page that has text, under a line with its number.
std::string PdfPlainText(const std::vector<pdf::Page>& pages);
// The wanted pages, each cut when it is long. They count from 1, exist and ascend.
std::string PdfRead(std::string_view name, const std::vector<pdf::Page>& pages, const std::vector<int>& wanted);
std::string PageRanges(const std::vector<int>& ascending);  // "1-3, 5"

}  // namespace tools
