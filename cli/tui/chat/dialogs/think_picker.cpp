/*
 * Translates between typed words, sdk::ThinkValue and the rows of a small list, all by way of one
 * table of modes. Parsing accepts a mode's label or one of its other words, while the picker deals
 * in labels alone, so a selected label can be parsed again.
 */
#include "cli/tui/chat/dialogs/think_picker.h"

#include <algorithm>

#include "base/text.h"
#include "cli/tui/theme.h"

namespace cli::tui::chat {
namespace {

// The order here is the order on the screen, and the cursor is an index into it. OtherWords are
// separated by spaces.
constexpr struct {
    std::string_view Label, Description, OtherWords;
} modes[] = {
    {"auto", "use the model default", "unset default"},
    {"on", "enable thinking", "true think thinking"},
    {"off", "disable thinking", "false nothink no-think"},
    {"low", "use low thinking effort", ""},
    {"medium", "use medium thinking effort", ""},
    {"high", "use high thinking effort", ""},
    {"max", "use maximum thinking effort", ""},
};
constexpr int modeCount = std::size(modes);

}  // namespace

base::Result<sdk::ThinkValue> ParseThinkValue(std::string_view text) {
    const auto word = text::Lower(text::Trim(text));
    // No word and "auto" both give the default value, which ThinkValueLabel shows as "auto".
    if (word.empty()) return {};
    for (const auto& mode : modes) {
        if (word != mode.Label && !text::IsOneOf(word, text::Words(mode.OtherWords))) continue;
        if (mode.Label == "auto") return {};
        if (mode.Label == "on" || mode.Label == "off") return sdk::ThinkValue(mode.Label == "on");
        // The levels have no other words, so the word is the label here: " HIGH " has become
        // "high". "nothink", by contrast, has matched "off" and given false above.
        return sdk::ThinkValue(word);
    }
    return base::Error("Usage: /think [auto|on|off|low|medium|high|max]");
}

std::string ThinkValueLabel(const sdk::ThinkValue& value) {
    if (value.IsBool()) return value.Bool() ? "on" : "off";
    return value.IsString() ? text::Lower(value.String()) : "auto";
}

ThinkPicker::ThinkPicker(const sdk::ThinkValue& current) {
    // A value whose label isn't in the table leaves the cursor on "auto".
    for (int at = 0; at < modeCount; at++)
        if (modes[at].Label == ThinkValueLabel(current)) cursor = at;
}

void ThinkPicker::Move(int rows) { cursor = std::clamp(cursor + rows, 0, modeCount - 1); }

std::string_view ThinkPicker::Selected() const { return modes[cursor].Label; }

term::Rows ThinkPicker::Rows(int room) const {
    // On a low screen the gaps go, and then each description moves behind its label.
    constexpr int around = 4, labelColumn = 10;
    // With seven modes, the gaps need 24 rows: title, seven times three, an empty row and the
    // help. Without gaps, two rows for each mode need 18. Below that a mode takes one row, 11 in
    // all.
    const bool gaps = room >= around + 3 * modeCount - 1, twoRows = room >= around + 2 * modeCount;
    term::Rows rows{term::Row("Thinking mode", theme::Bold)};
    for (int at = 0; at < modeCount; at++) {
        if (at == 0 || gaps) rows.emplace_back();
        const auto style = at == cursor ? theme::Bold : term::Style();
        rows.push_back(term::Row(at == cursor ? "› " : "  ", style).Add(modes[at].Label, style));
        // Either way the last row is now the one that the description belongs in.
        if (twoRows)
            rows.emplace_back("  ");
        else
            rows.back() = term::Pad(rows.back(), labelColumn);
        rows.back().Add(modes[at].Description, theme::Faint);
    }
    rows.emplace_back();
    rows.emplace_back("↑/↓ navigate • enter select • esc cancel", theme::Faint);
    return rows;
}

}  // namespace cli::tui::chat
