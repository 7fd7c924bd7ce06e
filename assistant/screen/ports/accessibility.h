// Other applications' accessibility trees, in the Mac's words. A system with other words translates them.
#pragma once
#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <variant>
#include <vector>

#include "assistant/screen/ports/records.h"
#include "base/context.h"

namespace screen {

// What a call waits at most for an application that has stopped answering.
inline constexpr std::chrono::seconds AXTimeout{3};

// How a call went. The Mac has more numbers than these.
enum class AXCode : int {
    Done = 0,
    Failure = -25200,
    Gone = -25202,
    NoAnswer = -25204,  // not in time; an action may have been done all the same
    NoAttribute = -25205,
    NoAction = -25206,
    NotImplemented = -25208,
    SwitchedOff = -25211,
};

enum class AXAction { Press, Pick, Confirm, Open, ShowMenu, Cancel, Raise, ScrollToVisible };
enum class AXFlag { Main, Focused, Selected, Minimized, Frontmost, ManualAccessibility };
enum class AXList { Windows, Rows };
enum class AXLink {
    Parent,
    FocusedWindow,
    FocusedElement,
    MenuBar,
    Menu,  // the one that an item or an open pop-up shows; its children are the items
    CloseButton,
    VerticalScrollBar,
};

class AXObject;
using AXRef = std::shared_ptr<AXObject>;  // null: there is none
using AXValue = std::variant<std::monostate, std::string, double, bool>;

struct AXInfo {
    AXCode Status = AXCode::Done;  // nothing else is set unless it is Done
    std::string Role{}, Subrole{}, Title{}, Description{}, Help{}, Placeholder{};
    bool Enabled = true;
    bool Focused = false, Selected = false, Minimized = false, Modal = false, Main = false;
    bool Hidden = false;  // on a closed page, say: a Mac would not have it in the tree
    std::optional<Rect> Frame{};
    std::vector<AXRef> Children{};  // of very many, only the first
    std::size_t ChildCount = 0;
    std::vector<AXInfo> ReadAhead{};  // of Children, all or none: where it was quicker to ask at once
    AXRef TitleElement{};
    std::optional<AXValue> Value{};  // when it came along at no cost

    bool Readable() const { return Status == AXCode::Done; }
    bool Secure() const { return Subrole == "AXSecureTextField"; }
};

// What stands beside a menu item's title.
struct AXMenuMarks {
    enum Modifier { Shift = 1, Option = 2, Control = 4, NoCommand = 8 };
    std::string Key{};
    int Modifiers = 0;
    bool Checked = false;
};

// One element of one application. What cannot be read is empty.
class AXObject {
public:
    virtual ~AXObject() = default;

    // Two objects may stand for the same element.
    virtual std::uint64_t Hash() const = 0;
    virtual bool SameAs(const AXObject& other) const = 0;

    virtual AXInfo Info(base::Context& ctx) = 0;
    virtual AXValue Value(base::Context& ctx, std::size_t characters) = 0;  // 0: all of them
    virtual AXRef Linked(base::Context& ctx, AXLink link) = 0;
    virtual std::vector<AXRef> List(base::Context& ctx, AXList list) = 0;
    virtual AXMenuMarks Marks(base::Context& ctx) = 0;
    virtual std::set<AXAction> Actions(base::Context& ctx) = 0;
    virtual bool TakesValue(base::Context& ctx) = 0;

    virtual AXCode Perform(base::Context& ctx, AXAction action, std::chrono::milliseconds limit) = 0;
    virtual AXCode SetText(base::Context& ctx, const std::string& text) = 0;
    virtual AXCode SetNumber(base::Context& ctx, double number) = 0;  // a scroll bar's goes from 0 to 1
    virtual AXCode Set(base::Context& ctx, AXFlag flag) = 0;
};

class AccessibilityPort {
public:
    virtual ~AccessibilityPort() = default;

    virtual bool Available() { return true; }  // false: this system has no trees at all
    virtual AXRef Application(int pid) = 0;

    struct Found {
        AXRef Object;
        int PID = 0;
    };
    virtual Found At(base::Context& ctx, Point point) = 0;

    // Of the first of `objects`, and of as many of the next as can be asked in the same breath.
    virtual std::vector<AXInfo> InfoOfSome(base::Context& ctx, std::span<const AXRef> objects) {
        return {objects.front()->Info(ctx)};
    }
};

}  // namespace screen
