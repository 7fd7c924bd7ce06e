#include "cli/tui/markdown/stream.h"

#include <algorithm>

#include "base/text.h"
#include "cli/tui/markdown/document.h"

namespace cli::tui::markdown {
namespace {

std::size_t startOfLine(std::string_view text, int number) {
    std::size_t at = 0;
    while (--number > 0) at = text.find('\n', at) + 1;
    return at;
}

// Whether the text ends inside this block of code, behind one of its lines at least.
bool isOpenFence(cmark_node* block, std::string_view text) {
    int length = 0, offset = 0;
    char character = 0;
    if (!cmark_node_get_fenced(block, &length, &offset, &character)) return false;
    const auto lines = std::ranges::count(std::string_view(cmark_node_get_literal(block)), '\n');
    return lines > 0 && cmark_node_get_start_line(block) + lines == std::ranges::count(text, '\n');
}

int itemsIn(cmark_node* list) {
    int count = 0;
    for (auto* item = cmark_node_first_child(list); item; item = cmark_node_next(item)) count++;
    return count;
}

}  // namespace

void Stream::Add(std::string_view text) {
    tail += text::ReplaceAll(text, "\r", "");  // the library would count lines by it, and we don't
    if (!text.contains('\n')) return;
    while (settleSome()) {
    }
}

void Stream::Finish() {
    settleUpTo(tail.size());
    joint = {};
}

term::Rows Stream::Live() const { return rowsOf(tail); }

// Only whole lines count: an unfinished one may still turn into something else.
bool Stream::settleSome() {
    const auto whole = std::string_view(tail).substr(0, tail.rfind('\n') + 1);
    const auto document = Parse(whole);
    auto* last = cmark_node_last_child(document.get());
    if (!last) return false;

    // A table begins where the paragraph right above it does, whose own start is then told as 0.
    auto* first = cmark_node_first_child(document.get());
    const int line = cmark_node_get_start_line(last);
    if (first != last) {
        if (cmark_node_next(first) == last && cmark_node_get_start_line(first) == 0) return false;
        if (line <= 1) return false;
        settleUpTo(startOfLine(whole, line));
        joint = {};
        return true;
    }
    if (const int items = Is(last, "list") ? itemsIn(last) : 0; items > 1) {
        const int number = joint.How == Joint::Kind::SameList ? joint.Number : cmark_node_get_list_start(last);
        settleUpTo(startOfLine(whole, cmark_node_get_start_line(cmark_node_last_child(last))));
        joint = {.How = Joint::Kind::SameList, .Number = number + items - 1};
    } else if (isOpenFence(last, whole)) {
        const std::string opening(whole.substr(0, startOfLine(whole, line + 1)));
        settleUpTo(whole.size());
        tail.insert(0, opening);
        joint = {.How = Joint::Kind::SameFence};
    }
    return false;
}

void Stream::settleUpTo(std::size_t end) {
    term::Append(settled, rowsOf(std::string_view(tail).substr(0, end)));
    tail.erase(0, end);
}

term::Rows Stream::rowsOf(std::string_view text) const {
    if (text.empty()) return {};
    return RenderPiece(text, width, {.How = joint.How, .Number = joint.Number, .RowsBefore = !settled.empty()});
}

term::Rows Render(std::string_view text, int width) {
    return RenderPiece(text::ReplaceAll(text, "\r", ""), width, {});
}

}  // namespace cli::tui::markdown
