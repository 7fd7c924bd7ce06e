// The four tools of the pointer.
#include <fmt/format.h>

#include "assistant/screen/aim.h"
#include "assistant/screen/input.h"
#include "assistant/tools/screen/core/tool.h"
#include "assistant/tools/screen/texts.h"
#include "assistant/tools/screen/tools.h"
#include "base/text.h"

namespace tools {
namespace {

// Every number is a place on somebody's displays, so none can stand for a missing one.
base::Result<int> coordinate(const Arguments& arguments, std::string_view key) {
    // Only a JSON number passes, so a quoted "40" gets the same error as a key that is absent.
    // if_contains gives a null pointer for an absent key, which is why value is tested before
    // is_number.
    if (const auto* value = arguments.if_contains(key); value && value->is_number())
        return SmallInt(arguments, key);
    // The key is part of the message because a drag has four of these: a missing to_y reads "to_y
    // parameter is required, as a number".
    return base::Error(fmt::format("{} parameter is required, as a number", key));
}

// Two argument names that together make one point. Read is the strict side, used by Execute, and
// can fail; Text is the lenient side, for summaries and replies, because Classify has no way to
// return an error.
struct pointKeys {
    std::string_view X, Y;

    // X is read before Y and TRY leaves at the first failure, so when both are missing the error
    // names X alone.
    base::Result<screen::Point> Read(const Arguments& arguments) const {
        const int x = TRY(coordinate(arguments, X));
        const int y = TRY(coordinate(arguments, Y));
        return screen::Point{x, y};
    }
    // Checks nothing about the keys being there. In Execute of the move, click and drag tools it
    // runs after Read has succeeded, so there the text is made from numbers known to be present.
    std::string Text(const Arguments& arguments) const {
        return fmt::format("{},{}", SmallInt(arguments, X), SmallInt(arguments, Y));
    }
};
// These names must match the property names in the tools' schemas below, or Read would refuse
// calls that follow the schema. wheel is used for its Text alone: scrolling reads dx and dy
// leniently, without Read.
constexpr pointKeys place{"x", "y"}, start{"from_x", "from_y"}, end{"to_x", "to_y"}, wheel{"dx", "dy"};

// Shared by the move and click tools. The names "x" and "y" have to stay equal to the keys in
// place, which reads them back.
Property horizontal() { return {"x", schema::Integer("Horizontal pixel position.")}; }
Property vertical() { return {"y", schema::Integer("Vertical pixel position.")}; }

// The space belongs to the note, so an empty note leaves no stray blank: a drag ends "to 3,4."
// without a note and "to 3,4. Some note" with one.
std::string afterBlank(const std::string& note) { return note.empty() ? note : " " + note; }

// Case does not matter, so "Right" gives the right button. Any word other than right or middle,
// the empty one included, falls through to the left button, so this cannot fail.
screen::Button buttonOf(const Arguments& arguments) {
    const auto word = text::Lower(OptionalString(arguments, "button"));
    if (word == "right") return screen::Button::Right;
    return word == "middle" ? screen::Button::Middle : screen::Button::Left;
}

// The plainest of the four: it reads the point, moves there and repeats the numbers asked for.
// Unlike a click or a drag, screen::Move hands back no note to add.
class moveTool : public ScreenTool {
public:
    explicit moveTool(std::shared_ptr<screen::Controller> control)
        : ScreenTool(std::move(control), "computer_move",
                     "Move the mouse pointer to a screen coordinate. Take a screenshot first to see where "
                     "things are; coordinates are in screen pixels with 0,0 at the top left.",
                     {"x", "y"}, {horizontal(), vertical()}) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        return {
            .Risk = Risk::Write,
            .Summary = "move the pointer to " + place.Text(arguments),
            .Warning = "Moves the real mouse pointer on the user's screen.",
        };
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        // Reading comes before moving, so a call with a missing coordinate ends in an error with
        // the pointer untouched.
        const auto to = TRY(place.Read(arguments));
        TRY(screen::Move(ctx, *control, to));
        return ToolResult{.Content = fmt::format("Pointer moved to {}.", place.Text(arguments))};
    }
};

// Clicks at a point that is given in the call, not wherever the pointer happens to be, so x and y
// are required while button and count may be left out.
class clickTool : public ScreenTool {
public:
    explicit clickTool(std::shared_ptr<screen::Controller> control)
        : ScreenTool(std::move(control), "computer_click", std::string(texts::computer_click), {"x", "y"},
                     {
                         horizontal(),
                         vertical(),
                         {"button", schema::OneOf("Which button.", {"left", "right", "middle"})},
                         {"count", schema::Integer("1 for a single click, 2 to double-click.")},
                     }) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        // Scope is the point itself as text: a click at 10,20 has the scope "10,20", and one at
        // 10,21 has another. The move, drag and scroll tools set no scope.
        return {
            .Risk = Risk::Write,
            .Summary = OptionalString(arguments, "button", "left") + " click at " + place.Text(arguments),
            .Warning =
                "Clicks on the user's real screen, in whatever application is there — the effect "
                "depends on what is under the pointer.",
            .Scope = place.Text(arguments),
        };
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        const auto at = TRY(place.Read(arguments));
        // Left out, count means a single click.
        const int count = SmallInt(arguments, "count", 1);
        // A failed click leaves through TRY. After a good one the note from aiming goes between
        // the two fixed sentences; with an empty note the reply is "Clicked at 10,20. Take a
        // screenshot to see the result."
        const auto note = TRY(screen::ClickAimed(ctx, *control, at, buttonOf(arguments), count));
        return ToolResult{.Content = fmt::format("Clicked at {}.{} Take a screenshot to see the result.",
                                                 place.Text(arguments), afterBlank(note))};
    }
};

