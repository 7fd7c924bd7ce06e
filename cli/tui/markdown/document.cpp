#include "cli/tui/markdown/document.h"

#include <cmark-gfm-core-extensions.h>

#include <algorithm>

#include "base/text.h"

namespace cli::tui::markdown {
namespace {

// A link definition ("[1]: address") would leave no trace in the tree, and change the meaning of text far
// away. The library never sees one: its colon is swapped for a code that is no character.
constexpr std::string_view definition = "]:", hiddenDefinition = "]\uFDD0";

// The library fills every row of a table up to the width of its head: a few kB could take gigabytes.
constexpr std::size_t maxCells = 200'000;
// At every line that could be the rule below a table's head, it reads the whole paragraph again.
constexpr std::size_t maxReadAgain = 1'000'000;

bool looksLikeRule(std::string_view line) {
    return line.contains('-') && line.find_first_not_of("|-: \t\v\f>") == line.npos;
}

bool mayHoldTables(std::string_view text) {
    std::size_t cells = 0, columns = 0, readAgain = 0, paragraph = 0;
    for (const auto line : text::Split(text, "\n")) {
        columns = line.empty() ? 0 : std::max(columns, static_cast<std::size_t>(std::ranges::count(line, '|')));
        cells += columns;
        paragraph = line.empty() ? 0 : paragraph + line.size();
        if (looksLikeRule(line)) readAgain += paragraph;
    }
    return cells <= maxCells && readAgain <= maxReadAgain;
}

}  // namespace

Document Parse(std::string_view text) {
    cmark_gfm_core_extensions_ensure_registered();
    const std::unique_ptr<cmark_parser, void (*)(cmark_parser*)> parser(
        cmark_parser_new(CMARK_OPT_STRIKETHROUGH_DOUBLE_TILDE), cmark_parser_free);
    const auto allow = [&](const char* name) {
        cmark_parser_attach_syntax_extension(parser.get(), cmark_find_syntax_extension(name));
    };
    allow("strikethrough");
    allow("tasklist");
    if (mayHoldTables(text)) allow("table");
    const auto source = text::ReplaceAll(text, definition, hiddenDefinition);
    cmark_parser_feed(parser.get(), source.data(), source.size());
    return {cmark_parser_finish(parser.get()), cmark_node_free};
}

std::string Written(const char* text) {
    return text ? text::ReplaceAll(text, hiddenDefinition, definition) : "";
}

bool Is(cmark_node* node, std::string_view type) { return cmark_node_get_type_string(node) == type; }

void Walk(cmark_node* root, const std::function<bool(cmark_node*, bool)>& visit) {
    const std::unique_ptr<cmark_iter, void (*)(cmark_iter*)> at(cmark_iter_new(root), cmark_iter_free);
    for (cmark_event_type event; (event = cmark_iter_next(at.get())) != CMARK_EVENT_DONE;) {
        auto* node = cmark_iter_get_node(at.get());
        const bool entering = event == CMARK_EVENT_ENTER;
        if (!visit(node, entering) && entering) cmark_iter_reset(at.get(), node, CMARK_EVENT_EXIT);
    }
}

}  // namespace cli::tui::markdown
