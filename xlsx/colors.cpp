/*
 * Resolves an XML colour element to six hex digits. The constructor gathers the theme's colours
 * and the palette once; Of then picks one by the element's attributes and applies its tint.
 */
#include "xlsx/colors.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "base/text.h"
#include "xlsx/texts.h"

namespace xlsx {
namespace {

// Darker or lighter, with the same hue and saturation.
std::string tinted(unsigned rgb, double tint) {
    const double channels[] = {(rgb >> 16) / 255.0, (rgb >> 8 & 255) / 255.0, (rgb & 255) / 255.0};
    const auto [least, most] = std::ranges::minmax(channels);
    const auto before = (least + most) / 2;
    const auto after = tint < 0 ? before * (1 + tint) : before * (1 - tint) + tint;
    const auto room = [](double lightness) { return 1 - std::abs(2 * lightness - 1); };
    // Scaling by the room at each lightness keeps the saturation. Greys have no spread, and for
    // black and white the division would be by 0. FF0000 with a tint of 0.5 goes from lightness
    // 0.5 to 0.75, its spread is 0.5, and FF8080 comes out.
    const auto spread = least == most ? 0 : room(after) / room(before);
    std::string digits;
    for (const auto channel : channels)
        digits += fmt::format("{:02X}", std::lround(255 * (after + (channel - before) * spread)));
    return digits;
}

}  // namespace

Colors::Colors(xml::Node styleSheet, xml::Node theme) {
    const auto scheme = xml::Child(xml::Child(theme, "themeElements"), "clrScheme");
    // The theme attribute counts in this order, light before dark. A missing colour leaves an
    // empty entry, so that the others keep their numbers.
    for (const auto name : {"lt1", "dk1", "lt2", "dk2", "accent1", "accent2", "accent3", "accent4", "accent5",
                            "accent6", "hlink", "folHlink"}) {
        const auto color = xml::Child(scheme, name).first_child();
        themed.push_back(color.attribute(xml::Name(color) == "sysClr" ? "lastClr" : "val").value());
    }
    if (!scheme) themed = {"FFFFFF", "000000"};
    for (auto color : xml::Children(xml::Child(xml::Child(styleSheet, "colors"), "indexedColors"), "rgbColor"))
        indexed.push_back(color.attribute("rgb").value());
    if (indexed.empty())
        for (auto color : text::Words(texts::palette)) indexed.emplace_back(color);
}

std::string Colors::Of(xml::Node color) const {
    std::string_view digits = color.attribute("rgb").value();
    // A missing attribute gives -1, as unsigned the largest number, which fails the range check. A
    // theme colour wins over the other two.
    if (const auto place = color.attribute("indexed").as_uint(-1); digits.empty() && place < indexed.size())
        digits = indexed[place];
    if (const auto place = color.attribute("theme").as_uint(-1); place < themed.size()) digits = themed[place];
    // Eight digits begin with the opacity.
    if (digits.size() == 8) digits.remove_prefix(2);
    unsigned rgb = 0;
    if (digits.size() != 6 ||
        std::from_chars(digits.data(), digits.data() + 6, rgb, 16).ptr != digits.data() + 6)
        return {};
    const auto tint = color.attribute("tint").as_double();
    return tinted(rgb, std::abs(tint) <= 1 ? tint : 0);
}

}  // namespace xlsx