// Press, move and release are one call to screen::DragAimed, so no step of the model's comes
// between pressing and releasing the button.
class dragTool : public ScreenTool {
public:
    explicit dragTool(std::shared_ptr<screen::Controller> control)
        : ScreenTool(std::move(control), "computer_drag",
                     "Drag from one point to another: press, move, release. One call, so the button can "
                     "never be left held down.",
                     {"from_x", "from_y", "to_x", "to_y"},
                     {
                         {"from_x", schema::Integer("Where the drag starts, horizontally.")},
                         {"from_y", schema::Integer("Where the drag starts, vertically.")},
                         {"to_x", schema::Integer("Where it ends, horizontally.")},
                         {"to_y", schema::Integer("Where it ends, vertically.")},
                     }) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        return {
            .Risk = Risk::Write,
            .Summary = fmt::format("drag {} to {}", start.Text(arguments), end.Text(arguments)),
            .Warning =
                "Drags on the user's real screen; this can move files, reorder items or select text "
                "depending on what is there.",
        };
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        // Both ends are read before the drag begins: a call that lacks to_x or to_y fails here,
        // with nothing pressed yet.
        const auto from = TRY(start.Read(arguments));
        const auto to = TRY(end.Read(arguments));
        const auto note = TRY(screen::DragAimed(ctx, *control, from, to));
        return ToolResult{.Content = fmt::format("Dragged {} to {}.{}", start.Text(arguments),
                                                 end.Text(arguments), afterBlank(note))};
    }
};

// Scrolls under the pointer where it already is, so it takes no position. The list of required
// arguments is empty, which lets a call give dy alone for the usual vertical scroll.
class scrollTool : public ScreenTool {
public:
    explicit scrollTool(std::shared_ptr<screen::Controller> control)
        : ScreenTool(std::move(control), "computer_scroll",
                     "Scroll the window under the pointer, in lines; one click of a wheel is three. Positive "
                     "dy scrolls down, positive dx scrolls right.",
                     {},
                     {
                         {"dy", schema::Integer("Lines; positive scrolls down.")},
                         {"dx", schema::Integer("Columns; positive scrolls right.")},
                     }) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        return {
            .Risk = Risk::Write,
            .Summary = "scroll " + wheel.Text(arguments),
            .Warning = "Scrolls whatever is under the pointer on the user's screen.",
        };
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        // dx goes before dy, the order of wheel as well. SmallInt is used instead of coordinate
        // because a direction that is left out is no error here.
        TRY(screen::Scroll(ctx, *control, SmallInt(arguments, "dx"), SmallInt(arguments, "dy")));
        return ToolResult{.Content = fmt::format("Scrolled {}.", wheel.Text(arguments))};
    }
};

}  // namespace

// The tool classes sit in the unnamed namespace, so other files can build them only through these
// four functions. Each tool shares ownership of the controller, which therefore lives at least as
// long as the tool.
std::shared_ptr<Tool> NewComputerMoveTool(std::shared_ptr<screen::Controller> control) {
    return std::make_shared<moveTool>(std::move(control));
}

std::shared_ptr<Tool> NewComputerClickTool(std::shared_ptr<screen::Controller> control) {
    return std::make_shared<clickTool>(std::move(control));
}

std::shared_ptr<Tool> NewComputerDragTool(std::shared_ptr<screen::Controller> control) {
    return std::make_shared<dragTool>(std::move(control));
}

std::shared_ptr<Tool> NewComputerScrollTool(std::shared_ptr<screen::Controller> control) {
    return std::make_shared<scrollTool>(std::move(control));
}

}  // namespace tools
