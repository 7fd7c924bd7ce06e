#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "assistant/screen/access/target.h"
#include "assistant/screen/words/lines.h"
#include "assistant/screen/words/matching.h"
#include "base/text.h"

namespace screen {
namespace {

using outcome = base::Result<std::string>;

constexpr int mostClimbs = 10;
// Toolkits show the new state a moment after they have answered the press.
constexpr std::chrono::milliseconds changeWait{500}, changePoll{20};

bool isWindow(const AXInfo& info) { return info.Role == "AXWindow" || info.Role == "AXSheet"; }
bool lists(AXReader& reader, const AXTarget& target, AXAction action) {
    return target.Object->Actions(reader.Ctx).contains(action);
}

outcome act(AXReader& reader, const AXTarget& target, const AXRef& object, AXAction action) {
    const auto code = object->Perform(reader.Ctx, action, ActionTimeout);
    if (!Accepted(code)) return AXFailure(target.Description, code);
    return "";
}

outcome setFlag(AXReader& reader, const AXTarget& target, AXFlag flag, std::string_view failure) {
    const auto code = target.Object->Set(reader.Ctx, flag);
    if (code != AXCode::Done) return AXFailure(fmt::format("{} {}", target.Description, failure), code);
    return "";
}

// As with a click. A toolbar's button must not take the focus from a document.
void leaveField(AXReader& reader, const AXApp& app, const AXTarget& next) {
    if (next.Info.Role != "AXButton") return;
    const auto program = reader.Application(app);
    const auto field = program ? (*program)->Linked(reader.Ctx, AXLink::FocusedElement) : nullptr;
    if (!field) return;
    const auto info = reader.Info(field);
    if (info.Focused && (info.Role == "AXTextField" || info.Role == "AXIncrementor"))
        next.Object->Set(reader.Ctx, AXFlag::Focused);
}

outcome press(AXReader& reader, const AXTarget& target) {
    const auto listed = target.Object->Actions(reader.Ctx);
    for (auto action :
         {AXAction::Press, AXAction::Pick, AXAction::Confirm, AXAction::Open, AXAction::ShowMenu}) {
        if (!listed.contains(action)) continue;
        const auto code = target.Object->Perform(reader.Ctx, action, ActionTimeout);
        if (!Accepted(code)) return AXFailure(target.Description, code);
        return code == AXCode::Done ? "" : "the app was still busy after it: often a dialog it opened";
    }
    if (target.Info.Role == "AXRow" && target.Object->Set(reader.Ctx, AXFlag::Selected) == AXCode::Done)
        // Qt's lists keep another current row then, and many programs show what belongs to that one.
        return reader.Info(target.Object).Focused
                   ? "selected it"
                   : "selected it; if the app does not show what belongs to it, use app_click";
    return NoAction(target.Description, target.ID);
}

std::string_view stateWord(std::string_view value) {
    if (value == "0") return "off";
    if (value == "1") return "on";
    return value == "2" ? "mixed" : "";
}

// `shownID` is for the advice to click instead.
outcome check(AXReader& reader, const AXTarget& target, bool on, int shownID) {
    const std::string_view wanted = on ? "1" : "0";
    const auto before = ValueText(reader.Value(target.Object, target.Info));
    if (before == wanted) return fmt::format("it was already {}", stateWord(wanted));
    if (!lists(reader, target, AXAction::Press)) return NoAction(target.Description, shownID);
    TRY(act(reader, target, target.Object, AXAction::Press));
    if (target.Info.Role == "AXMenuItem") return "";  // its menu has closed, and it cannot be read

    base::Context waiting(reader.Ctx, changeWait);
    auto now = reader.ValueNow(target.Object);
    while (now == before && waiting.Sleep(changePoll)) now = reader.ValueNow(target.Object);
    if (now == wanted) return "";
    return base::Error(fmt::format("{} did not change: it is still {}", target.Description, stateWord(now)));
}

outcome scrollIntoView(AXReader& reader, const AXTarget& target) {
    const auto& name = target.Description;
    AXRef area = target.Object;
    AXInfo areaInfo = target.Info, content;
    for (int climbs = 0; climbs == 0 || areaInfo.Role != "AXScrollArea"; climbs++) {
        area = climbs < mostClimbs ? area->Linked(reader.Ctx, AXLink::Parent) : nullptr;
        if (!area) return base::Error(name + " is not in anything that scrolls");
        content = std::exchange(areaInfo, reader.Info(area));
    }
    if (!target.Info.Frame || !areaInfo.Frame || !content.Frame)
        return base::Error(name + " cannot be scrolled to: its place is not known");
    const Rect element = *target.Info.Frame, view = *areaInfo.Frame, whole = *content.Frame;
    if (view.Intersect(element).Height >= element.Height - 1) return "";

    const auto bar = area->Linked(reader.Ctx, AXLink::VerticalScrollBar);
    if (!bar || whole.Height <= view.Height)
        return base::Error(name + " cannot be scrolled to through Accessibility");
    const double centred =
        (element.Y - whole.Y - (view.Height - element.Height) / 2) / (whole.Height - view.Height);
    const auto code = bar->SetNumber(reader.Ctx, std::clamp(centred, 0.0, 1.0));
    if (code != AXCode::Done) return AXFailure(name + " cannot be scrolled to", code);
    return "";
}

outcome scrollTo(AXReader& reader, const AXTarget& target) {
    if (lists(reader, target, AXAction::ScrollToVisible) &&
        act(reader, target, target.Object, AXAction::ScrollToVisible))
        return "";
    return scrollIntoView(reader, target);
}

outcome raiseWindow(AXReader& reader, const AXApp& app, const AXTarget& target) {
    // Not every window knows these two; what counts is that its application comes.
    target.Object->Perform(reader.Ctx, AXAction::Raise, ActionTimeout);
    target.Object->Set(reader.Ctx, AXFlag::Main);
    const auto code = TRY(reader.Application(app))->Set(reader.Ctx, AXFlag::Frontmost);
    if (code != AXCode::Done) return AXFailure(app.Name + " could not be brought to the front", code);
    return "";
}

outcome closeWindow(AXReader& reader, const AXTarget& target) {
    if (auto button = target.Object->Linked(reader.Ctx, AXLink::CloseButton))
        return act(reader, target, button, AXAction::Press);
    if (lists(reader, target, AXAction::Cancel)) return act(reader, target, target.Object, AXAction::Cancel);
    return base::Error(target.Description + " has no close button");
}

outcome confirm(AXReader& reader, const AXTarget& target) {
    if (lists(reader, target, AXAction::Confirm)) return act(reader, target, target.Object, AXAction::Confirm);
    return base::Error(target.Description + " has no confirm action");
}

bool meansOn(std::string_view value) {
    return value == "1" || text::EqualFold(value, "true") || text::EqualFold(value, "on") ||
           text::EqualFold(value, "yes");
}

base::Result<AXCode> write(AXReader& reader, const AXTarget& target, const std::string& value) {
    const bool takesNumber = target.Info.Role == "AXSlider" || target.Info.Role == "AXIncrementor";
    const auto number = text::Parse<double>(text::Trim(value));
    if (takesNumber && !(number && std::isfinite(*number)))
        return base::Error(fmt::format("{} takes a number, not {}", target.Description, text::Quote(value)));
    // Many programs take what a field shows only when it is left, and so it has to be entered.
    target.Object->Set(reader.Ctx, AXFlag::Focused);
    return takesNumber ? target.Object->SetNumber(reader.Ctx, *number)
                       : target.Object->SetText(reader.Ctx, value);
}

}  // namespace

std::optional<AXTarget> FieldInside(AXReader& reader, const AXTarget& popup) {
    std::optional<AXTarget> field;
    reader.Each(popup.Info.Children, [&](const AXRef& child, const AXInfo& info) {
        if (info.Role == "AXTextField" && !info.Hidden) field = {popup.ID, child, info, popup.Description};
        return !field;
    });
    return field;
}

outcome SetValue(AXReader& reader, const AXTarget& target, const std::string& value) {
    const auto& role = target.Info.Role;
    if (role == "AXMenuButton" || role == "AXPopUpButton") {
        if (const auto field = FieldInside(reader, target)) return SetValue(reader, *field, value);
        return base::Error(target.Description + " is a pop-up: use action pick with the option");
    }
    if (role == "AXCheckBox" || role == "AXRadioButton") return check(reader, target, meansOn(value), 0);
    if (!target.Object->TakesValue(reader.Ctx)) return ErrNoValue;

    const auto code = TRY(write(reader, target, value));
    if (code == AXCode::NotImplemented || code == AXCode::NoAttribute) return ErrNoValue;
    if (code != AXCode::Done) return AXFailure(target.Description + " could not be set", code);
    if (target.Info.Secure()) return "";
    const auto shown = reader.ValueNow(target.Object);
    if (SameValue(shown, value)) return "";
    return base::Error(
        fmt::format("{} did not take the value: it shows {}", target.Description, QuoteClipped(shown, 80)));
}

outcome PerformOn(AXReader& reader, const AXApp& app, const AXTarget& target, const AXOp& op) {
    const auto& action = op.Action;
    const bool window = isWindow(target.Info);
    if (!target.Info.Enabled && !window && action != "focus" && action != "scroll_to")
        return base::Error(target.Description + " is disabled right now");
    if ((action == "raise" || action == "close") && !window)
        return base::Error(fmt::format("{} is for windows; [{}] is a {}", action, target.ID,
                                       RoleWord({.Role = target.Info.Role})));

    if (action == "press") {
        leaveField(reader, app, target);
        return press(reader, target);
    }
    if (action == "set") return SetValue(reader, target, op.Value);
    if (action == "check" || action == "uncheck") return check(reader, target, action == "check", target.ID);
    if (action == "pick") return Pick(reader, target, op.Value);
    if (action == "focus" && window) return setFlag(reader, target, AXFlag::Main, "could not be focused");
    if (action == "focus") return setFlag(reader, target, AXFlag::Focused, "could not take the focus");
    if (action == "scroll_to") return scrollTo(reader, target);
    if (action == "raise") return raiseWindow(reader, app, target);
    if (action == "close") return closeWindow(reader, target);
    if (action == "confirm") return confirm(reader, target);
    if (action == "minimize") return setFlag(reader, target, AXFlag::Minimized, "could not be minimized");
    return base::Error("unknown action " + text::Quote(action));
}

}  // namespace screen
