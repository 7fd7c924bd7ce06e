/*
 * Keeps a list that is narrowed by typing, and draws it as rows. Every change of the filter goes
 * through setFilter, which builds the visible items anew, ranks them and puts the cursor back on
 * top; other movement goes through Move, which keeps cursor and scroll in range. Full and Compact
 * only read that state and hand it to a painter. The cursor counts from the first visible item,
 * the scroll from the first one behind the recommended.
 */
#include "cli/tui/selector.h"

#include <fmt/format.h>

#include <algorithm>
#include <optional>
#include <tuple>

#include "base/text.h"
#include "cli/tui/theme.h"

namespace cli::tui {
namespace {

using term::Row;

constexpr int pageRows = 10, leastRows = 3;

// Tier, position, how much longer the name is, not recommended, name: the smaller, the better.
using score = std::tuple<int, std::size_t, std::size_t, bool, std::string>;

// Nothing means no match. The tiers are 0 for the same name, 1 for a name that begins with the
// query, 2 for one that contains it, 3 for a match in the description alone and 4 without a query.
// The query has to come trimmed and in lower case, as setFilter passes it.
std::optional<score> matchScore(const SelectItem& item, const std::string& query) {
    const auto name = text::Lower(text::Trim(item.Name)),
               description = text::Lower(text::Trim(item.Description));
    // Still reached when the filter consists of blanks: all items then match, the recommended ones
    // first, the rest by name.
    if (query.empty()) return score{4, 0, 0, !item.Recommended, name};
    // The name can be shorter than the query when just the description matches. The minimum keeps
    // the unsigned difference at 0 then, instead of wrapping to a huge number.
    const auto longer = text::CountRunes(name) - std::min(text::CountRunes(name), text::CountRunes(query));
    if (const auto at = name.find(query); at != name.npos) {
        const int tier = name == query ? 0 : at == 0 ? 1 : 2;
        // For "code", "mycode" has position 2 and "deepcoder" position 4, so "mycode" comes first
        // whatever their lengths.
        return score{tier, text::CountRunes(name.substr(0, at)), longer, !item.Recommended, name};
    }
    if (const auto at = description.find(query); at != description.npos)
        return score{3, text::CountRunes(description.substr(0, at)), longer, !item.Recommended, name};
    return std::nullopt;
}

// An exact name wins over one that differs by what follows a colon: "atlas" finds "atlas:8b", and
// "nova:latest" finds "nova". The colon in the comparison keeps "nova" from finding "novax".
// Without any match the cursor goes to the first item.
int cursorForCurrent(const std::vector<SelectItem>& items, const std::string& current) {
    if (current.empty()) return 0;
    auto found = std::ranges::find(items, current, &SelectItem::Name);
    if (found == items.end())
        found = std::ranges::find_if(items, [&](const auto& item) {
            return item.Name.starts_with(current + ":") || current.starts_with(item.Name + ":");
        });
    return found == items.end() ? 0 : static_cast<int>(found - items.begin());
}

// Puts the selector's rows together, in the greys for the terminal's background.
class painter {
public:
    explicit painter(bool dark) : dark(dark) {}

    void Top(const std::string& title, const std::string& filter) {
        Rows.push_back(Row(title, theme::Bold).Add(" "));
        if (filter.empty()) Rows.back().Add("Type to filter...", aside());
        Rows.back().Add(filter, {.Colour = grey(235, 252)});
    }
    void Heading(std::string_view text) { add(2, text, {.Bold = true, .Colour = grey(240, 249)}); }
    void Name(const SelectItem& item, bool underCursor) {
        if (!underCursor) return add(4, item.Name, {});
        // Indent 2 and the mark with its blank take as much room as the indent of 4 above, so
        // names don't shift as the cursor passes.
        add(2, "▸ " + item.Name, {.Bold = true, .Background = grey(254, 236)});
        if (!item.AvailabilityBadge.empty()) Rows.back().Add(" (" + item.AvailabilityBadge + ")", muted());
    }
    void Description(const SelectItem& item) {
        if (!item.Description.empty()) add(6, item.Description, muted());
    }
    void Above(int count) {
        if (count > 0) add(6, fmt::format("... {} more above", count), aside());
    }
    void Below(int count) {
        if (count > 0) add(6, fmt::format("... and {} more", count), aside());
    }
    void NoMatches() { add(4, "(no matches)", muted()); }
    void Help(std::string_view text) { add(0, text, {.Colour = 244}); }
    void Gap() { Rows.emplace_back(); }

    term::Rows Rows;

private:
    std::int16_t grey(std::int16_t onLight, std::int16_t onDark) const { return dark ? onDark : onLight; }
    term::Style muted() const { return {.Colour = grey(242, 246)}; }
    term::Style aside() const { return muted() | term::Style{.Italic = true}; }
    void add(int indent, std::string_view text, term::Style style) {
        // The style covers the text but not the indent, so the cursor's background begins at its
        // mark.
        Rows.push_back(term::Pad({}, indent).Add(text, style));
    }

