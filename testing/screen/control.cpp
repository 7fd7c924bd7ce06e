/*
 * Keeps a tree of controls in memory and lets code written for the accessibility interface read
 * and work it. Control's methods build and prune the tree; Ref wraps one node in an object whose
 * overrides read its fields or change them through act, which also writes a line to World::Done.
 * The World owns all controls and holds the mutex that guards them. That mutex is recursive,
 * because locked methods call one another and run callbacks that may change the tree again.
 */
#include "testing/screen/control.h"

#include <algorithm>

#include "base/text.h"

namespace test {
namespace {

using namespace screen;

// The roles that offer Press when a control does not list its own Actions.
constexpr std::string_view pressable[] = {"AXButton",      "AXCheckBox",          "AXRadioButton",
                                          "AXPopUpButton", "AXMenuButton",        "AXMenuItem",
                                          "AXLink",        "AXDisclosureTriangle"};
// Indexed by the number of the AXAction, so the order has to follow that enumeration.
constexpr std::string_view actionWords[] = {"press",     "pick",   "confirm", "open",
                                            "show menu", "cancel", "raise",   "scroll to"};
// Indexed by the number of the AXFlag in the same way.
constexpr std::string_view flagWords[] = {"main", "focus", "select", "minimize", "front", "switch on"};

bool isPopup(const Control& control) {
    return control.Role == "AXPopUpButton" || control.Role == "AXMenuButton";
}

// Takes the field as a pointer to a member, so one search serves roles and subroles. It looks at
// direct children only and gives the first match, or null.
Control* childWith(const Control& control, std::string ControlFields::*field, std::string_view wanted) {
    auto found = std::ranges::find_if(control.Children, [&](auto* child) { return child->*field == wanted; });
    return found == control.Children.end() ? nullptr : *found;
}

// Null for a control that is not set or has been removed, so a stale pointer in Focus or
// TitleElement does not lead to a dead element.
AXRef refOf(Control* control) { return control && !control->Gone ? control->Ref() : nullptr; }

// Does what the role implies and calls OnPress last, so the callback already finds the new state.
void press(Control& control) {
    // Only 1.0 turns into 0.0; any other value, an unset one included, becomes 1.0.
    if (control.Role == "AXCheckBox") control.Value = control.Value == AXValue(1.0) ? 0.0 : 1.0;
    if (control.Role == "AXRadioButton") control.Value = 1.0;
    // This removes the pressed button as well, as part of its parent. The lines below may still
    // use it, because the World keeps removed controls in memory.
    if (control.Subrole == "AXCloseButton" && !control.OnPress) control.Parent->Remove();
    if (auto* menu = childWith(control, &Control::Role, "AXMenu"); menu && isPopup(control))
        menu->Hidden = false;
    // The item's parent is the menu and the menu's parent the pop-up. Pressing "Large" hides the
    // menu and makes "Large" the pop-up's value. An item of the menu bar has another kind of
    // grandparent and changes nothing here.
    if (control.Role == "AXMenuItem" && control.Parent->Parent && isPopup(*control.Parent->Parent)) {
        control.Parent->Hidden = true;
        control.Parent->Parent->Value = control.Title;
    }
    if (control.OnPress) control.OnPress();
}

// A new one each time, as on a real system.
class object : public AXObject {
public:
    object(World& world, Control& control) : world(world), control(control) {}

    std::uint64_t Hash() const override { return control.Number; }
    // Wrappers are made anew for each reference, so two of them are equal when they stand for the
    // same control. The cast expects the other one to be of this class too.
    bool SameAs(const AXObject& other) const override {
        return &control == &static_cast<const object&>(other).control;
    }

    AXInfo Info(base::Context&) override {
        std::lock_guard lock(world.Mutex);
        // A removed control or a frozen application gives the status alone, with none of the
        // fields.
        if (status() != AXCode::Done) return {.Status = status()};
        // Focus and main window are kept once, at the application, and compared with this control
        // below, so no two controls can both claim them.
        auto& app = control.Application();
        AXInfo info{.Role = control.Role,
                    .Subrole = control.Subrole,
                    .Title = control.Title,
                    .Description = control.Description,
                    .Help = control.Help,
                    .Placeholder = control.Placeholder,
                    .Enabled = control.Enabled,
                    .Focused = app.Focus == &control,
                    .Selected = control.Selected,
                    .Minimized = control.Minimized,
                    .Modal = control.Modal,
                    .Main = app.MainWindow == &control,
                    .Hidden = control.Hidden,
                    .Frame = control.Frame,
                    .ChildCount = control.Children.size(),
                    .TitleElement = refOf(control.TitleElement)};
        for (auto* child : control.Children) info.Children.push_back(child->Ref());
        return info;
    }

