/*
 * Turns the host's models into the rows of a Selector and turns the chosen row back into its
 * model. The rows come from a sorted copy, while the picker keeps the options in the order it was
 * given, so the two are joined by exact name and not by position. That join relies on names being
 * trimmed and unique, which is what NormalizeModelOptions provides.
 */
#include "cli/tui/chat/dialogs/model_picker.h"

#include <algorithm>
#include <set>

#include "base/text.h"
#include "internal/refname/refname.h"

namespace cli::tui::chat {
namespace {

constexpr int inlineNames = 5;
constexpr int aroundNames = 4;  // the compact form's other rows

// The number is a rank, and the sort is stable, so models of equal rank keep the host's order.
// With a recommended "a", a local current "b" and a cloud "c", the order is a, b, c; with
// currentFirst it is b, a, c.
std::vector<SelectItem> selectorItems(std::vector<ModelOption> options, const std::string& current,
                                      bool currentFirst) {
    std::ranges::stable_sort(options, {}, [&](const ModelOption& option) {
        if (currentFirst && option.Name == current) return 0;
        if (option.Recommended) return 1;
        if (option.Name == current) return 2;
        return option.Cloud ? 4 : 3;
    });
    std::vector<SelectItem> items;
    // The row's Recommended flag is wider than the option's: just a cloud model that is neither
    // current nor recommended goes without it.
    for (const auto& option : options)
        items.push_back({.Name = option.Name,
                         .Description = option.Description,
                         .Recommended = option.Name == current || !option.Cloud || option.Recommended,
                         .AvailabilityBadge = option.AvailabilityBadge});
    return items;
}

// The returned function owns its copy of the options, because it outlives this call inside the
// Selector. It offers nothing when the typed name equals a listed one, whatever the case and with
// or without the cloud source.
TypedItem unlistedItem(std::vector<ModelOption> options) {
    return [options = std::move(options)](const std::string& filter) -> std::optional<SelectItem> {
        const std::string name(text::Trim(filter));
        const auto isIt = [&](const ModelOption& option) {
            return text::EqualFold(option.Name, name) ||
                   text::EqualFold(option.Name, refname::WithCloudSource(name));
        };
        if (name.empty() || std::ranges::any_of(options, isIt)) return std::nullopt;
        return SelectItem{.Name = name, .AvailabilityBadge = "as typed; your cloud doesn't list it"};
    };
}

}  // namespace

std::vector<ModelOption> NormalizeModelOptions(std::vector<ModelOption> options) {
    std::vector<ModelOption> kept;
    std::set<std::string> names;
    for (auto& option : options) {
        option.Name = text::Trim(option.Name);
        option.Description = text::Trim(option.Description);
        // Of names that differ only in case or outer spaces, the first is kept with its own
        // spelling.
        if (!option.Name.empty() && names.insert(text::Lower(option.Name)).second)
            kept.push_back(std::move(option));
    }
    std::ranges::stable_partition(kept, &ModelOption::Recommended);
    return kept;
}

ModelPicker::ModelPicker(std::vector<ModelOption> options, const std::string& current, std::string_view filter,
                         bool atStart, bool takesUnlisted)
    : List("Select model", selectorItems(options, current, atStart), atStart ? current : "", filter,
           takesUnlisted ? unlistedItem(options) : TypedItem()),
      options(std::move(options)),
      atStart(atStart) {
    List.HelpText = "↑/↓ navigate • enter select • type search • esc cancel";
}

// The pointer leads into this picker's own options, so copy the model before the picker is
// destroyed.
const ModelOption* ModelPicker::Selected() const {
    const auto* item = List.Selected();
    const auto found = item ? std::ranges::find(options, item->Name, &ModelOption::Name) : options.end();
    return found == options.end() ? nullptr : &*found;
}

term::Rows ModelPicker::Rows(const Screen& screen) const {
    if (!atStart) return List.Compact(inlineNames, screen.Dark);
    // Every recommended model is in the full form: of too many, the cursor would be above the screen.
    const auto full = List.Full(screen.Dark);
    // With a Room of 24, the compact form gets 20 rows for names.
    return std::ssize(full) <= screen.Room ? full : List.Compact(screen.Room - aroundNames, screen.Dark);
}

}  // namespace cli::tui::chat
