// Small PDF files for tests.
#pragma once
#include <fmt/format.h>

#include <string>
#include <vector>

namespace test {

// A page for each text, which holds no brackets. "~" is shown as a form feed.
inline std::string PdfOf(const std::vector<std::string>& pages) {
    std::vector<std::string> objects{
        "<</Type/Catalog/Pages 2 0 R>>",
        "",
        "<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding<</Differences[126/uni000C]>>>>",
    };
    std::string kids;
    for (const auto& text : pages) {
        const auto drawn = fmt::format("BT/F 12 Tf 20 100 Td({})Tj ET", text);
        objects.push_back(fmt::format("<</Length {}>>stream\n{}\nendstream", drawn.size(), drawn));
        objects.push_back(fmt::format(
            "<</Type/Page/Parent 2 0 R/MediaBox[0 0 400 200]/Resources<</Font<</F 3 0 R>>>>/Contents {} 0 R>>",
            objects.size()));
        kids += fmt::format("{} 0 R ", objects.size());
    }
    objects[1] = fmt::format("<</Type/Pages/Kids[{}]/Count {}>>", kids, pages.size());

    std::string file = "%PDF-1.4\n", places = "0000000000 65535 f \n";
    for (std::size_t i = 0; i < objects.size(); i++) {
        places += fmt::format("{:010} 00000 n \n", file.size());
        file += fmt::format("{} 0 obj\n{}\nendobj\n", i + 1, objects[i]);
    }
    return file + fmt::format("xref\n0 {0}\n{1}trailer\n<</Size {0}/Root 1 0 R>>\nstartxref\n{2}\n%%EOF\n",
                              objects.size() + 1, places, file.size());
}

}  // namespace test
