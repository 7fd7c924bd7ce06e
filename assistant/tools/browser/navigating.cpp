#include "assistant/browser/tab/destinations.h"
#include "assistant/tools/args/arguments.h"
#include "assistant/tools/browser/core/acting.h"
#include "assistant/tools/browser/core/admission.h"
#include "assistant/tools/browser/texts.h"
#include "assistant/tools/browser/tools.h"

namespace tools {
namespace {

class browserNavigate : public BrowserTool, public NeverConcurrent {
public:
    explicit browserNavigate(const BrowserChat& chat)
        : BrowserTool(
              chat, "browser_navigate", std::string(texts::browser_navigate), {"url"},
              {{"url", schema::String(std::string(texts::browser_navigate_url))},
               {"online", schema::Boolean("For a page of the working directory that has parts on the web, or "
                                          "links to it. Without it such a file opens at once, and reaches no "
                                          "network; with it the person may be asked.")}}) {}

    Classification Classify(const ToolContext& at, const Arguments& arguments) const override {
        const auto url = OptionalString(arguments, "url");
        if (const auto file = browser::FilePath(AgentAddress(url, at.WorkingDir)); file && looksOnly(arguments))
            return {.Summary = "open " + url, .Paths = {*file}, .Scope = url};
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
        const auto file = browser::FilePath(address);
        const bool isSealed = file && looksOnly(arguments);
        if (isSealed && LeadsToWeb(*file))
            return base::Error(
                "this page has parts on the web, or links to it, and was not opened: call again with "
                "online=true");
        TRY(Chat.Host.AgentTabFor(ctx, Chat.SessionID, isSealed));
        const Deed open{.Kind = DeedKind::Open, .Text = address, .Sealed = isSealed};
        auto report = TRY(ActOnce(ctx, Chat, arguments, open));
        if (isSealed)
            report +=
                "\n(This tab reaches no network, not even this machine: a part that needs it stays empty here. "
                "Call again with online=true to see it.)";
        return ToolResult{.Content = std::move(report)};
    }

private:
    // The agent could have written what it knows into a page that sends it away. A tab that reaches nothing
    // needs nobody's leave.
    static bool looksOnly(const Arguments& arguments) { return !OptionalBool(arguments, "online"); }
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
