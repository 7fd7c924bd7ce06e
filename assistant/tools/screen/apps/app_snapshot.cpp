/*
 * Reads another application's controls as numbered text, whose numbers the other app tools then
 * take. Execute has two paths: a nonzero element goes to AppText, which reads that one control,
 * and the other options are ignored. Without it the arguments are split into a query, which says
 * what to read, and a view, which says how much of that to list, and both go to AppSnapshot.
 */
#include "assistant/screen/apps/apps.h"
#include "assistant/tools/screen/apps/texts.h"
#include "assistant/tools/screen/apps/tools.h"

namespace tools {
namespace {

// The example programs depend on the system, so WithSystemsPrograms rewrites them off the Mac. It
// looks for the exact phrase with "Numbers" or "Finder"; whoever rewords it here must change the
// pair in that function's table too, or the Mac's names stay.
std::vector<Property> properties() {
    return {
        {"app", schema::String(WithSystemsPrograms(
                    R"(The application's name, e.g. "Numbers" or "Finder" (list_apps gives exact names).)"))},
        {"window", schema::String("A window's number or title, to read that window.")},
        {"element",
         schema::Integer("A text control's number, to read all that it holds instead of its start; a "
                         "terminal's latest output.")},
        {"all", schema::Boolean("Read every window (up to six).")},
        {"menu",
         schema::String(
             R"("*" lists the menu bar's menus; "File" or "File > Export To" lists that menu's items.)")},
        {"text", schema::Boolean("Also list the window's static text (labels, messages).")},
        {"filter", schema::String("Only controls whose name, value or kind contains this.")},
        {"limit", schema::Integer("How many controls to list. Defaults to 60.")},
    };
}

// Shares its lane with app_act and quit_app, so a snapshot asked for after a step in the same
// application waits for it and shows its outcome.
class appSnapshotTool : public ScreenTool, public InAppLane {
public:
    explicit appSnapshotTool(std::shared_ptr<screen::Controller> control)
        : ScreenTool(std::move(control), "app_snapshot", std::string(texts::app_snapshot), {"app"},
                     properties()) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        const auto app = OptionalString(arguments, "app");
        // No Risk is set, which leaves the default, ReadOnly. The other tools that work in an
        // application set Write.
        return {
            .Summary = "read the controls in " + app,
            .Warning =
                "Reads what another application shows: its buttons, fields and their values "
                "(never a password's).",
            .Scope = app,
        };
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        const auto app = TRY(RequiredString(arguments, "app"));
        if (const int element = SmallInt(arguments, "element"); element != 0)
            return ToolResult{.Content = TRY(screen::AppText(ctx, *control, app, element))};
        const screen::AXQuery query{
            .Window = OptionalString(arguments, "window"),
            .All = OptionalBool(arguments, "all"),
            .Menu = OptionalString(arguments, "menu"),
        };
        // The view narrows what was read. If three controls match the filter "save" and the limit
        // is 2, two are listed and a last line says "…and 1 more". The default of 60 isn't filled
        // in here.
        const screen::AXView view{
            .Limit = OptionalInt(arguments, "limit"),
            .Filter = OptionalString(arguments, "filter"),
            .Text = OptionalBool(arguments, "text"),
        };
        return ToolResult{.Content = TRY(screen::AppSnapshot(ctx, *control, app, query, view))};
    }
};

}  // namespace

std::shared_ptr<Tool> NewAppSnapshotTool(std::shared_ptr<screen::Controller> control) {
    return std::make_shared<appSnapshotTool>(std::move(control));
}

}  // namespace tools
