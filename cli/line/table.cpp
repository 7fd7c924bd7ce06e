#include "cli/line/table.h"

#include <algorithm>

#include "base/text.h"

namespace cli {

std::string tableText(const std::vector<std::vector<std::string>>& rows) {
    std::vector<int> widths;
    for (const auto& row : rows) {
        widths.resize(std::max(widths.size(), row.size()));
        for (std::size_t i = 0; i < row.size(); i++) widths[i] = std::max(widths[i], text::Width(row[i]));
    }
    std::string out;
    for (const auto& row : rows) {
        std::string line;
        for (std::size_t i = 0; i < row.size(); i++)
            line += row[i] + std::string(static_cast<std::size_t>(widths[i] - text::Width(row[i]) + 4), ' ');
        out.append(line, 0, line.find_last_not_of(' ') + 1) += '\n';
    }
    return out;
}

}  // namespace cli
