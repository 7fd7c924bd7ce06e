#include "assistant/tools/browser/core/noting.h"

#include "assistant/tools/browser/core/steps.h"
#include "base/text.h"

namespace tools {
namespace {

bool takesTick(const std::string& role) { return role == "checkbox" || role == "switch"; }

// "Nonstop only", which stays pressed. A site may remember it, and another press would turn it off.
bool isToggled(const browser::Identity& before, const browser::Acted& acted) {
    const auto was = TickWord(before.Value), is = TickWord(acted.Value);
    return acted.Role == "button" && !was.empty() && !is.empty() && was != is;
}

// One of a row of buttons is chosen as a radio button is.
bool isChoice(const browser::Identity& before, const browser::Acted& acted) {
    return acted.Role == "radio" || (!acted.Picked.empty() && acted.Picked == acted.Name &&
                                     (acted.Role == "button" || acted.Role == "clickable") &&
                                     (before.Role.empty() || before.Name == acted.Name));
}

RoleAndName elementOf(const browser::Identity& before, const browser::Acted& acted) {
    if (!before.Role.empty()) return {before.Role, before.Name};
    if (!acted.Via.empty()) return SplitLabel(acted.Via);
    return {acted.Role, acted.Name};
}

void noteFill(const Deed& deed, const browser::Identity& before, const browser::Acted& acted,
              RecordedStep& step) {
    if (isChoice(before, acted)) {
        step.Action = "click";
        return;
    }
    step.Action = "type";
    step.Text = deed.Text;
    step.Add = deed.Target.Add;
    if (IsCalledByItsText(before.Role, before.Name, before.Value)) step.Name.clear();
    const bool pickedByItself = deed.Choose.empty() && !LooksLikeDate(deed.Text);
    step.Choose = pickedByItself ? acted.Picked : deed.Choose;
    step.Whole = acted.Role.starts_with("select") && text::EqualFold(acted.Value, text::Trim(deed.Text));
}

}  // namespace

RecordedStep RecordOf(const Deed& deed, const browser::Identity& before, const browser::Acted& acted) {
    const auto element = elementOf(before, acted);
    RecordedStep step{
        .Action = "click",
        .Role = element.Role,
        .Name = element.Name,
        .Same = before.Same,
        .Context = before.Context,
        .Place = before.Place,
        .Under = before.Under,
        // A secret field that came late, or behind a button, was not there to be identified.
        .Kind = acted.Kind.empty() ? before.Kind : acted.Kind,
        .Field = before.Field,
        .Template = deed.Template,
        .Decision = deed.Decision,
    };
    // By its text it is found without them.
    if (deed.Kind != DeedKind::Fill && IsCalledByItsText(before.Role, before.Name, before.Value))
        step.Place = step.Under = "";
    switch (deed.Kind) {
    case DeedKind::Press:
    case DeedKind::Fill:
        // A press on a box may have unticked it.
        if (takesTick(acted.Role) || (deed.Kind == DeedKind::Press && isToggled(before, acted))) {
            step.Action = "check";
            step.Text = TickWord(acted.Value);
            if (step.Text.empty()) step.Text = deed.Kind == DeedKind::Fill ? deed.Text : "yes";
        } else if (deed.Kind == DeedKind::Fill) {
            noteFill(deed, before, acted, step);
        }
        return step;
    case DeedKind::Keys:
        step.Action = "press";
        step.Text = text::Join(SplitKeys(deed.Text), ", ");
        return step;
    case DeedKind::Open:
        return {.Action = "open", .Text = deed.Text, .Template = deed.Template};
    case DeedKind::Back:
        return {.Action = "back"};
    case DeedKind::Attach:
        step.Action = "attach";
        if (step.Name.empty()) step.Name = deed.Target.Selector;
        return step;
    case DeedKind::Answer:
        step.Action = "answer";
        step.Text = deed.Accept ? "OK" : "Cancel";
        return step;
    }
    return step;
}

bool IsCalledByItsText(std::string_view role, std::string_view name, std::string_view value) {
    if ((role != "editable" && role != "textbox") || value.empty()) return false;
    constexpr std::string_view cut = "…";
    const bool isCut = name.ends_with(cut) || value.ends_with(cut);
    for (auto* text : {&name, &value})
        if (text->ends_with(cut)) text->remove_suffix(cut.size());
    return name == value || (isCut && (name.starts_with(value) || value.starts_with(name)));
}

std::string TickWord(std::string_view value) {
    return value == "checked" ? "yes" : value == "unchecked" ? "no" : "";
}

}  // namespace tools
