#include "assistant/tools/args/arguments.h"
#include "assistant/tools/browser/core/admission.h"
#include "assistant/tools/browser/core/cycle.h"
#include "assistant/tools/browser/core/noting.h"
#include "assistant/tools/browser/texts.h"
#include "assistant/tools/browser/tools.h"

namespace tools {
namespace {

// A page may ask whether it is really to be left.
Done unlessHeldUp(const BrowserChat& chat, const char* sentence) {
    const auto tab = chat.CurrentTab();
    const auto dialog = tab ? tab->PendingDialog() : std::nullopt;
    return {dialog && dialog->Type == "beforeunload" ? "The page was not left yet." : sentence};
}

class browserNavigate : public BrowserTool {
public:
    explicit browserNavigate(const BrowserChat& chat)
        : BrowserTool(chat, "browser_navigate", std::string(texts::browser_navigate), {"url"},
                      {{"url", schema::String(std::string(texts::browser_navigate_url))}}) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        const auto url = OptionalString(arguments, "url");
        return {
            .Risk = Risk::Write,
            .Summary = "open " + url,
            .Warning = "Loads a page in the app's browser, which holds its cookies and logins.",
            .Scope = url,
        };
    }

    bool Repeatable(const ToolContext&, const Arguments&) const override { return true; }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext& at,
                                     const Arguments& arguments) override {
        const auto address = TRY(AdmitAddress(ctx, TRY(RequiredString(arguments, "url")), at.WorkingDir));
        const auto load = [&](browser::Page& page) -> base::Result<Done> {
            TRY(page.Navigate(ctx, address));
            return unlessHeldUp(Chat, "Loaded.");
        };
        auto report = TRY(ActThen(ctx, Chat, arguments, load));
        NoteOpen(ctx, Chat, address);
        return ToolResult{.Content = std::move(report)};
    }
};

class browserBack : public BrowserTool {
public:
    explicit browserBack(const BrowserChat& chat)
        : BrowserTool(chat, "browser_back", "Go back to the previous page in the agent's browser.") {}

    Classification Classify(const ToolContext&, const Arguments&) const override {
        return {.Risk = Risk::Write, .Summary = "go back", .Warning = "Navigates the agent's browser."};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        const auto goBack = [&](browser::Page& page) -> base::Result<Done> {
            TRY(page.Back(ctx));
            return unlessHeldUp(Chat, "Went back.");
        };
        auto report = TRY(ActThen(ctx, Chat, arguments, goBack));
        NoteBack(ctx, Chat);
        return ToolResult{.Content = std::move(report)};
    }
};

}  // namespace

BrowserToolPtr NewBrowserNavigate(const BrowserChat& chat) { return std::make_shared<browserNavigate>(chat); }
BrowserToolPtr NewBrowserBack(const BrowserChat& chat) { return std::make_shared<browserBack>(chat); }

}  // namespace tools
