#include "assistant/browser/page/records.h"

#include <fmt/format.h>

#include "base/text.h"

namespace browser {

bool Target::Empty() const { return Mark <= 0 && text::Trim(Selector).empty() && text::Trim(Name).empty(); }

std::string Target::Describe() const {
    if (Mark > 0) return fmt::format("[{}]", Mark);
    if (!text::Trim(Selector).empty()) return Selector;
    auto said = text::Quote(Name);
    if (!Role.empty()) said = Role + " " + said;
    if (!Near.empty()) said += " near " + text::Quote(Near);
    if (!Place.empty()) said += fmt::format(" ({})", Place);
    return said;
}

std::string SnapItem::Line() const {
    auto line = fmt::format("[{}] {}", ID, Role);
    if (!Name.empty()) line += " " + text::Quote(Name);
    if (!Value.empty()) line += " = " + text::Quote(Value);

    std::vector<std::string> states;
    if (!State.empty()) states.push_back(State);
    const std::pair<bool, const char*> flags[] = {{Disabled, "disabled"},
                                                  {ReadOnly, "read-only"},
                                                  {Expanded, "expanded"},
                                                  {Selected, "selected"},
                                                  {Changed, "changed"}};
    for (const auto& [set, word] : flags)
        if (set) states.push_back(word);
    if (!states.empty()) line += " (" + text::Join(states, ", ") + ")";

    if (!Hint.empty()) line += " — " + Hint;
    if (!Context.empty()) line += " in " + text::Quote(Context);
    return line;
}

std::string Snapshot::Lines() const {
    std::vector<std::string> lines;
    std::string_view where;
    for (const auto& item : Items) {
        if (item.Where != where) lines.push_back(item.Where == "above" ? "Above the view:" : "Below the view:");
        where = item.Where;
        lines.push_back(item.Line());
    }
    std::vector<std::string> more;
    if (const int unlisted = Total - static_cast<int>(Items.size()) - MoreAbove - MoreBelow; unlisted > 0)
        more.push_back(fmt::format("{} more in view", unlisted));
    if (MoreAbove > 0) more.push_back(fmt::format("{} more above", MoreAbove));
    if (MoreBelow > 0) more.push_back(fmt::format("{} more below", MoreBelow));
    if (!more.empty())
        lines.push_back(fmt::format("({}{}; scroll, or use browser_snapshot with find.)",
                                    text::Join(more, ", "),
                                    MoreFields > 0 ? fmt::format(", {} of them fields", MoreFields) : ""));
    return text::Join(lines, "\n");
}

std::string Acted::Label() const { return Name.empty() ? Role : Role + " " + text::Quote(Name); }

Change Change::Then(const Change& later) const {
    return {.Navigated = Navigated || later.Navigated,
            .SameDocument = SameDocument || later.SameDocument,
            .Opened = Opened || later.Opened,
            .Dialog = later.Dialog,
            .Asked = Asked || later.Asked,
            .Mutations = Mutations + later.Mutations,
            .Texts = later.Texts.empty() ? Texts : later.Texts,
            .Removed = Removed + later.Removed,
            .Title = later.Title.empty() ? Title : later.Title,
            .StillChanging = later.StillChanging,
            .Took = Took + later.Took,
            .Submitted = Submitted || later.Submitted};
}

}  // namespace browser