    AXValue Value(base::Context&, std::size_t characters) override {
        std::lock_guard lock(world.Mutex);
        if (status() != AXCode::Done) return {};
        // Counts only reads that were answered: a removed or frozen control has returned above.
        control.ValueReads++;
        auto* words = std::get_if<std::string>(&control.Value);
        // Zero characters means no limit. Numbers are returned as they are, whatever the limit.
        return words && characters > 0 ? std::string(text::CutRunes(*words, characters)) : control.Value;
    }

    AXRef Linked(base::Context&, AXLink link) override {
        std::lock_guard lock(world.Mutex);
        if (status() != AXCode::Done) return nullptr;
        switch (link) {
        case AXLink::Parent:
            return refOf(control.Parent);
        case AXLink::FocusedWindow:
            return refOf(control.MainWindow);
        case AXLink::FocusedElement:
            return refOf(control.Focus);
        case AXLink::MenuBar:
            return refOf(childWith(control, &Control::Role, "AXMenuBar"));
        case AXLink::CloseButton:
            return refOf(childWith(control, &Control::Subrole, "AXCloseButton"));
        case AXLink::VerticalScrollBar:
            return refOf(childWith(control, &Control::Role, "AXScrollBar"));
        case AXLink::Menu:
            break;
        }
        // A menu that is hidden counts as absent, so a pop-up has one to show only after it was
        // pressed.
        auto* menu = childWith(control, &Control::Role, "AXMenu");
        return menu && !menu->Hidden ? menu->Ref() : nullptr;
    }

    std::vector<AXRef> List(base::Context&, AXList list) override {
        std::lock_guard lock(world.Mutex);
        std::vector<AXRef> found;
        if (status() != AXCode::Done) return found;
        for (auto* child : control.Children) {
            // Any list other than Windows means rows. Only direct children are looked at.
            if (child->Role != (list == AXList::Windows ? "AXWindow" : "AXRow")) continue;
            found.push_back(child->Ref());
            // An application lists a sheet among its windows while that has the focus.
            if (control.MainWindow && control.MainWindow->Parent == child && !control.MainWindow->Gone)
                found.push_back(control.MainWindow->Ref());
        }
        return found;
    }

    AXMenuMarks Marks(base::Context&) override {
        std::lock_guard lock(world.Mutex);
        return control.Marks;
    }

    std::set<AXAction> Actions(base::Context&) override {
        std::lock_guard lock(world.Mutex);
        // The control's own set comes first, even an empty one, which makes a button that offers
        // nothing. Then come the defaults of a window, and last those of the pressable roles.
        if (control.Actions) return *control.Actions;
        if (control.Role == "AXWindow") return {AXAction::Raise, AXAction::Cancel};
        return text::IsOneOf(control.Role, pressable) ? std::set{AXAction::Press} : std::set<AXAction>{};
    }

    bool TakesValue(base::Context&) override {
        std::lock_guard lock(world.Mutex);
        return control.Settable;
    }

    AXCode Perform(base::Context&, AXAction action, std::chrono::milliseconds) override {
        return act(actionWords[int(action)], [&] {
            // These two change nothing in the tree; the line that act writes is their whole trace.
            if (action == AXAction::Raise || action == AXAction::ScrollToVisible) return;
            // Cancelling a control that has an OnPress runs that instead of closing it, so a
            // window can stay open or react in its own way.
            if (action != AXAction::Cancel || control.OnPress) return press(control);
            // Without OnPress, a menu is only hidden, so it can be opened again; anything else is
            // removed for good.
            if (control.Role != "AXMenu") return control.Remove();
            control.Hidden = true;
        });
    }

    AXCode SetText(base::Context&, const std::string& words) override {
        // OnSet decides what is stored, which allows a field that reformats or refuses a text.
        return act("set", [&] { control.Value = control.OnSet ? control.OnSet(words) : words; });
    }

    AXCode SetNumber(base::Context&, double number) override {
        return act("set", [&] { control.Value = number; });
    }

    AXCode Set(base::Context&, AXFlag flag) override {
        return act(flagWords[int(flag)], [&] {
            if (flag == AXFlag::Main) control.Application().MainWindow = &control;
            // A control can pass the focus on: with Focused set, the application's focus goes to
            // that control instead.
            if (flag == AXFlag::Focused)
                control.Application().Focus = control.Focused ? control.Focused : &control;
            if (flag == AXFlag::Selected) control.Selected = true;
            if (flag == AXFlag::Minimized) control.Minimized = true;
            // With FrontStays the request is still noted and answered as usual, but the front
            // application does not change.
            if (flag == AXFlag::Frontmost && !world.FrontStays) world.FrontPID = control.PID;
        });
    }

private:
    AXCode status() {
        // Checked first, so a removed control of a frozen application is reported as gone.
        if (control.Gone) return AXCode::Gone;
        return control.Application().Frozen ? AXCode::NoAnswer : AXCode::Done;
    }

