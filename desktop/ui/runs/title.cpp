/*
 * Finds a chat's sidebar name by trying the trimmed title, then the first message without its run
 * wrapping and joined into one line, then a fixed placeholder. The first that isn't empty wins.
 */
#include "desktop/ui/runs/title.h"

#include <fmt/ranges.h>
#include <re2/re2.h>

#include "base/text.h"

namespace ui {
namespace {

constexpr std::size_t maxTitle = 120;

std::string withoutRunData(std::string_view message) {
    static const RE2 runHeadingPattern(R"(^\[(?:Scheduled|Manual|Webhook|Folder) run [^\]]*\]\s*)");
    std::string prompt(message);
    RE2::Replace(&prompt, runHeadingPattern, "");
    // An absent section gives npos, and substr(0, npos) keeps the whole prompt.
    for (const auto* section : {"\n\nData the webhook's caller sent", "\n\nFiles added or changed in "})
        prompt = prompt.substr(0, prompt.find(section));
    return prompt;
}

}  // namespace

std::string ChatTitle(std::string_view title, std::string_view firstMessage) {
    std::string shown(text::Trim(title));
    if (shown.empty()) {
        const auto prompt = withoutRunData(firstMessage);
        shown = fmt::to_string(fmt::join(text::Words(prompt), " "));
    }
    if (shown.empty()) return "Untitled task";
    if (text::CountRunes(shown) <= maxTitle) return shown;
    // 119 runes are kept, so with the ellipsis the name has at most 120.
    return std::string(text::Trim(text::CutRunes(shown, maxTitle - 1))) + "…";
}

}  // namespace ui
