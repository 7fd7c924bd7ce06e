#include <fmt/format.h>

#include "assistant/tools/args/arguments.h"
#include "assistant/tools/browser/texts.h"
#include "assistant/tools/browser/tools.h"
#include "base/text.h"

namespace tools {
namespace {

using namespace std::chrono_literals;

class browserScroll : public BrowserTool, public NeverConcurrent {
public:
    explicit browserScroll(const BrowserChat& chat)
        : BrowserTool(chat, "browser_scroll", std::string(texts::browser_scroll), {}, properties()) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        return {.Summary = "scroll " + OptionalString(arguments, "selector", "the page"),
                .Warning = "Scrolls within the agent's browser."};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        const auto tab = TRY(Chat.AgentTab(ctx));
        const auto to = text::Lower(TrimmedString(arguments, "to"));
        const browser::ScrollRequest request{.Selector = TrimmedString(arguments, "selector"),
                                             .Amount = SmallInt(arguments, "amount"),
                                             .ToBottom = to == "bottom" || to == "end",
                                             .ToTop = to == "top" || to == "start"};
        auto watch = tab->Page().Begin(ctx);
        const auto now = TRY(tab->Page().Scroll(ctx, request));
        watch.Settle(ctx, 1s);
        return ToolResult{.Content = fmt::format("Scrolled and {}: now at {} of {} pixels, viewport {}.{}",
                                                 now.Moved ? "moved" : "did not move (already at that end)",
                                                 now.Position, now.Height, now.Viewport,
                                                 now.AtBottom ? " This is the bottom." : "")};
    }

private:
    static std::vector<Property> properties() {
        return {
            {"selector", schema::String("Optional container to scroll. Omit for the page itself.")},
            {"amount", schema::Integer("Pixels to scroll; negative scrolls up. Defaults to about one screen.")},
            {"to", schema::String(R"("bottom" or "top" to jump to an end.)")},
        };
    }
};

class browserScrollers : public BrowserTool {
public:
    explicit browserScrollers(const BrowserChat& chat)
        : BrowserTool(chat, "browser_scrollers", std::string(texts::browser_scrollers)) {}

    Classification Classify(const ToolContext&, const Arguments&) const override {
        return {.Summary = "list the page's scrollable areas",
                .Warning = "Inspects the page in the agent's browser."};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&, const Arguments&) override {
        const auto tab = TRY(Chat.AgentTab(ctx));
        const auto areas = TRY(tab->Page().Scrollers(ctx));
        if (areas.empty())
            return ToolResult{.Content = "Only the page itself scrolls; there are no inner scrollable areas."};
        auto listing = fmt::format("{} scrollable area(s):\n", areas.size());
        for (const auto& area : areas) {
            listing +=
                fmt::format("- {} ({} of {} px visible)", area.Selector, area.ClientHeight, area.ScrollHeight);
            listing += area.Label.empty() ? "\n" : fmt::format(" — {}\n", area.Label);
        }
        return ToolResult{.Content = listing + "Pass one of these selectors to browser_scroll."};
    }
};

}  // namespace

BrowserToolPtr NewBrowserScroll(const BrowserChat& chat) { return std::make_shared<browserScroll>(chat); }
BrowserToolPtr NewBrowserScrollers(const BrowserChat& chat) { return std::make_shared<browserScrollers>(chat); }

}  // namespace tools
