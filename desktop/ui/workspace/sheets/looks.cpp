/*
 * Turns workbook styles into looks made of CSS words and colors, and gives equal looks one number.
 * LookTable::Index translates a style when it first meets it, then finds or adds the look by its
 * JSON text. The small functions above it map the workbook's words to those the page can draw,
 * with an empty string for what needs no mention.
 */
#include "desktop/ui/workspace/sheets/looks.h"

#include "base/text.h"

namespace ui {
namespace {

std::string cssColor(const std::string& color) { return color.empty() ? "" : "#" + text::Lower(color); }

std::optional<BorderLook> borderLook(const xlsx::Style::Edge& edge) {
    // CSS has no dash-dot lines, so these become dashed or dotted. A double line takes 3 pixels:
    // two lines and the gap.
    constexpr std::tuple<std::string_view, int, const char*> lines[] = {
        {"thin", 1, "solid"},           {"medium", 2, "solid"},        {"dashed", 1, "dashed"},
        {"dotted", 1, "dotted"},        {"thick", 3, "solid"},         {"double", 3, "double"},
        {"hair", 1, "dotted"},          {"mediumDashed", 2, "dashed"}, {"dashDot", 1, "dashed"},
        {"mediumDashDot", 2, "dashed"}, {"dashDotDot", 1, "dotted"},   {"mediumDashDotDot", 2, "dotted"},
        {"slantDashDot", 2, "dashed"},
    };
    for (const auto& [line, width, style] : lines)
        if (line == edge.Line)
            return BorderLook{width, style, edge.Color.empty() ? "#000000" : cssColor(edge.Color)};
    // No line, or a word outside the table, means no border.
    return std::nullopt;
}

std::string horizontal(const std::string& word) {
    constexpr std::string_view same[] = {"left", "right", "center", "justify", "fill"};
    if (word == "centerContinuous") return "center";
    if (word == "distributed") return "justify";
    return text::IsOneOf(word, same) ? word : "";
}

std::string vertical(const std::string& word) {
    if (word == "center" || word == "justify" || word == "distributed") return "center";
    return word == "top" ? word : "";
}

CellLook lookOf(const xlsx::Style& style) {
    return {
        .Font = style.Font,
        .Size = style.Size,
        .Bold = style.Bold,
        .Italic = style.Italic,
        .Underline = style.Underline,
        .Strike = style.Strike,
        .Color = style.Color == "000000" ? "" : cssColor(style.Color),
        .Fill = cssColor(style.Fill),
        .H = horizontal(style.Horizontal),
        .V = vertical(style.Vertical),
        .Wrap = style.Wrap,
        .Indent = style.Indent,
        .Rotate = style.Rotation,
        .Top = borderLook(style.Top),
        .Right = borderLook(style.Right),
        .Bottom = borderLook(style.Bottom),
        .Left = borderLook(style.Left),
    };
}

}  // namespace

int LookTable::Index(int style) {
    if (const auto known = byStyle.find(style); known != byStyle.end()) return known->second;
    auto look = lookOf(styles.At(style));
    // The number offered is the place that push_back will fill, so it must be taken before the
    // look is added. If styles 3 and 7 give the same text, 7 gets the number of 3 and nothing is
    // added.
    const auto [place, isNew] = byLook.try_emplace(json::Write(look), looks.size());
    if (isNew) looks.push_back(std::move(look));
    return byStyle[style] = place->second;
}

}  // namespace ui
