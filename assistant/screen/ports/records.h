// What is on the screen, as plain records. Places are points, counted from the top left of the main display.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"

namespace screen {

inline constexpr std::string_view OwnBundle = "ai.orvanta.kovowenlo";

inline constexpr base::ErrorKind ErrAXUnavailable{
    "working applications through Accessibility is not available on this system; "
    "use screenshot and computer_click"};
inline constexpr base::ErrorKind ErrPointUnreadable{"what is under a point cannot be read here"};
inline constexpr base::ErrorKind ErrNoValue{"it takes no value through Accessibility"};

struct Point {
    int X = 0, Y = 0;
    bool operator==(const Point&) const = default;
};

struct Rect {
    double X = 0, Y = 0, Width = 0, Height = 0;
    bool operator==(const Rect&) const = default;

    bool Contains(Point point) const;
    bool Overlaps(const Rect& other) const;   // to touch is not enough
    Rect Intersect(const Rect& other) const;  // of no size when they do not meet
};

// A window as the window system lists it.
struct Window {
    std::string Title{};
    std::string App{};
    int ID = 0;
    int OwnerPID = 0;
    int X = 0, Y = 0, Width = 0, Height = 0;
    bool Active = false;  // it has the keyboard; a Mac tells it of none
};

// A control, for the pointer. Roles have the Mac's names ("AXButton") on every system.
struct Element {
    std::string Role{};
    std::string Label{};
    std::string Value{};
    int X = 0, Y = 0, Width = 0, Height = 0;
    int PID = 0;

    Point Center() const { return {X + Width / 2, Y + Height / 2}; }
};

// What lies under a point.
struct Hit {
    int PID = 0;
    std::vector<Element> Chain{};  // innermost first; only Role and Label are set
};

struct AXApp {
    std::string Name{};
    int PID = 0;
    std::string Bundle{};  // its identifier; may be empty
};

struct AXQuery {
    std::string Window{};  // a number or words of a title; blank: the one in front, and dialogs
    bool All = false;
    std::string Menu{};  // "*" for the menu bar's titles, or a path
};

struct AXWindow {
    int ID = 0;
    std::string Title{};
    std::string Kind{};  // "window", "sheet", "popover", "drawer", "dialog", "panel"
    int Parent = 0;
    bool Main = false, Focused = false, Minimized = false, Modal = false;
};

struct AXNode {
    int ID = 0;
    std::string Role{};
    std::string Subrole{};
    std::string Name{};
    std::string Value{};    // of a long text the beginning, of a terminal the end
    std::size_t Whole = 0;  // tells a long text from another that begins alike
    bool HasValue = false;
    bool Enabled = false, Focused = false, Selected = false;
    bool Secure = false;  // a password field: its value is never read
    bool InView = false;
    int Window = 0;
    std::string Context{};  // the name of the row that it sits in
    int X = 0, Y = 0, Width = 0, Height = 0;

    bool IsText() const { return Role == "AXStaticText"; }
};

struct AXMenuItem {
    int ID = 0;
    std::string Title{};
    std::string Shortcut{};
    bool Enabled = false, Checked = false, Submenu = false;
};

struct AXSnapshot {
    AXApp App{};
    bool Front = false;  // left to the caller
    std::vector<AXWindow> Windows{};
    std::vector<int> Scope{};  // the windows whose contents were read
    std::vector<AXNode> Nodes{};
    int Focused = 0;
    std::vector<std::string> Menus{};
    std::string MenuTitle{};  // quoted already
    std::vector<AXMenuItem> MenuItems{};
    int More = 0;           // rows that were left out
    std::string Partial{};  // why the reading stopped early
};

// press, set, check, uncheck, pick, focus, scroll_to, raise, close, confirm or minimize.
struct AXOp {
    std::string Action{};
    std::string Value{};  // for set and pick
};

}  // namespace screen
