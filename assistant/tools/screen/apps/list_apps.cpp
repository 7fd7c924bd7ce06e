/*
 * Lists the installed applications, so that an exact name can be chosen for the other tools.
 * Execute takes the whole list from the computer's Applications port, drops what the filters
 * exclude and lets listOf print the rest. An empty outcome gets one of two messages, depending on
 * whether a name filter was given. The call concerns no single application, so Classify sets no
 * Scope.
 */
#include <fmt/format.h>

#include "assistant/screen/apps/catalogue.h"
#include "assistant/tools/screen/apps/tools.h"
#include "base/text.h"

namespace tools {
namespace {

constexpr std::size_t mostListed = 60;

// Keeps the order in which the applications come, so the cut falls on the last ones. With 75 of
// them the heading reads "60 application(s), 15 more not shown"; with 60 or fewer the second part
// is left out.
std::string listOf(const std::vector<screen::Application>& apps) {
    // Also keeps the span below within bounds, as first() must not be asked for more than there
    // is.
    const auto listed = std::min(apps.size(), mostListed);
    auto out = fmt::format("{} application(s)", listed);
    if (apps.size() > listed)
        out += fmt::format(", {} more not shown — use filter to narrow it", apps.size() - listed);
    out += ":\n";
    for (const auto& app : std::span(apps).first(listed))
        out += fmt::format("- {}{}\n", app.Name, app.Running ? " (running)" : "");
    return out;
}

class listAppsTool : public ScreenTool {
public:
    explicit listAppsTool(std::shared_ptr<screen::Controller> control)
        : ScreenTool(std::move(control), "list_apps",
                     "List the applications installed on this machine, with which are running. Use this when "
                     "you are not certain of an application's exact name, or when the user describes one "
                     "rather than naming it (\"my messaging app\"). Names here can be passed straight to "
                     "open_app, app_snapshot and app_act.",
                     {},
                     {
                         {"filter", schema::String("Only applications whose name contains this text.")},
                         {"running", schema::Boolean("Only applications that are currently open.")},
                     }) {}

    Classification Classify(const ToolContext&, const Arguments&) const override {
        return {
            .Summary = "list the installed applications",
            .Warning = "Reads which applications exist on the user's machine.",
        };
    }

    base::Result<ToolResult> Execute(base::Context&, const ToolContext&, const Arguments& arguments) override {
        // Trimmed and lowered, so "MAIL " finds Mail. Without a filter this is empty, and since
        // each name contains the empty string, none is dropped for its name.
        const auto filter = text::Lower(TrimmedString(arguments, "filter"));
        const bool onlyRunning = OptionalBool(arguments, "running");
        auto apps = TRY(screen::Applications(*control->Computer.Ports.Applications));
        // An application must pass both tests to stay. The filter "Tool" together with running
        // leaves nothing when no such tool is open.
        std::erase_if(apps, [&](const screen::Application& app) {
            return (onlyRunning && !app.Running) || !text::Lower(app.Name).contains(filter);
        });

        if (!apps.empty()) return ToolResult{.Content = listOf(apps)};
        // Also the answer when running was asked for and nothing is open. A list that could not be
        // fetched has already left as an error above.
        if (filter.empty()) return ToolResult{.Content = "No applications could be listed."};
        // Quotes the lowered filter, so a call for "Tool" reads "tool" here.
        return ToolResult{
            .Content = fmt::format(
                "No installed application contains {}. Call again without a filter to see them all.",
                text::Quote(filter)),
        };
    }
};

}  // namespace

std::shared_ptr<Tool> NewListAppsTool(std::shared_ptr<screen::Controller> control) {
    return std::make_shared<listAppsTool>(std::move(control));
}

}  // namespace tools
