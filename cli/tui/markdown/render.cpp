/*
 * Turns a piece of Markdown into rows of a given width. RenderPiece walks the parsed tree with a
 * blockWriter. Quotations and items put a margin on a stack and take its width from the room;
 * other blocks, lists aside, become rows at once and are not walked into. Leaving a node undoes
 * what entering it did, so the order of the walk keeps margins, room and list numbers in step.
 */
#include "cli/tui/markdown/render.h"

#include <cmark-gfm-core-extensions.h>
#include <fmt/format.h>

#include <utility>

#include "cli/tui/markdown/document.h"
#include "cli/tui/markdown/inlines.h"
#include "cli/tui/markdown/table.h"
#include "cli/tui/theme.h"

namespace cli::tui::markdown {
namespace {

using term::Row;
using term::Rows;

constexpr int leastRoom = 12;  // what is nested deeper is not indented any further
constexpr int codeIndent = 2;

Table tableOf(cmark_node* node) {
    const auto* alignments = cmark_gfm_extensions_get_table_alignments(node);
    Table table{.Alignments{alignments, alignments + cmark_gfm_extensions_get_table_columns(node)}};
    for (auto* line = cmark_node_first_child(node); line; line = cmark_node_next(line)) {
        auto& cells = table.Lines.emplace_back();
        for (auto* cell = cmark_node_first_child(line); cell; cell = cmark_node_next(cell)) {
            auto& row = cells.emplace_back();
            // A cell is one row here: its lines are joined by spaces, and the table's layout does
            // the folding.
            for (const auto& part : LinesOf(cell)) row.Add(row.IsEmpty() ? "" : " ").Add(part);
        }
        cells.resize(table.Alignments.size());
    }
    return table;
}

class blockWriter {
public:
    blockWriter(cmark_node* root, int width, Joint joint) : root(root), joint(joint), room(width) {}

    // False when the node is done with all that is in it.
    bool Enter(cmark_node* node) {
        if (node == root) return true;
        // A wish for a gap is kept until a row is written. A list asks for one, and its first item
        // writes it.
        gap = gap || beginsWithGap(node);
        switch (cmark_node_get_type(node)) {
        case CMARK_NODE_BLOCK_QUOTE:
            open(Row("│ ", theme::Faint), Row("│ ", theme::Faint));
            return true;
        case CMARK_NODE_LIST:
            // Bullet lists push a number too, so that Leave can pop one for any list. A list that
            // goes on counts from the joint, not from its own start.
            numbers.push_back(goesOn(node) ? joint.Number : cmark_node_get_list_start(node));
            return true;
        case CMARK_NODE_ITEM:
            openItem(node);
            return true;
        default:
            write(rowsOf(node));
            return false;
        }
    }

    void Leave(cmark_node* node) {
        if (node == root) return;
        if (cmark_node_get_type(node) == CMARK_NODE_LIST) return numbers.pop_back();
        // Without this row an empty item or quotation would never show its mark, for margins
        // appear only along with rows.
        if (!cmark_node_first_child(node)) write({Row()});
        close();
    }

    Rows Out;

private:
    // What a quotation or an item puts before each of its rows.
    struct margin {
        Row First, Further;
        bool Begun = false;
    };

    bool goesOn(cmark_node* node) const {
        return joint.How != Joint::Kind::NewBlock && node == cmark_node_first_child(root);
    }

    // A list looks the same tight or loose: which it is shows only at its end.
    bool beginsWithGap(cmark_node* node) const {
        auto* parent = cmark_node_parent(node);
        if (parent == root) return !goesOn(node);
        if (!cmark_node_previous(node) || cmark_node_get_type(node) == CMARK_NODE_ITEM) return false;
        // In an item, a second paragraph gets a gap, but a list right below the item's text does
        // not.
        return cmark_node_get_type(parent) != CMARK_NODE_ITEM || cmark_node_get_type(node) != CMARK_NODE_LIST;
    }

