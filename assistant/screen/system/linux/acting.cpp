// What is done to an element: by AT-SPI where that has a way, else by the window manager or the pointer.
#include <algorithm>
#include <cmath>

#include "assistant/screen/system/linux/accessible.h"
#include "assistant/screen/system/linux/x11/x_keyboard.h"
#include "base/text.h"

namespace screen {
namespace {

using namespace std::chrono_literals;

constexpr int mostActions = 16;
constexpr int mostPages = 100;
constexpr int deepestMenu = 5;
constexpr auto joinWait = 1500ms, focusWait = 200ms, shortPause = 20ms;

// For the calls that answer whether they did it.
AXCode outcome(const Reply& reply) { return reply && !reply.Whole() ? AXCode::NotImplemented : reply.Code; }

bool isSelectable(AtspiRole role) { return role == ATSPI_ROLE_PAGE_TAB; }

// Qt says of a list's current one that it has the focus also while another control has it.
bool isItem(AtspiRole role) {
    return role == ATSPI_ROLE_LIST_ITEM || role == ATSPI_ROLE_TREE_ITEM || role == ATSPI_ROLE_TABLE_CELL ||
           role == ATSPI_ROLE_PAGE_TAB;
}

}  // namespace

std::map<AXAction, int> Accessible::ownActions(base::Context& ctx, AtspiRole role) {
    if (place.Row >= 0 || !offers(ctx, "Action")) return {};
    const auto listed = ask(ctx, "Action.GetActions");
    std::map<AXAction, int> actions;
    for (int i = 0; i < std::min<int>(listed.Size(), mostActions); i++) {
        // The list is in the person's language. Only Qt's is not, and it has nothing else.
        const auto name = ask(ctx, "Action.GetName", g_variant_new("(i)", i));
        if (auto action = ActionNamed((name ? name : listed[i][0]).Text(), role))
            actions.try_emplace(*action, i);
    }
    return actions;
}

std::set<AXAction> Accessible::Actions(base::Context& ctx) {
    if (isWindow()) return {AXAction::Raise, AXAction::Cancel};
    const auto role = natureNow(ctx).Role;
    std::set actions{AXAction::ScrollToVisible};
    if (isSelectable(role)) actions.insert(AXAction::Press);
    // Qt's rows can be toggled, which would let go of one that is selected.
    if (role == ATSPI_ROLE_LIST_ITEM && place.Within != Within::PopupList) return actions;
    for (const auto& [action, index] : ownActions(ctx, role)) actions.insert(action);
    if (place.Within == Within::Menu && role == ATSPI_ROLE_MENU && XServer::Open(trees->Session))
        actions.insert(AXAction::Cancel);
    return actions;
}

AXCode Accessible::Perform(base::Context& ctx, AXAction action, std::chrono::milliseconds limit) {
    if (isWindow() && action == AXAction::Raise)
        return onWindow(ctx, [](XServer& x, xcb_window_t window) {
            Activate(x, window);
            AwaitProgram(x, window);  // which tells who has the focus only when it has noticed
        });
    if (isWindow() && action == AXAction::Cancel) return onWindow(ctx, AskToClose);
    if (action == AXAction::ScrollToVisible) return scrollToVisible(ctx);
    // A second press on a pop-up closes its list.
    if (action == AXAction::Cancel && place.Within == Within::Popup)
        return place.Parent->Perform(ctx, AXAction::Press, limit);

    if (action == AXAction::Cancel && place.Within == Within::Menu) return closeMenu(ctx);

    const auto role = natureNow(ctx).Role;
    if (action == AXAction::Press && place.Within == Within::PopupList && role == ATSPI_ROLE_LIST_ITEM)
        return clickInPopup(ctx);
    const auto actions = ownActions(ctx, role);
    if (actions.contains(action)) return doAction(ctx, actions.at(action), limit);
    return action == AXAction::Press && isSelectable(role) ? select(ctx) : AXCode::NoAction;
}

// While a dialog that an action has opened is up, GTK is deaf on the connection which the action came by. So
// each action gets one of its own. Qt offers none, and needs none.
AXCode Accessible::doAction(base::Context& ctx, int index, std::chrono::milliseconds limit) {
    const auto offered =
        Calls(ctx, *trees->Bus).AskNow({place.Address.Name, RootPath}, "Application.GetApplicationBusAddress");
    // Nothing has been sent, so this must not pass for an action that is slow to answer.
    if (offered.Code == AXCode::NoAnswer) return AXCode::Failure;
    const auto direct = Connect(ctx, offered.Text(), Peer::Program);
    if (direct && !trees->Actions.Keep(ctx, place.Address.Name, place.PID, direct)) return AXCode::Failure;
    if (ctx.Cancelled()) return AXCode::Failure;
    const auto reply = Calls(ctx, direct ? direct : trees->Bus->Connection(), limit)
                           .AskNow({direct ? "" : place.Address.Name, place.Address.Path}, "Action.DoAction",
                                   g_variant_new("(i)", index));
    return reply.Code == AXCode::Gone ? AXCode::Done : outcome(reply);  // it was "Quit"
}

// It alone: whatever stayed selected beside it would be deleted with it.
AXCode Accessible::select(base::Context& ctx) {
    if (place.Row >= 0) return selectRow(ctx, place.Row);
    const auto now = natureNow(ctx);
    const bool isSelected = now.States.Has(ATSPI_STATE_SELECTED);
    const auto count =
        Calls(ctx, *trees->Bus).GetNow(place.Parent->place.Address, "Selection.NSelectedChildren").Whole();
    if (isSelected && count <= 1) return AXCode::Done;
    const auto index = ask(ctx, "Accessible.GetIndexInParent");
    if (!index) return index.Code;  // it would read as 0, and select the first
    // Qt's lists are tables of one column.
    if (now.Role == ATSPI_ROLE_LIST_ITEM && place.Parent->offers(ctx, "Table"))
        return place.Parent->selectRow(ctx, index.Whole());
    if (count > 0) place.Parent->ask(ctx, "Selection.ClearSelection");
    const auto code =
        outcome(place.Parent->ask(ctx, "Selection.SelectChild", g_variant_new("(i)", index.Whole())));
    if (code != AXCode::NotImplemented) return code;
    const auto actions = ownActions(ctx, now.Role);
    return actions.contains(AXAction::Press) ? doAction(ctx, actions.at(AXAction::Press), AXTimeout) : code;
}

AXCode Accessible::selectRow(base::Context& ctx, int wanted) {
    bool isSelected = false;
    const auto selected = ask(ctx, "Table.GetSelectedRows");
    for (std::size_t i = 0; i < selected.Size(); i++) {
        const int row = selected[i].Whole();
        if (row == wanted)
            isSelected = true;
        else
            ask(ctx, "Table.RemoveRowSelection", g_variant_new("(i)", row));
    }
    if (isSelected) return AXCode::Done;
    return outcome(ask(ctx, "Table.AddRowSelection", g_variant_new("(i)", wanted)));
}

// GTK answers before its window has come forward, and only then is the field entered. Qt's may stay behind.
AXCode Accessible::grabFocus(base::Context& ctx) {
    const auto code = outcome(ask(ctx, "Component.GrabFocus"));
    base::Context waiting(ctx, focusWait);
    while (code == AXCode::Done && !natureNow(ctx).States.Has(ATSPI_STATE_FOCUSED) &&
           waiting.Sleep(shortPause)) {
    }
    return code;
}

// By its first cell: Return and the arrows go by the row that holds the cursor, not by the selected one.
AXCode Accessible::focusRow(base::Context& ctx) {
    const auto cell = ask(ctx, "Table.GetAccessibleAt", g_variant_new("(ii)", place.Row, 0));
    const auto address = cell.Address();
    return address ? outcome(Calls(ctx, *trees->Bus).AskNow(*address, "Component.GrabFocus")) : cell.Code;
}

// Qt has no action that chooses from a pop-up. Its list is open, and so holds the pointer.
AXCode Accessible::clickInPopup(base::Context& ctx) {
    const auto input = NewInput(trees->Session);
    const auto before = NewDisplay(trees->Session)->Pointer();
    for (int page = 0; page < mostPages; page++) {
        const auto list = place.Parent->Info(ctx), item = Info(ctx);
        if (list.Hidden || !list.Frame || !item.Frame) break;
        const int middle = int(list.Frame->X + list.Frame->Width / 2);
        const Point centre{middle, int(item.Frame->Y + item.Frame->Height / 2)};
        if (list.Frame->Contains(centre)) {
            // Qt takes no click until the pointer has moved in the list.
            const bool clicked =
                input->Move({centre.X - 10, centre.Y}) && input->Click(centre, Button::Left, 1);
            return clicked && input->Move(before) ? AXCode::Done : AXCode::Failure;
        }
        if (!input->Move({middle, int(list.Frame->Y + list.Frame->Height / 2)}) ||
            !input->Scroll(0, centre.Y < list.Frame->Y ? -3 : 3) || !ctx.Sleep(shortPause))
            break;
    }
    return AXCode::NoAction;
}

// GTK has no action for it. An open menu holds the keyboard, so Escape goes there, whatever is in front.
AXCode Accessible::closeMenu(base::Context& ctx) {
    auto x = XServer::Open(trees->Session);
    for (int level = 0;
         x && level < deepestMenu && natureNow(ctx).States.Has(ATSPI_STATE_SELECTED) && IsKeyboardHeld(*x);
         level++) {
        if (!XKeyboard(*x).Press({.Key = *FindNamedKey("escape")}) || !ctx.Sleep(shortPause)) break;
    }
    return AXCode::Done;
}

AXCode Accessible::scrollToVisible(base::Context& ctx) {
    if (place.Row < 0 &&
        outcome(ask(ctx, "Component.ScrollTo", g_variant_new("(u)", ATSPI_SCROLL_ANYWHERE))) == AXCode::Done)
        return AXCode::Done;

    // GTK neither does that nor tells where something out of view lies. So its pages are turned until it shows.
    auto area = place.Parent;
    while (area && area->natureNow(ctx).Role != ATSPI_ROLE_SCROLL_PANE) area = area->place.Parent;
    const auto bar = area ? std::static_pointer_cast<Accessible>(area->verticalScrollBar(ctx)) : nullptr;
    const auto view = bar ? area->Info(ctx).Frame : std::nullopt;
    if (!view || view->Height <= 0) return AXCode::NoAction;
    const auto inView = [&] {
        const auto frame = Info(ctx).Frame;
        return frame && view->Intersect(*frame).Height >= std::min(frame->Height, view->Height / 2) - 1 &&
               view->Overlaps(*frame);
    };
    if (inView()) return AXCode::Done;
    Calls calls(ctx, *trees->Bus);
    const double before = calls.GetNow(bar->place.Address, "Value.CurrentValue").Number();
    const double length = calls.GetNow(bar->place.Address, "Value.MaximumValue").Number();
    if (!(length > 0)) return AXCode::NoAction;
    const int pages = int(std::min<double>(std::ceil(length / (view->Height / 2)), mostPages));
    for (int page = 0; page <= pages && bar->SetNumber(ctx, double(page) / pages) == AXCode::Done; page++)
        if (inView()) return AXCode::Done;
    bar->SetNumber(ctx, before / length);
    return AXCode::NoAction;
}

bool Accessible::TakesValue(base::Context& ctx) {
    const auto now = natureNow(ctx);
    return now.States.Has(ATSPI_STATE_EDITABLE) ||
           KindOf(now.Role, now.States, place.Within).Value == ValueFrom::Number;
}

AXCode Accessible::SetText(base::Context& ctx, const std::string& words) {
    return outcome(ask(ctx, "EditableText.SetTextContents", g_variant_new("(s)", text::ToUtf8(words).c_str())));
}

AXCode Accessible::SetNumber(base::Context& ctx, double number) {
    if (natureNow(ctx).Role == ATSPI_ROLE_SCROLL_BAR) {
        Calls calls(ctx, *trees->Bus);
        number = std::lerp(calls.GetNow(place.Address, "Value.MinimumValue").Number(),
                           calls.GetNow(place.Address, "Value.MaximumValue").Number(), number);
    }
    return ask(ctx, "org.freedesktop.DBus.Properties.Set",
               g_variant_new("(ssv)", "org.a11y.atspi.Value", "CurrentValue", g_variant_new_double(number)))
        .Code;
}

AXCode Accessible::onWindow(base::Context& ctx, const std::function<void(XServer&, xcb_window_t)>& act) {
    auto x = XServer::Open(trees->Session);
    if (!x || !isWindow()) return AXCode::NotImplemented;
    auto all = WindowsOf(*x, place.PID);
    auto window = xWindow(all, Info(ctx));
    if (!window) return AXCode::NotImplemented;
    const auto looksAlike = [&](const XWindow& other) {
        return other.Title == window->Title && other.Frame == window->Frame;
    };
    // Two maximized terminals, say, are told apart only by which of them is active. One must be, then.
    if (!all.front().Active && std::ranges::count_if(all, looksAlike) > 1) {
        Activate(*x, window->ID);
        AwaitProgram(*x, window->ID);
        all = WindowsOf(*x, place.PID);
        window = xWindow(all, Info(ctx));
        if (!window) return AXCode::NotImplemented;
    }
    act(*x, window->ID);
    return AXCode::Done;
}

// Only for a program that is not on the bus: the switch is the whole desktop's.
AXCode Accessible::switchOn(base::Context& ctx) {
    if (!address().Name.empty()) return AXCode::Done;
    trees->Bus->SwitchOn(ctx);
    base::Context waiting(ctx, joinWait);
    while (waiting.Sleep(shortPause))
        if (!address().Name.empty()) return AXCode::Done;
    return AXCode::NotImplemented;
}

AXCode Accessible::Set(base::Context& ctx, AXFlag flag) {
    switch (flag) {
    case AXFlag::ManualAccessibility:
        return switchOn(ctx);
    case AXFlag::Selected:
        return select(ctx);
    case AXFlag::Minimized:
        return onWindow(ctx, Minimize);
    case AXFlag::Focused:
        if (place.Row >= 0) return focusRow(ctx);
        trees->NoteFocus(place.Address);
        // A field that has it already would select all its text, and lose it to the next key.
        if (const auto now = natureNow(ctx); now.States.Has(ATSPI_STATE_FOCUSED) && !isItem(now.Role))
            return AXCode::Done;
        return grabFocus(ctx);
    case AXFlag::Main:
        return onWindow(ctx, [&](XServer& x, xcb_window_t window) {
            if (OwnerOf(x, ActiveWindow(x)) == place.PID) return Activate(x, window);
            if (const auto all = WindowsOf(x, place.PID); !all.empty() && all.front().ID != window)
                PutAbove(x, window, all.front().ID);
        });
    case AXFlag::Frontmost:
        break;
    }
    auto x = XServer::Open(trees->Session);
    return x && ActivateProgram(*x, place.PID) ? AXCode::Done : AXCode::NotImplemented;
}

}  // namespace screen
