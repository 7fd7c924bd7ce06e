#include "assistant/tools/args/arguments.h"
#include "assistant/tools/browser/core/acting.h"
#include "assistant/tools/browser/core/admission.h"
#include "assistant/tools/browser/texts.h"
#include "assistant/tools/browser/tools.h"

namespace tools {
namespace {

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
        const Deed open{.Kind = DeedKind::Open, .Text = address};
        return ToolResult{.Content = TRY(ActOnce(ctx, Chat, arguments, open))};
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
        return ToolResult{.Content = TRY(ActOnce(ctx, Chat, arguments, {.Kind = DeedKind::Back}))};
    }
};

}  // namespace

BrowserToolPtr NewBrowserNavigate(const BrowserChat& chat) { return std::make_shared<browserNavigate>(chat); }
BrowserToolPtr NewBrowserBack(const BrowserChat& chat) { return std::make_shared<browserBack>(chat); }

}  // namespace tools
