// A list that the person narrows by typing and moves through. What Enter and Esc mean is up to its owner.
#pragma once
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "cli/term/keys.h"
#include "cli/term/row.h"

namespace cli::tui {

struct SelectItem {
    std::string Name;
    std::string Description{};
    bool Recommended = false;         // these have to come first
    std::string AvailabilityBadge{};  // shown while the cursor is on it
};

// The last item, where what is typed can itself be chosen.
using TypedItem = std::function<std::optional<SelectItem>(const std::string& filter)>;

class Selector {
public:
    // Without a filter, the cursor begins on the item of the name `current`.
    Selector(std::string title, std::vector<SelectItem> items, std::string_view current,
             std::string_view filter, TypedItem typed = {});

    void Press(const term::Key& key);
    void Type(std::string_view text);
    void Move(int rows);

    const std::vector<SelectItem>& Filtered() const { return visible; }  // the best match first
    const SelectItem* Selected() const;                                  // null when nothing matches
    const std::string& Filter() const { return filter; }

    // With sections and descriptions; or `count` names around the cursor. `dark`: the terminal's background.
    term::Rows Full(bool dark) const;
    term::Rows Compact(int count, bool dark) const;

    std::string HelpText = "↑/↓ navigate • enter select • esc cancel";

private:
    void setFilter(std::string text);
    int boundary() const;
    int window() const;

    std::string title;
    std::vector<SelectItem> items;
    TypedItem typed;
    std::string filter;
    std::vector<SelectItem> visible;
    int cursor = 0;  // in `visible`
    int scroll = 0;  // of the rows behind the boundary
};

}  // namespace cli::tui
