/*
 * Finds the way from one element of another program to others: its windows, a table's rows, the
 * focused element, the menu bar, a menu, a vertical scroll bar. OfProgram makes the root for a
 * PID, and List and Linked start each search from the element they are called on. The searches
 * read roles and states from the program as they go and keep none of them in the element. What
 * outlasts an element lies in Trees, by bus name and under one mutex: who was last seen with the
 * focus, and who uses GTK 4.
 */
#include "assistant/screen/system/linux/accessible.h"

#include <algorithm>
#include <cmath>

#include "base/text.h"

namespace screen {
namespace {

constexpr int mostRows = 2000;
constexpr int deepestMenuBar = 10;
constexpr std::string_view aroundMenuBars[] = {"AXWindow", "AXGroup", "AXScrollArea"};
constexpr std::size_t widestSearch = 200;
constexpr std::size_t mostFocusNotes = 1000, mostPrograms = 1000;

}  // namespace

void Trees::NoteFocus(const BusAddress& address) {
    std::lock_guard lock(mutex);
    // The size is looked at before the insertion, so the map grows to 1001 names and the next new
    // note empties it. Running programs lose theirs too, until they are noted again.
    if (focus.size() > mostFocusNotes) focus.clear();  // of programs long gone
    focus[address.Name] = address;
}

std::optional<BusAddress> Trees::LastFocus(const std::string& name) {
    std::lock_guard lock(mutex);
    auto found = focus.find(name);
    return found == focus.end() ? std::nullopt : std::optional(found->second);
}

bool Trees::IsGtk4(base::Context& ctx, const std::string& name) {
    if (name.empty()) return false;  // it is not on the bus
    std::unique_lock lock(mutex);
    if (const auto known = gtk4.find(name); known != gtk4.end()) return known->second;
    // The program may be slow to answer, and other threads need the mutex meanwhile. Two of them
    // may then ask the same program, and store its answer twice.
    lock.unlock();
    Calls calls(ctx, *Bus);
    const auto toolkit = calls.GetNow({name, RootPath}, "Application.ToolkitName");
    // A failed call is not remembered: a false kept here would stand for that name until the map
    // is emptied.
    if (!toolkit) return false;
    const auto version = calls.GetNow({name, RootPath}, "Application.Version");
    if (!version) return false;
    lock.lock();
    if (gtk4.size() > mostPrograms) gtk4.clear();
    return gtk4[name] = toolkit.Text() == "GTK" && version.Text().starts_with("4.");
}

double Distance(const Rect& a, const Rect& b) {
    return std::abs(a.X - b.X) + std::abs(a.Y - b.Y) + std::abs(a.Width - b.Width) +
           std::abs(a.Height - b.Height);
}

std::shared_ptr<Accessible> Accessible::OfProgram(std::shared_ptr<Trees> trees, int pid) {
    Place place{.Address = {.Path = RootPath}, .PID = pid};
    // The first name that belongs to the process wins. Without one the element is still made, only
    // nameless.
    for (const auto& [name, owner] : trees->Bus->Members())
        if (owner == pid && place.Address.Name.empty()) place.Address.Name = name;
    return std::make_shared<Accessible>(std::move(trees), std::move(place));
}

BusAddress Accessible::address() const {
    // place is const, so an element made before its program joined the bus looks the name up anew
    // each time. switchOn waits on that.
    return place.Address.Name.empty() ? OfProgram(trees, place.PID)->place.Address : place.Address;
}

AXRef Accessible::child(BusAddress address, Within within, int row) {
    return std::make_shared<Accessible>(trees,
                                        Place{std::move(address), row, place.PID, within, shared_from_this()});
}

Reply Accessible::ask(base::Context& ctx, std::string_view method, GVariant* arguments) {
    // For a row this is the table's address, so what is asked of a row is answered by the table.
    return Calls(ctx, *trees->Bus).AskNow(place.Address, method, arguments);
}

bool Accessible::offers(base::Context& ctx, std::string_view interface) {
    const auto all = ask(ctx, "Accessible.GetInterfaces");
    for (std::size_t i = 0; i < all.Size(); i++)
        if (all[i].Text().ends_with(interface)) return true;
    return false;
}

Accessible::nature Accessible::natureNow(base::Context& ctx) {
    // For that reason a row does not ask for its role: it would get the table's.
    if (place.Row >= 0) return {ATSPI_ROLE_TABLE_ROW};
    nature now;
    const bool isGtk4 = trees->IsGtk4(ctx, place.Address.Name);
    Calls calls(ctx, *trees->Bus);
    // Both answers are written into now by reference, so Run has to come before the return.
    calls.Ask(place.Address, "Accessible.GetRole", nullptr,
              [&](const Reply& role) { now.Role = RoleOf(role); });
    calls.Ask(place.Address, "Accessible.GetState", nullptr,
              [&](const Reply& states) { now.States = StatesOf(states, isGtk4); });
    calls.Run();
    return now;
}

// Nothing ties the two but the title, whether they are active, and the place, which two that are maximized
// share. An open menu is a window here, and none to the window manager.
std::optional<XWindow> Accessible::xWindow(const std::vector<XWindow>& candidates, const AXInfo& info) const {
    // How far off a window may be when its title does not match. A title bar of 40 that moves Y
    // and adds to Height makes 80, and passes. With a matching title the distance sets no limit.
    constexpr double decoration = 150;
    const auto distance = [&](const XWindow& window) {
        return Distance(window.Frame, info.Frame.value_or(Rect{}));
    };
    const auto otherTitle = [&](const XWindow& window) {
        return info.Title.empty() || text::Trim(window.Title) != info.Title;
    };
    // Tuples compare from the left, and false comes before true: the title first, then being
    // active, and the distance only between equals. An empty title matches no window, so the other
    // two decide.
    const auto best = std::ranges::min_element(candidates, {}, [&](const XWindow& window) {
        return std::tuple(otherTitle(window), window.Active != info.Main, distance(window));
    });
    if (best == candidates.end() || (otherTitle(*best) && distance(*best) > decoration)) return std::nullopt;
    return *best;
}

std::uint64_t Accessible::Hash() const {
    // Has to agree with SameAs, so a cell's Address stays out of it. Below, a table with Row -1
    // adds 0 and its first row adds 1, which keeps them apart.
    if (place.Column >= 0) return place.Parent->Hash() * 31 + std::uint64_t(place.Column);
    return std::hash<std::string>{}(place.Address.Name + place.Address.Path) + std::uint64_t(place.Row + 1);
}

bool Accessible::SameAs(const AXObject& other) const {
    const auto& theirs = static_cast<const Accessible&>(other).place;
    // If only one of them is a cell, the columns differ and neither Parent is touched; the other's
    // may be null.
    if (place.Column >= 0 || theirs.Column >= 0)
        return place.Column == theirs.Column && place.Parent->SameAs(*theirs.Parent);
    // PID, Within and Parent are left out, so an element reached by two ways is still the same
    // one.
    return place.Address == theirs.Address && place.Row == theirs.Row;
}

std::vector<AXRef> Accessible::List(base::Context& ctx, AXList list) {
    if (list == AXList::Windows) return isProgram() ? Info(ctx).Children : std::vector<AXRef>{};
    const auto now = natureNow(ctx);
    std::vector<AXRef> rows;
    if (!IsGridOfCells(now.Role, now.States)) return rows;
    // A count that cannot be read is 0 and gives no rows. Of 5000 rows the first 2000 are listed,
    // each made from its number without a call of its own.
    const int count = std::min(Calls(ctx, *trees->Bus).GetNow(place.Address, "Table.NRows").Whole(), mostRows);
    for (int row = 0; row < count; row++) rows.push_back(child(place.Address, Within::Scrolling, row));
    return rows;
}

AXRef Accessible::Linked(base::Context& ctx, AXLink link) {
    switch (link) {
    case AXLink::Parent:
        return place.Parent;
    case AXLink::FocusedWindow:
        return focusedWindow(ctx);
    case AXLink::FocusedElement:
        return focusedElement(ctx);
    case AXLink::MenuBar:
        return menuBar(ctx);
    case AXLink::Menu:
        return menu(ctx);
    case AXLink::VerticalScrollBar:
        return verticalScrollBar(ctx);
    case AXLink::CloseButton:
        break;  // it is the window manager's; a window is closed by cancelling it
    }
    return nullptr;
}

AXRef Accessible::focusedWindow(base::Context& ctx) {
    const auto windows = List(ctx, AXList::Windows);
    const auto infos = InfoOfAll(ctx, windows);
    const auto main = std::ranges::find_if(infos, &AXInfo::Main);
    return main == infos.end() ? nullptr : windows[main - infos.begin()];
}

AXRef Accessible::focusedElement(base::Context& ctx) {
    // The focus may have moved since the note, so the element noted is asked whether it still has
    // it. The result gets this element as its Parent, not the container it lies in.
    const auto last = trees->LastFocus(address().Name);
    if (!last) return nullptr;
    const auto states = StatesOf(Calls(ctx, *trees->Bus).AskNow(*last, "Accessible.GetState"));
    return states.Has(ATSPI_STATE_FOCUSED) ? child(*last, Within::Scrolling) : nullptr;
}

// Each window has its own. It is that of the foremost window which has one.
AXRef Accessible::menuBar(base::Context& ctx) {
    auto level = List(ctx, AXList::Windows);
    if (const auto main = focusedWindow(ctx))
        std::ranges::stable_partition(level, [&](const AXRef& window) { return window->SameAs(*main); });
    for (const auto& window : std::exchange(level, {})) {
        // LibreOffice has an opaque one of its own beside GTK's. A menu that was used there stays open, and
        // swallows every key.
        AXRef opaque;
        level = {window};
        // Level by level, so of two bars that are not opaque the one nearer to the window is found
        // first.
        for (int depth = 0; depth < deepestMenuBar && !level.empty(); depth++) {
            const auto objects = std::exchange(level, {});
            const auto infos = InfoOfAll(ctx, objects);
            for (std::size_t i = 0; i < infos.size(); i++) {
                if (infos[i].Role == "AXMenuBar" && !infos[i].Hidden) {
                    if (!static_cast<Accessible&>(*objects[i]).natureNow(ctx).States.Has(ATSPI_STATE_OPAQUE))
                        return objects[i];
                    if (!opaque) opaque = objects[i];
                }
                if (text::IsOneOf(infos[i].Role, aroundMenuBars))
                    level.insert(level.end(), infos[i].Children.begin(), infos[i].Children.end());
            }
            level.resize(std::min(level.size(), widestSearch));
        }
        // Only after the whole search of this window, so that a bar which is not opaque wins at
        // any depth; but before the windows behind it are tried.
        if (opaque) return opaque;
    }
    return nullptr;
}

AXRef Accessible::menu(base::Context& ctx) {
    if (natureNow(ctx).Role == ATSPI_ROLE_MENU) return shared_from_this();
    const auto children = Info(ctx).Children;
    const auto infos = InfoOfAll(ctx, children);
    for (std::size_t i = 0; i < infos.size(); i++)
        if (infos[i].Role == "AXMenu" && !infos[i].Hidden) return children[i];
    return nullptr;
}

AXRef Accessible::verticalScrollBar(base::Context& ctx) {
    // Looks at direct children only, and stops asking at the first that fits.
    for (const auto& each : Info(ctx).Children) {
        const auto now = static_cast<Accessible&>(*each).natureNow(ctx);
        if (now.Role == ATSPI_ROLE_SCROLL_BAR && now.States.Has(ATSPI_STATE_VERTICAL)) return each;
    }
    return nullptr;
}

}  // namespace screen
