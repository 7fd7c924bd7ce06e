// The pages of a PDF as the model reads them.
#pragma once
#include <string>
#include <vector>

namespace tools {

bool HasLittleText(std::string_view page);  // so it may be a scan or a chart
std::vector<int> PagesWithLittleText(const std::vector<std::string>& pages);

// Each page that has text, under a line with its number.
std::string PdfPlainText(const std::vector<std::string>& pages);
// The wanted pages, each cut when it is long. They count from 1, exist and ascend.
std::string PdfRead(std::string_view name, const std::vector<std::string>& pages,
                    const std::vector<int>& wanted);
std::string PageRanges(const std::vector<int>& ascending);  // "1-3, 5"

}  // namespace tools
