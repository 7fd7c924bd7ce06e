/*
 * Answers which windows are open and where they lie, as one line of text for each. The tool first
 * asks the controller whether it may look at all, then reads the windows from the display's port
 * and gives each to lineFor(). It takes no picture and no arguments.
 */
#include <fmt/format.h>

#include "assistant/tools/screen/core/tool.h"
#include "assistant/tools/screen/tools.h"
#include "base/text_forms.h"

namespace tools {
namespace {

std::string lineFor(const screen::Window& window) {
    // An id of zero or less means there is none to give, and the line then begins with the
    // application.
    auto line = window.ID > 0 ? fmt::format("- [id {}] {}", window.ID, window.App) : "- " + window.App;
    if (!window.Title.empty()) line += ": " + window.Title;
    line = text::OneLine(line);  // a web page chooses its window's title, and could add lines to the list
    // Added after the text was made one line; a window without a size is listed without a place.
    // One of 600 by 400 at the corner ends in (600x400 at 0,0).
    if (window.Width > 0 && window.Height > 0)
        line += fmt::format(" ({}x{} at {},{})", window.Width, window.Height, window.X, window.Y);
    return line;
}

class listWindowsTool : public ScreenTool {
public:
    explicit listWindowsTool(std::shared_ptr<screen::Controller> control)
        : ScreenTool(std::move(control), "list_windows",
                     "List the open windows with their applications and positions. Far cheaper than a "
                     "screenshot when the question is what is running or where a window is — use this first, "
                     "and capture only when you need to see the pixels.") {}

    Classification Classify(const ToolContext&, const Arguments&) const override {
        return {
            .Summary = "list the open windows",
            .Warning = "Window titles can reveal what the user is working on.",
        };
    }

    base::Result<ToolResult> Execute(base::Context&, const ToolContext&, const Arguments&) override {
        // A refusal ends the call here, before any title is read.
        TRY(control->AllowView());
        const auto windows = TRY(control->Computer.Ports.Display->Windows());
        if (windows.empty()) return ToolResult{.Content = "No windows are visible."};
        auto list = fmt::format("{} window(s):", windows.size());
        for (const auto& window : windows) list += "\n" + lineFor(window);
        return ToolResult{.Content = list};
    }
};

}  // namespace

std::shared_ptr<Tool> NewListWindowsTool(std::shared_ptr<screen::Controller> control) {
    return std::make_shared<listWindowsTool>(std::move(control));
}

}  // namespace tools
