/*
 * Clicks one control of another application with the pointer, found by its snapshot number or by
 * its name. Classify words the request for the approval card; Execute checks the arguments, clicks
 * and reports. Both let the number win and turn to the name when the number is 0, so the card and
 * the click speak of the same control.
 */
#include <fmt/format.h>

#include "assistant/screen/control_click.h"
#include "assistant/tools/screen/apps/texts.h"
#include "assistant/tools/screen/apps/tools.h"
#include "base/text.h"

namespace tools {
namespace {

// Takes no InAppLane, unlike the snapshot and quit tools: all applications share one pointer, so
// clicks in two of them can't run side by side.
class appClickTool : public ScreenTool {
public:
    explicit appClickTool(std::shared_ptr<screen::Controller> control)
        : ScreenTool(std::move(control), "app_click", std::string(texts::app_click), {"app"},
                     {
                         {"app", schema::String("The application.")},
                         {"element", schema::Integer("The control's number from app_snapshot.")},
                         {"name", schema::String("Or the control's name.")},
                     }) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        // Nothing is refused here. A call that lacks its app or target still gets a card, and
        // Execute turns it down.
        const auto app = OptionalString(arguments, "app");
        // 0 stands for no number. A fraction is cut and digits in a string are read, so 4.7 and
        // "4" both mean 4.
        const int number = SmallInt(arguments, "element");
        const auto target =
            number != 0 ? InWords(*control, number) : text::Quote(OptionalString(arguments, "name"));
        return {
            .Risk = Risk::Write,
            .Summary = fmt::format("click {} in {}", target, app),
            .Warning = "Clicks inside another application on the user's screen.",
            .Scope = app,
        };
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        const auto app = TRY(RequiredString(arguments, "app"));
        const int number = SmallInt(arguments, "element");
        const auto name = OptionalString(arguments, "name");
        if (number == 0 && name.empty())
            return base::Error("give element (a number from app_snapshot) or name");

        // When both are given the name is ignored: the number of "Help" with the name "ok" clicks
        // Help.
        const auto clicked = TRY(number != 0 ? screen::ClickNumbered(ctx, *control, app, number)
                                             : screen::ClickElement(ctx, *control, app, name));
        // The reply prefers the label of what was really clicked, so a call for "ok" reports "OK".
        // These words fill in for a control without a label.
        const auto asked = number != 0 ? InWords(*control, number) : text::Quote(name);
        return ToolResult{
            .Content = fmt::format("Clicked {} in {} with the pointer. app_snapshot shows what changed.",
                                   clicked.Label.empty() ? asked : text::Quote(clicked.Label), app),
        };
    }
};

}  // namespace

std::shared_ptr<Tool> NewAppClickTool(std::shared_ptr<screen::Controller> control) {
    return std::make_shared<appClickTool>(std::move(control));
}

}  // namespace tools
