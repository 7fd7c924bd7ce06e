// What single tools, sequences and recipes do alike on a page.
#pragma once
#include "assistant/tools/browser/core/chat.h"

namespace tools {

struct Filling {
    std::string Text;
    std::string Choose{};  // the suggestion to pick
    bool Submit = false;   // Enter afterwards
};
// The sentence that tells it. `acted` is filled as far as it got.
base::Result<std::string> FillField(base::Context& ctx, browser::Page& page, const Filling& filling,
                                    const browser::Target& target, browser::Acted& acted);
std::vector<std::string> SplitKeys(std::string_view keys);  // "Tab, Shift+Tab; Enter"

// Waits until at least one visible element fits.
bool TargetShows(base::Context& ctx, browser::Page& page, browser::Duration limit,
                 const browser::Target& target);
// Presses the first of these controls that is there and can be pressed. Its label; empty when there was none.
std::string PressDismiss(base::Context& ctx, browser::Page& page, const std::vector<std::string>& names);

// With the line before and after each. `limit` counts characters.
std::string LinesMentioning(std::string_view text, std::string_view needle, std::size_t limit);

}  // namespace tools
