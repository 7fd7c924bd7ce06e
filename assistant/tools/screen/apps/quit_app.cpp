/*
 * Asks an application to quit and hands on what came of it. Execute insists on an app and leaves
 * the asking and the waiting to screen::QuitApp, whose text becomes the result unchanged; an error
 * from either step ends the call.
 */
#include "assistant/screen/apps/apps.h"
#include "assistant/tools/screen/apps/tools.h"

namespace tools {
namespace {

// In the lane of its application, so it waits for earlier calls there instead of quitting in the
// midst of their steps.
class quitAppTool : public ScreenTool, public InAppLane {
public:
    explicit quitAppTool(std::shared_ptr<screen::Controller> control)
        : ScreenTool(std::move(control), "quit_app",
                     "Quit an application as its own Quit command would, and wait until it has. If it asks "
                     "first (unsaved changes), the result shows its question with numbered buttons: answer "
                     "with app_act. It never forces an app to quit, so no work is lost unasked.",
                     {"app"}, {{"app", schema::String("The application to quit.")}}) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        const auto app = OptionalString(arguments, "app");
        return {
            .Risk = Risk::Write,
            .Summary = "quit " + app,
            .Warning = "Quits an application on this computer; it may ask to save first.",
            .Scope = app,
        };
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        // An app that isn't a string, such as {}, ends here with an error, before anything is
        // asked to quit.
        const auto app = TRY(RequiredString(arguments, "app"));
        return ToolResult{.Content = TRY(screen::QuitApp(ctx, *control, app))};
    }
};

}  // namespace

std::shared_ptr<Tool> NewQuitAppTool(std::shared_ptr<screen::Controller> control) {
    return std::make_shared<quitAppTool>(std::move(control));
}

}  // namespace tools