    // An answer that comes too late still is of something that was done.
    AXCode act(std::string_view word, const std::function<void()>& effect) {
        std::lock_guard lock(world.Mutex);
        if (status() != AXCode::Done) return status();
        // Noted before the answer is looked at, so attempts that fail are listed too. A button
        // titled OK gives "press OK", and one without a title "press AXButton".
        world.Done.push_back(std::string(word) + " " + (control.Title.empty() ? control.Role : control.Title));
        // Copied first, because the effect may run a callback that sets another Answer for the
        // next time.
        const auto answer = control.Answer;
        if (answer == AXCode::Done || answer == AXCode::NoAnswer) effect();
        return answer;
    }

    World& world;
    Control& control;
};

}  // namespace

// The number is taken before the control joins the World's list, so the first one gets 1. Controls
// stay in that list after their removal, so no number comes twice.
Control::Control(World& world, ControlFields fields, Control* parent)
    : ControlFields(std::move(fields)), Parent(parent), Number(int(world.Controls.size()) + 1), world(world) {}

Control& Control::Add(ControlFields fields) {
    std::lock_guard lock(world.Mutex);
    // The World owns the control and Children only points to it. References stay valid when the
    // list grows, since each control has its own allocation.
    auto& added = *world.Controls.emplace_back(std::make_unique<Control>(world, std::move(fields), this));
    Children.push_back(&added);
    return added;
}

Control& Control::AddWindow(std::string title, Rect frame) {
    std::lock_guard lock(world.Mutex);
    // Sets MainWindow of the control that this is called on. Info and Linked look for it at the
    // application, so a window added elsewhere does not become the focused one.
    return *(MainWindow = &Add({.Role = "AXWindow", .Title = std::move(title), .Frame = frame}));
}

Control& Control::AddButton(std::string title, std::function<void()> onPress) {
    return Add({.Role = "AXButton", .Title = std::move(title), .OnPress = std::move(onPress)});
}

Control& Control::AddField(std::string title, std::string value) {
    return Add({.Role = "AXTextField", .Title = std::move(title), .Value = std::move(value)});
}

Control& Control::AddText(std::string words) {
    return Add({.Role = "AXStaticText", .Value = std::move(words)});
}

Control& Control::AddPopup(std::string title, const std::vector<std::string>& options) {
    // The options must not be empty, since the first one is taken as the value.
    auto& popup = Add({.Role = "AXPopUpButton", .Title = std::move(title), .Value = options.front()});
    auto& menu = popup.Add({.Role = "AXMenu", .Hidden = true});
    for (const auto& option : options) menu.Add({.Role = "AXMenuItem", .Title = option});
    return popup;
}

Control& Control::AddRow(const std::vector<std::string>& texts) {
    auto& row = Add({.Role = "AXRow"});
    for (const auto& words : texts) row.AddText(words);
    return row;
}

Control& Control::AddMenuItem(const std::vector<std::string>& path, std::function<void()> onPress) {
    std::lock_guard lock(world.Mutex);
    // The path must have at least one title. {"File", "Export", "PDF"} leads through the menu bar,
    // its item File, a menu, the item Export and another menu to the item PDF. Levels that exist
    // are reused, so a second path under File shares its menu, and a repeated path only replaces
    // OnPress.
    auto* item = &child("AXMenuBar").child("AXMenuBarItem", path.front());
    for (const auto& title : std::span(path).subspan(1))
        item = &item->child("AXMenu").child("AXMenuItem", title);
    item->OnPress = std::move(onPress);
    return *item;
}

Control& Control::child(const std::string& role, const std::string& title) {
    for (auto* child : Children)
        if (child->Role == role && child->Title == title) return *child;
    return Add({.Role = role, .Title = title});
}

void Control::Remove() {
    // Children go first, from the last one back. Each erases itself from this list, which is what
    // ends the loop.
    std::lock_guard lock(world.Mutex);
    while (!Children.empty()) Children.back()->Remove();
    Gone = true;
    // An application has no parent: it is only marked as gone, and whoever lists applications has
    // to check that mark.
    if (!Parent) return;
    std::erase(Parent->Children, this);
    auto& app = Application();
    // The first window left takes over, or none. This control was erased above, so it cannot be
    // found again here.
    if (app.MainWindow == this) app.MainWindow = childWith(app, &Control::Role, "AXWindow");
}

std::string Control::Text() const {
    std::lock_guard lock(world.Mutex);
    auto* words = std::get_if<std::string>(&Value);
    // A value that is a number gives an empty text.
    return words ? *words : "";
}

// Climbs to the root of the tree; a control without a parent counts as its own application.
Control& Control::Application() { return Parent ? Parent->Application() : *this; }

AXRef Control::Ref() { return std::make_shared<object>(world, *this); }

}  // namespace test
