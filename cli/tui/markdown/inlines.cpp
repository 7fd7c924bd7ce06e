/*
 * Flattens the inline tree of one block into styled rows. LinesOf walks the block with a
 * lineWriter, which keeps a stack of styles: a container pushes its own on the way in and pops it
 * on the way out, and text takes the style on top. Line breaks start new rows, and links get their
 * address after their words.
 */
#include "cli/tui/markdown/inlines.h"

#include <utility>

#include "base/text.h"
#include "cli/tui/markdown/document.h"
#include "cli/tui/theme.h"

namespace cli::tui::markdown {
namespace {

term::Style styleOf(cmark_node* node) {
    return {.Bold = Is(node, "strong") || Is(node, "heading"),
            .Italic = Is(node, "emph"),
            .Struck = Is(node, "strikethrough")};
}

class lineWriter {
public:
    void Enter(cmark_node* node) {
        switch (cmark_node_get_type(node)) {
        case CMARK_NODE_TEXT:
        case CMARK_NODE_HTML_INLINE:  // "Vec<String>" is one too
            add(Written(cmark_node_get_literal(node)));
            break;
        case CMARK_NODE_CODE:
            add("`", theme::Faint);
            add(Written(cmark_node_get_literal(node)));
            add("`", theme::Faint);
            break;
        case CMARK_NODE_SOFTBREAK:  // models mean their line ends
        case CMARK_NODE_LINEBREAK:
            Lines.emplace_back();
            break;
        default:
            // Styles add up, so "strong" within "emph" is both bold and italic. The cases above
            // are leaves, which Walk never leaves, so they must push nothing or Leave would pop
            // out of step.
            styles.push_back(styles.back() | styleOf(node));
        }
    }

    void Leave(cmark_node* node) {
        styles.pop_back();
        if (Is(node, "link") || Is(node, "image")) addAddress(node);
    }

    term::Rows Lines{1};

private:
    void add(std::string_view text, term::Style style = {}) {
        for (bool first = true; const auto line : text::Split(text, "\n")) {
            // A row begins before each line but the first, which goes on in the row at hand.
            if (!std::exchange(first, false)) Lines.emplace_back();
            Lines.back().Add(line, styles.back() | style);
        }
    }

    // Always shown, so that no link can pretend to lead elsewhere.
    void addAddress(cmark_node* link) {
        const auto address = Written(cmark_node_get_url(link));
        auto* first = cmark_node_first_child(link);
        if (!first) return add(address);
        // Only a single child can be compared. With more, words stays empty and the address is
        // shown: "[here](a/b)" becomes "here (a/b)".
        const auto words = cmark_node_next(first) ? "" : Written(cmark_node_get_literal(first));
        if (!address.empty() && address != words && address != "mailto:" + words)
            add(" (" + address + ")", theme::Faint);
    }

    std::vector<term::Style> styles{1};
};

}  // namespace

term::Rows LinesOf(cmark_node* block) {
    lineWriter writer;
    Walk(block, [&](cmark_node* node, bool entering) {
        entering ? writer.Enter(node) : writer.Leave(node);
        return true;
    });
    return std::move(writer.Lines);
}

}  // namespace cli::tui::markdown
