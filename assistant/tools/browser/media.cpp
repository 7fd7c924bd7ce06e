#include <fmt/format.h>

#include "assistant/tools/args/arguments.h"
#include "assistant/tools/browser/texts.h"
#include "assistant/tools/browser/tools.h"
#include "base/text.h"

namespace tools {
namespace {

std::string mediaLine(const browser::Media& media) {
    auto line = fmt::format("- {} [{}] {} at {:.1f}s", media.Selector, media.Kind,
                            media.Paused ? "paused" : "playing", media.CurrentTime);
    if (media.Duration > 0) line += fmt::format(" of {:.1f}s", media.Duration);
    if (media.Muted) line += ", muted";
    if (!media.Ready) line += ", not loaded yet";
    if (media.Ad) line += " — an ad, before the video";
    if (media.Ad && !media.Skip.empty())
        line += fmt::format(" (the page shows {0}: browser_click name={0} skips it)", text::Quote(media.Skip));
    return line;
}

std::string mediaList(const std::vector<browser::Media>& all) {
    if (all.empty()) return "No audio or video on this page.";
    auto listing = fmt::format("{} media element(s):", all.size());
    for (const auto& media : all) listing += "\n" + mediaLine(media);
    return listing;
}

class browserMedia : public BrowserTool {
public:
    explicit browserMedia(const BrowserChat& chat)
        : BrowserTool(chat, "browser_media", std::string(texts::browser_media), {}, properties()) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        const auto action = OptionalString(arguments, "action", "list");
        return {
            .Risk = action == "list" ? Risk::ReadOnly : Risk::Write,
            .Summary = "media: " + action,
            .Warning = "Controls playback in the agent's browser, which may produce sound.",
        };
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        const auto tab = TRY(Chat.AgentTab(ctx));
        const auto action = text::Lower(TrimmedString(arguments, "action", "list"));
        if (action == "list") return ToolResult{.Content = mediaList(TRY(tab->Page().MediaElements(ctx)))};
        const auto state = TRY(tab->Page().ControlMedia(ctx, TrimmedString(arguments, "selector"), action,
                                                        OptionalFloat(arguments, "value")));
        return ToolResult{.Content = fmt::format("Now {}.", state)};
    }

private:
    static std::vector<Property> properties() {
        return {
            {"action",
             schema::String(R"("list" (default), "play", "pause", "seek", "mute", "unmute" or "volume".)")},
            {"selector", schema::String("Which element. Omit for the first audio or video on the page.")},
            {"value", schema::Number("Seconds for seek, or 0 to 1 for volume.")},
        };
    }
};

}  // namespace

BrowserToolPtr NewBrowserMedia(const BrowserChat& chat) { return std::make_shared<browserMedia>(chat); }

}  // namespace tools
