/*
 * Brings an application to the front by its name, so that screenshots show it and keys reach it.
 * Classify words the call and scopes it to that application; Execute insists on the name, hands it
 * to screen::Raise through the controller held by the base class, and reports success only when
 * that did not fail.
 */
#include "assistant/screen/apps/apps.h"
#include "assistant/tools/screen/core/tool.h"
#include "assistant/tools/screen/tools.h"

namespace tools {
namespace {

class raiseWindowTool : public ScreenTool {
public:
    explicit raiseWindowTool(std::shared_ptr<screen::Controller> control)
        : ScreenTool(std::move(control), "raise_window",
                     "Bring an application to the front by name, so a screenshot shows it rather than "
                     "whatever is covering it, and its keys go there. Working it through app_snapshot and "
                     "app_act needs no raising. Use list_windows first to see what is open.",
                     {"app"}, {{"app", schema::String(R"(The application's name, e.g. "Google Chrome".)")}}) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        // The name is optional here and required in Execute, since a classification cannot carry
        // an error. As Scope is the name, raising two applications gives two scopes.
        const auto app = OptionalString(arguments, "app");
        return {
            .Risk = Risk::Write,
            .Summary = "bring " + app + " to the front",
            .Warning = "Changes which window is in front on the user's screen.",
            .Scope = app,
        };
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        const auto app = TRY(RequiredString(arguments, "app"));
        TRY(screen::Raise(ctx, *control, app));
        return ToolResult{.Content = "Brought " + app + " to the front. Screenshot to see it."};
    }
};

}  // namespace

std::shared_ptr<Tool> NewRaiseWindowTool(std::shared_ptr<screen::Controller> control) {
    return std::make_shared<raiseWindowTool>(std::move(control));
}

}  // namespace tools
