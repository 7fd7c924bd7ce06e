// The page as a numbered list and as a picture.
#include <fmt/format.h>

#include "assistant/tools/args/arguments.h"
#include "assistant/tools/browser/core/report.h"
#include "assistant/tools/browser/texts.h"
#include "assistant/tools/browser/tools.h"
#include "assistant/tools/formats/image_result.h"
#include "base/text.h"

namespace tools {
namespace {

using namespace std::chrono_literals;

constexpr int usualLimit = 60, mostSearched = 1500;

base::Result<ToolResult> pictureResult(const BrowserChat& chat, std::string jpeg) {
    if (chat.OnShot) chat.OnShot(jpeg);
    return ReadImageResult(std::move(jpeg), "page.jpg");
}

void keepMentions(browser::Snapshot& listing, const std::string& find, int limit) {
    std::erase_if(listing.Items, [&](const auto& item) { return !text::Lower(item.Line()).contains(find); });
    if (std::ssize(listing.Items) > limit) listing.Items.resize(limit);
}

std::string listingText(const browser::Snapshot& listing, const std::string& find) {
    auto said = fmt::format("{} interactive element(s) on {} ({}), {} in view", listing.Total,
                            text::Quote(listing.Title), listing.URL, listing.InView);
    if (listing.Viewport > 0 && listing.Viewport < listing.Height)
        said += fmt::format("; scrolled to {} of {} px", listing.ScrollY, listing.Height);
    if (!find.empty()) said += "; those mentioning " + text::Quote(find);
    // How many others there are says nothing about what was looked for.
    const auto lines = find.empty() ? listing.Lines() : browser::Snapshot{.Items = listing.Items}.Lines();
    return fmt::format("{}:\n{}\nAct with mark=N in browser_click, browser_type and browser_sequence.", said,
                       lines);
}

base::Result<std::string> numberedPicture(base::Context& ctx, browser::Page& page) {
    // Also after a stop: the person would go on seeing the numbers.
    const base::Hold drawn([&] {
        base::Context unstopped;
        base::Context brief(unstopped, 2s);
        page.ClearAnnotations(brief);
    });
    TRY(page.AnnotateMarks(ctx), "The numbered screenshot could not be produced");
    return TRY(page.Screenshot(ctx), "The screenshot failed");
}

class browserSnapshot : public BrowserTool {
public:
    explicit browserSnapshot(const BrowserChat& chat)
        : BrowserTool(chat, "browser_snapshot", std::string(texts::browser_snapshot), {}, properties()) {}

    Classification Classify(const ToolContext&, const Arguments&) const override {
        return {.Summary = "list the page's interactive elements",
                .Warning = "Inspects the page in the agent's browser."};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        const auto tab = TRY(Chat.ReadTab(ctx, arguments));
        auto& page = tab->Page();
        const auto find = text::Lower(TrimmedString(arguments, "find"));
        const int given = SmallInt(arguments, "limit"), limit = given > 0 ? given : usualLimit;
        auto listing = TRY(page.Snapshot(ctx, {.Limit = find.empty() ? limit : mostSearched}));
        keepMentions(listing, find, limit);

        const auto place = fmt::format("{} ({})", text::Quote(listing.Title), listing.URL);
        if (listing.Items.empty() && !find.empty())
            return ToolResult{.Content =
                                  fmt::format("No element on {} mentions {}.", place, text::Quote(find))};
        if (listing.Items.empty())
            return ToolResult{.Content =
                                  fmt::format("No interactive elements on {}. Use browser_read for its text.{}",
                                              place, FramesNote(ctx, page))};
        const auto list = listingText(listing, find);
        return OptionalBool(arguments, "with_image") ? withPicture(ctx, page, list)
                                                     : ToolResult{.Content = list};
    }

private:
    static std::vector<Property> properties() {
        return {
            {"limit", schema::Integer("How many elements to list. Defaults to 60.")},
            {"find", schema::String("Only the elements whose name or the text around them contains this (any "
                                    R"(case), e.g. "Skip", "5 Dec", "Continue".)")},
            {"with_image", schema::Boolean("Also return a screenshot with the numbers drawn on it. Costs "
                                           "significantly more; only for when the answer is in the pixels.")},
            {"tab",
             schema::String("List another of your tabs (id from browser_tabs) without switching to it.")},
        };
    }

    ToolResult withPicture(base::Context& ctx, browser::Page& page, const std::string& list) const {
        auto jpeg = numberedPicture(ctx, page);
        if (!jpeg)
            return {.Content =
                        fmt::format("{}\n\n({}. The list above is still valid.)", list, jpeg.error().Text())};
        auto result = pictureResult(Chat, *std::move(jpeg));
        if (!result) return {.Content = list};
        result->Content = list + "\n\nThe screenshot below has these numbers drawn on the elements.";
        return *std::move(result);
    }
};

class browserScreenshot : public BrowserTool {
public:
    explicit browserScreenshot(const BrowserChat& chat)
        : BrowserTool(chat, "browser_screenshot", std::string(texts::browser_screenshot)) {}

    Classification Classify(const ToolContext&, const Arguments&) const override {
        return {.Summary = "capture the current page",
                .Warning = "Captures the page in the agent's browser, not the user's screen."};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&, const Arguments&) override {
        const auto tab = TRY(Chat.AgentTab(ctx));
        auto result = TRY(pictureResult(Chat, TRY(tab->Page().Screenshot(ctx))));
        result.Content = fmt::format("Captured {}. {}", text::Quote(tab->Page().Title(ctx)), result.Content);
        return result;
    }
};

}  // namespace

BrowserToolPtr NewBrowserSnapshot(const BrowserChat& chat) { return std::make_shared<browserSnapshot>(chat); }
BrowserToolPtr NewBrowserScreenshot(const BrowserChat& chat) {
    return std::make_shared<browserScreenshot>(chat);
}

}  // namespace tools