    void openItem(cmark_node* item) {
        const bool numbered = cmark_node_get_list_type(cmark_node_parent(item)) == CMARK_ORDERED_LIST;
        Row mark(numbered ? fmt::format("{}. ", numbers.back()++) : "• ");
        if (Is(item, "tasklist"))
            mark.Add(cmark_gfm_extensions_get_tasklist_item_checked(item) ? "[x] " : "[ ] ");
        // Further rows are indented by the mark's width: 3 columns for "9. ", 4 for "10. ".
        open(mark, term::Pad({}, mark.Width()));
    }

    void open(const Row& first, const Row& further) {
        // With a room of 15, a first bullet leaves 13; a second would leave 11, below 12, so it
        // gets no margin or mark. All that opens inside it is only counted as well, so that
        // close() can undo both kinds in the right order.
        if (tooDeep > 0 || room - first.Width() < leastRoom) {
            tooDeep++;
            return;
        }
        // Before the new margin is pushed, or the empty row would use up the item's mark.
        writeGap();
        room -= first.Width();
        margins.push_back({.First = first, .Further = further});
    }

    void close() {
        if (tooDeep > 0) {
            tooDeep--;
            return;
        }
        room += margins.back().First.Width();
        margins.pop_back();
    }

    Rows rowsOf(cmark_node* block) const {
        if (Is(block, "code_block")) return codeOf(block);
        if (Is(block, "table")) return LayOut(tableOf(block), room);
        if (Is(block, "thematic_break")) return {term::Repeat("─", room, theme::Faint)};
        if (Is(block, "html_block")) return linesOf(block, room, term::WrapText);
        Rows rows;
        for (const auto& line : LinesOf(block)) term::Append(rows, term::Wrap(line, room));
        return rows;
    }

    Rows codeOf(cmark_node* block) const {
        const auto language = Written(cmark_node_get_fence_info(block));
        // A fence that goes on does not name its language again.
        auto rows = language.empty() || goesOn(block) ? Rows() : term::WrapText(language, room, theme::Faint);
        term::Append(rows, term::Indent(codeIndent, linesOf(block, room - codeIndent, term::BreakText)));
        return rows;
    }

    static Rows linesOf(cmark_node* block, int width, decltype(term::WrapText) fold) {
        auto text = Written(cmark_node_get_literal(block));
        if (text.empty()) return {};
        // Only one newline goes, so empty lines at the end of the code are kept.
        if (text.ends_with('\n')) text.pop_back();
        return fold(text, width, {});
    }

    void write(const Rows& rows) {
        // A block without rows leaves the gap waiting for the next one.
        if (!rows.empty()) writeGap();
        for (const auto& row : rows) writeRow(row);
    }

    void writeGap() {
        // The wish is used up even where no row is written: at the very start of the output, with
        // no rows before it.
        if (std::exchange(gap, false) && (joint.RowsBefore || !Out.empty())) writeRow({});
    }

    void writeRow(const Row& row) {
        Row whole;
        // The first row written inside a margin takes its mark, all later ones the filler.
        for (auto& margin : margins)
            whole.Add(std::exchange(margin.Begun, true) ? margin.Further : margin.First);
        if (row.IsEmpty()) {
            const auto marks = whole.Text();
            // An empty row keeps its marks but no spaces after them: "│ " becomes "│". If the
            // margins are all spaces, nothing is found, npos + 1 is 0 and the row is cut to
            // nothing.
            whole = term::Cut(whole, term::Width(marks.substr(0, marks.find_last_not_of(' ') + 1)));
        }
        Out.push_back(std::move(whole.Add(row)));
    }

    cmark_node* const root;
    const Joint joint;
    // The width less that of all margins on the stack; open() and close() must change both
    // together.
    int room;
    std::vector<margin> margins;
    int tooDeep = 0;           // the open quotations and items that have no margin
    std::vector<int> numbers;  // of the next item in each open list
    bool gap = false;          // an empty row comes before the next
};

}  // namespace

Rows RenderPiece(std::string_view text, int width, Joint joint) {
    const auto document = Parse(text);
    blockWriter writer(document.get(), width, joint);
    Walk(document.get(), [&](cmark_node* node, bool entering) {
        if (entering) return writer.Enter(node);
        writer.Leave(node);
        return true;
    });
    return std::move(writer.Out);
}

}  // namespace cli::tui::markdown
