// PDF files, read by poppler's programs: a hostile file costs a child's time and memory, both limited.
#pragma once
#include <string>
#include <vector>

#include "base/context.h"

namespace pdf {

struct Page {
    std::string Text;     // laid out as on the page; empty for one without
    bool IsScan = false;  // pictures cover it: its text, if any, was mostly recognised in them
};
// Errors begin with "parse PDF".
base::Result<std::vector<Page>> ReadPages(base::Context& ctx, std::string_view bytes);

struct OutlineItem {
    std::string Title;
    int Level = 1, Page = 0;  // 0: it leads to none
};
struct Document {
    std::vector<Page> Pages;  // their texts trimmed
    std::string Title, Author;
    std::vector<OutlineItem> Outline;  // at most 5000
};
base::Result<Document> Parse(base::Context& ctx, std::string_view bytes);  // fails as ReadPages does

base::Result<std::string> PagePicture(base::Context& ctx, std::string_view bytes, int page);  // a PNG

}  // namespace pdf