    const bool dark;
};

}  // namespace

Selector::Selector(std::string title, std::vector<SelectItem> items, std::string_view current,
                   std::string_view filter, TypedItem typed)
    : title(std::move(title)), items(std::move(items)), typed(std::move(typed)) {
    // Trimmed first, so that a filter of blanks counts as none and the current item is still
    // looked up.
    setFilter(std::string(text::Trim(filter)));
    // Move also sets the scroll, which brings a current item far down the list into the window.
    // `this->` is needed because the parameter has the member's name.
    if (this->filter.empty()) Move(cursorForCurrent(visible, std::string(current)));
}

void Selector::setFilter(std::string text) {
    filter = std::move(text);
    cursor = scroll = 0;
    // Starts from all items each time, so that a shortened filter brings back what a longer one
    // had dropped.
    visible = items;
    if (filter.empty()) return;
    const auto query = text::Lower(text::Trim(filter));
    const auto scoreOf = [&](const SelectItem& item) { return matchScore(item, query); };
    // Must come before sorting: an empty score compares as smaller than any other and would put
    // the misses on top.
    std::erase_if(visible, [&](const auto& item) { return !scoreOf(item); });
    // Items with equal scores keep the order in which they were given.
    std::ranges::stable_sort(visible, {}, scoreOf);
    // Added after the sort, so it stands last however well its name would match. It gets the
    // filter as typed, not the lowered query.
    if (auto item = typed ? typed(filter) : std::nullopt) visible.push_back(*std::move(item));
}

void Selector::Type(std::string_view text) { setFilter(filter + std::string(text)); }

void Selector::Press(const term::Key& key) {
    if (key.Name == "up") return Move(-1);
    if (key.Name == "down") return Move(1);
    if (key.Name == "pgup") return Move(-pageRows);
    if (key.Name == "pgdown") return Move(pageRows);
    if (key.Name == "backspace" && !filter.empty()) {
        // Steps forward one character at a time until a single one is left, since its length in
        // bytes can't be told from the end: an emoji with a skin tone is two code points but one
        // character.
        std::string_view last = filter;
        while (text::FirstCharacter(last).size() < last.size())
            last.remove_prefix(text::FirstCharacter(last).size());
        return setFilter(filter.substr(0, filter.size() - last.size()));
    }
    if (key.Name != "space" && !key.Text().empty()) Type(key.Text());
}

// The recommended items before it are always shown; those behind it scroll in a window.
int Selector::boundary() const {
    if (!filter.empty()) return 0;
    // Counts the recommended items at the front up to the first other one, so a recommended item
    // behind that falls into the scrolling part. With a filter the ranking mixes them, and
    // everything scrolls.
    return static_cast<int>(std::ranges::find(visible, false, &SelectItem::Recommended) - visible.begin());
}

// Two recommended items leave a window of 8; from seven on it stays at 3.
int Selector::window() const { return std::max(leastRows, pageRows - boundary()); }

void Selector::Move(int rows) {
    // Stops at both ends instead of going round. The inner maximum keeps the range valid for an
    // empty list.
    cursor = std::clamp(cursor + rows, 0, std::max(static_cast<int>(visible.size()) - 1, 0));
    const int row = std::max(cursor - boundary(), 0);
    // Scrolls no further than needed to show the cursor. With 2 recommended items and the cursor
    // on 10, the row is 8 and the window 8, so a scroll of 0 becomes 1. On a recommended item the
    // row is 0, which scrolls back to the top.
    scroll = std::clamp(scroll, row - window() + 1, row);
}

// Points into the visible items, so it holds only until the filter changes.
const SelectItem* Selector::Selected() const { return visible.empty() ? nullptr : &visible[cursor]; }

term::Rows Selector::Full(bool dark) const {
    painter paint(dark);
    const auto section = [&](std::string_view heading, int start, int end) {
        paint.Heading(heading);
        for (int at = start; at < end; at++) {
            paint.Name(visible[at], at == cursor);
            paint.Description(visible[at]);
        }
    };
    const int count = static_cast<int>(visible.size());
    paint.Top(title, filter);
    paint.Gap();
    if (count == 0) paint.NoMatches();
    if (boundary() > 0) section("Recommended", 0, boundary());
    // Leaves out the second heading when all items are recommended or nothing matches.
    if (boundary() < count) {
        const int start = boundary() + scroll, end = std::min(start + window(), count);
        if (filter.empty()) paint.Gap();
        section(filter.empty() ? "More" : "Top Results", start, end);
        paint.Below(count - end);
    }
    paint.Gap();
    paint.Help(HelpText);
    return paint.Rows;
}

term::Rows Selector::Compact(int count, bool dark) const {
    const int all = static_cast<int>(visible.size()), shown = std::min(std::max(count, 1), all);
    // Centres the cursor where the ends allow it: for 3 of 12 names with the cursor on 6, it
    // starts at 5, which leaves 5 above and 4 below. The scroll plays no part here.
    const int start = std::clamp(cursor - shown / 2, 0, all - shown);
    painter paint(dark);
    paint.Top(title, filter);
    if (all == 0) paint.NoMatches();
    paint.Above(start);
    for (int at = start; at < start + shown; at++) paint.Name(visible[at], at == cursor);
    paint.Below(all - start - shown);
    paint.Help(HelpText);
    return paint.Rows;
}

}  // namespace cli::tui
