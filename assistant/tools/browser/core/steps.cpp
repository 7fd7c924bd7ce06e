#include "assistant/tools/browser/core/steps.h"

#include <fmt/format.h>

#include "base/text.h"

namespace tools {
namespace {

using namespace std::chrono_literals;

std::string filledText(const std::string& typed, const browser::Acted& acted) {
    const auto label = acted.Label();
    const auto reads = acted.Value.empty() ? "" : fmt::format(" It now reads {}.", text::Quote(acted.Value));
    if (!acted.Picked.empty()) return fmt::format("Picked {} for {}.{}", acted.Picked, label, reads);
    if (acted.Role.starts_with("select") ||
        (acted.Role == "combobox" && !acted.Value.empty() && acted.Note.empty()))
        return fmt::format("Chose {} in {}.", text::Quote(acted.Value), label);
    if (acted.Role == "checkbox" || acted.Role == "radio" || acted.Role == "switch")
        return fmt::format("{} is now {}.", label, acted.Value);
    return fmt::format("Typed {} characters into {}.{}", text::CountRunes(typed), label,
                       acted.Value == typed ? "" : reads);
}

}  // namespace

base::Result<std::string> FillField(base::Context& ctx, browser::Page& page, const Filling& filling,
                                    const browser::Target& target, browser::Acted& acted) {
    TRY(filling.Choose.empty() ? page.FillTarget(ctx, filling.Text, target, acted)
                               : page.FillAndChoose(ctx, filling.Text, filling.Choose, target, acted));
    auto said = filledText(filling.Text, acted);
    if (!acted.Via.empty())
        said = fmt::format("Pressed {}, which opened {} to type in. {}", acted.Via, acted.Label(), said);
    if (!acted.Note.empty()) said += " " + acted.Note;
    // In a field for tags, a second Enter would send the form.
    if (!filling.Submit || acted.Entered) return said;

    browser::Acted entered;
    TRY(page.PressKeys(ctx, {"Enter"}, {}, entered));
    return said + " Pressed Enter.";
}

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

std::string PressDismiss(base::Context& ctx, browser::Page& page, const std::vector<std::string>& names) {
    for (const auto& name : names) {
        const browser::Target control{.Name = std::string(text::Trim(name)), .Fixed = true};
        if (control.Empty() || IdentifyQuick(ctx, page, control).State != "found") continue;
        browser::Acted acted;
        if (base::Context brief(ctx, 3s); !page.ClickTarget(brief, control, acted)) continue;
        page.Begin(ctx).Settle(ctx, 800ms);
        return acted.Label();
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
