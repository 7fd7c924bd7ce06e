// Small PDF files for tests.
#pragma once
#include <fmt/format.h>

#include <string>
#include <vector>

namespace test {

// The default is a page without pictures whose text is visible.
struct PdfScan {
    int Pictures = 0;  // that cover a page, in strips
    bool HidesText = false;
};

// A page for each text, which holds no brackets. "~" is shown as a form feed.
inline std::string PdfOf(const std::vector<std::string>& pages, std::vector<PdfScan> scans = {}) {
    scans.resize(pages.size());
    // The object at index i has the number i + 1. The second, the page tree, is filled in once the
    // pages have numbers. The font maps code 126, "~", to a form feed.
    std::vector<std::string> objects{
        "<</Type/Catalog/Pages 2 0 R>>",
        "",
        "<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding<</Differences[126/uni000C]>>>>",
        "<</Type/XObject/Subtype/Image/Width 400/Height 200/ColorSpace/DeviceGray/BitsPerComponent 1/Length 0>>"
        "stream\n\nendstream",
    };
    std::string kids;
    for (std::size_t page = 0; page < pages.size(); page++) {
        const auto& [strips, hidesText] = scans[page];
        std::string drawn;
        // Four strips are 50 points high each and start at 0, 50, 100 and 150. The count should
        // divide 200, or a gap stays at the top.
        for (int strip = 0; strip < strips; strip++)
            drawn += fmt::format("q 400 0 0 {0} 0 {1} cm/P Do Q ", 200 / strips, 200 / strips * strip);
        // Text rendering mode 3 draws nothing, but the text can still be extracted.
        drawn += fmt::format("BT/F 12 Tf {} Tr 14 TL 20 100 Td(", hidesText ? 3 : 0);
        for (const char c : pages[page]) drawn += c == '\n' ? ")Tj T*(" : std::string(1, c);
        drawn += ")Tj ET";
        objects.push_back(fmt::format("<</Length {}>>stream\n{}\nendstream", drawn.size(), drawn));
        // The contents were pushed just before, so the size is their number: 5 for the first page,
        // which itself becomes 6.
        objects.push_back(
            fmt::format("<</Type/Page/Parent 2 0 R/MediaBox[0 0 400 200]"
                        "/Resources<</Font<</F 3 0 R>>/XObject<</P 4 0 R>>>>/Contents {} 0 R>>",
                        objects.size()));
        kids += fmt::format("{} 0 R ", objects.size());
    }
    objects[1] = fmt::format("<</Type/Pages/Kids[{}]/Count {}>>", kids, pages.size());

    std::string file = "%PDF-1.4\n", places = "0000000000 65535 f \n";
    for (std::size_t i = 0; i < objects.size(); i++) {
        // Taken before the object is appended, so it is the offset where the object starts. Each
        // entry must be exactly 20 bytes long.
        places += fmt::format("{:010} 00000 n \n", file.size());
        file += fmt::format("{} 0 obj\n{}\nendobj\n", i + 1, objects[i]);
    }
    return file + fmt::format("xref\n0 {0}\n{1}trailer\n<</Size {0}/Root 1 0 R>>\nstartxref\n{2}\n%%EOF\n",
                              objects.size() + 1, places, file.size());
}

}  // namespace test
