// A text as the Markdown library has taken it apart.
#pragma once
#include <cmark-gfm.h>

#include <functional>
#include <memory>
#include <string>
#include <string_view>

namespace cli::tui::markdown {

using Document = std::unique_ptr<cmark_node, void (*)(cmark_node*)>;
Document Parse(std::string_view text);

// One of the library's texts (null: none) as it was written.
std::string Written(const char* text);

bool Is(cmark_node* node, std::string_view type);  // for the nodes of extensions: "table", "tasklist"

// Visits `root` and all below it on the way in and, unless it is a leaf, on the way out. Answering false on the
// way in passes over the node. Nothing here recurses: a tree can be 100,000 deep.
void Walk(cmark_node* root, const std::function<bool(cmark_node* node, bool entering)>& visit);

}  // namespace cli::tui::markdown
