// What single tools, sequences and recipes do alike on a page.
#pragma once
#include "assistant/tools/browser/core/acting.h"

namespace tools {

std::vector<std::string> SplitKeys(std::string_view keys);  // "Tab, Shift+Tab; Enter"

// Waits until at least one visible element fits.
bool TargetShows(base::Context& ctx, browser::Page& page, browser::Duration limit,
                 const browser::Target& target);
// Presses the first of these controls that is there and can be pressed. Its label; empty when there was none.
// None but what is called just so: on a page without the banner, "Close" begins "Close account".
std::string PressDismiss(base::Context& ctx, Acting& acting, const std::vector<std::string>& names);

// With the line before and after each. `limit` counts characters.
std::string LinesMentioning(std::string_view text, std::string_view needle, std::size_t limit);

}  // namespace tools
