/*
 * Turns a table into rows in one of two shapes. columnWidths tries to fit the columns side by side
 * and gives nothing when they would get too narrow; LayOut then takes asRecords instead of
 * asColumns. Both shapes read the head from the first line and index each line by column without a
 * check, so they depend on every line having a cell for each column.
 */
#include "cli/tui/markdown/table.h"

#include <algorithm>
#include <numeric>
#include <optional>

#include "cli/tui/theme.h"

namespace cli::tui::markdown {
namespace {

using term::Row;
using term::Rows;

constexpr int gutter = 2;
constexpr int narrowest = 10;  // a column that wraps below this can't be read any more

// Columns start at their natural width, at least 1 and at most the whole width, and the widest
// gives up one at a time until all fit. For widths 1 and 29 in 24: 29 is capped to 24, the sum
// with the gutter is 27, and three steps leave 1 and 21.
std::optional<std::vector<int>> columnWidths(const Table& table, int width) {
    std::vector<int> widths(table.Alignments.size(), 1);
    for (const auto& line : table.Lines)
        for (std::size_t i = 0; i < widths.size(); i++)
            widths[i] = std::max(widths[i], std::min(line[i].Width(), width));
    const int gutters = gutter * (static_cast<int>(widths.size()) - 1);
    // Thirteen columns in 24 already need 24 for the gutters alone, with no room for any cell.
    if (gutters >= width) return std::nullopt;
    for (int over = std::reduce(widths.begin(), widths.end()) + gutters - width; over > 0; over--) {
        auto& widest = *std::ranges::max_element(widths);
        // When even the widest is down to the limit, no other column has more to give. Widths 14,
        // 11 and 10 in 24 shrink to 10 each, which with gutters is still 34, so the table becomes
        // records.
        if (widest <= narrowest) return std::nullopt;
        widest--;
    }
    return widths;
}

Rows sideBySide(const std::vector<Row>& cells, const std::vector<int>& widths,
                const std::vector<char>& alignments) {
    Rows rows;
    int left = 0;
    for (std::size_t i = 0; i < widths.size(); i++) {
        const auto wrapped = term::Wrap(cells[i], widths[i]);
        // The tallest cell so far decides the number of rows; shorter cells leave theirs
        // untouched.
        rows.resize(std::max(rows.size(), wrapped.size()));
        for (std::size_t n = 0; n < wrapped.size(); n++) {
            // Padding for an empty piece would only leave blanks at the end of the row.
            if (wrapped[n].IsEmpty()) continue;
            const int spare = widths[i] - wrapped[n].Width();
            // An odd rest in a centred cell goes to the right: of 3 spare, 1 comes before the
            // text.
            const int inset = alignments[i] == 'r' ? spare : alignments[i] == 'c' ? spare / 2 : 0;
            rows[n] = term::Pad(std::move(rows[n]), left + inset).Add(wrapped[n]);
        }
        left += widths[i] + gutter;
    }
    return rows;
}

Rows asColumns(const Table& table, const std::vector<int>& widths) {
    std::vector<Row> head, rules;
    for (std::size_t i = 0; i < widths.size(); i++) {
        head.push_back(term::Styled(table.Lines[0][i], theme::Bold));
        rules.push_back(term::Repeat("─", widths[i], theme::Faint));
    }
    // Head, rules and lines go through the same function with the same widths, which keeps them
    // aligned.
    auto rows = sideBySide(head, widths, table.Alignments);
    term::Append(rows, sideBySide(rules, widths, table.Alignments));
    for (std::size_t n = 1; n < table.Lines.size(); n++)
        term::Append(rows, sideBySide(table.Lines[n], widths, table.Alignments));
    return rows;
}

Rows asRecords(const Table& table, int width) {
    const auto& head = table.Lines[0];
    Rows rows;
    // A table with nothing but a head has no records, so its names are listed by themselves.
    if (table.Lines.size() == 1)
        for (const auto& name : head) term::Append(rows, term::Wrap(term::Styled(name, theme::Bold), width));
    for (std::size_t n = 1; n < table.Lines.size(); n++) {
        if (n > 1) rows.emplace_back();
        for (std::size_t i = 0; i < head.size(); i++) {
            auto row = term::Styled(head[i], theme::Bold);
            if (!row.IsEmpty()) row.Add(": ");
            term::Append(rows, term::Wrap(row.Add(table.Lines[n][i]), width));
        }
    }
    return rows;
}

}  // namespace

Rows LayOut(const Table& table, int width) {
    // Both shapes read Lines[0], so an empty table must not get past this.
    if (table.Lines.empty() || table.Alignments.empty()) return {};
    const auto widths = columnWidths(table, width);
    return widths ? asColumns(table, *widths) : asRecords(table, width);
}

}  // namespace cli::tui::markdown
