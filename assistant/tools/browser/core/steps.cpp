#include "assistant/tools/browser/core/steps.h"

#include <fmt/format.h>

#include "base/text.h"

namespace tools {

using namespace std::chrono_literals;

std::vector<std::string> SplitKeys(std::string_view keys) {
    const auto withCommas = text::ReplaceAll(keys, ";", ",");
    std::vector<std::string> names;
    for (const auto piece : text::Split(withCommas, ","))
        if (const auto name = text::Trim(piece); !name.empty()) names.emplace_back(name);
    return names;
}

bool TargetShows(base::Context& ctx, browser::Page& page, browser::Duration limit,
                 const browser::Target& target) {
    base::Context waiting(ctx, limit);
    do {
        const auto state = IdentifyQuick(ctx, page, target).State;
        if (state == "found" || state == "ambiguous") return true;
    } while (waiting.Sleep(120ms));
    return false;
}

std::string PressDismiss(base::Context& ctx, Acting& acting, const std::vector<std::string>& names) {
    for (const auto& name : names) {
        const browser::Target control{.Name = std::string(text::Trim(name)), .Fixed = true};
        if (control.Empty() || IdentifyQuick(ctx, acting.Tab().Page(), control).State != "found") continue;
        base::Context brief(ctx, 3s);
        const auto done = acting.Do(brief, {.Target = control, .Aside = true});
        if (!done) continue;
        acting.Settle(ctx, Pace::Brisk);
        return done->Acted.Label();
    }
    return "";
}

std::string LinesMentioning(std::string_view page, std::string_view needle, std::size_t limit) {
    auto lines = text::Split(page, "\n");
    std::erase_if(lines, [](auto line) { return text::Trim(line).empty(); });
    const auto lowered = text::Lower(needle);
    std::vector<bool> shown(lines.size() + 1);
    int matches = 0;
    for (std::size_t at = 0; at < lines.size(); at++) {
        if (!text::Lower(lines[at]).contains(lowered)) continue;
        matches++;
        shown[at] = shown[at + 1] = true;
        if (at > 0) shown[at - 1] = true;
    }
    if (matches == 0) return fmt::format("Nothing on this page mentions {}.", text::Quote(needle));

    auto found = fmt::format("{} line(s) mention {}:\n", matches, text::Quote(needle));
    for (std::size_t at = 0; at < lines.size(); at++) {
        if (!shown[at]) continue;
        if (at > 0 && !shown[at - 1]) found += "…\n";
        // A page of one endless line must not come through whole.
        found.append(text::CutRunes(lines[at], limit)).append("\n");
        if (text::CountRunes(found) > limit) return found + "[more not shown]";
    }
    return std::string(text::Trim(found));
}

}  // namespace tools
