#include <fmt/format.h>

#include "assistant/tools/args/arguments.h"
#include "assistant/tools/browser/core/acting.h"
#include "assistant/tools/browser/core/admission.h"
#include "assistant/tools/browser/core/report.h"
#include "assistant/tools/browser/texts.h"
#include "assistant/tools/browser/tools.h"
#include "base/text.h"

namespace tools {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t mostAtOnce = 4;

class browserTabs : public UnaskedBrowserTool {
public:
    explicit browserTabs(const BrowserChat& chat)
        : UnaskedBrowserTool(chat, "browser_tabs", std::string(texts::browser_tabs)) {}

    Classification Classify(const ToolContext&, const Arguments&) const override {
        return {.Summary = "list browser tabs"};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&, const Arguments&) override {
        TRY(Chat.Host.EnsureTabs(ctx, Chat.SessionID));
        return ToolResult{.Content = Chat.DescribeTabs()};
    }
};

std::vector<std::string> newTabURLs(const Arguments& arguments) {
    std::vector<std::string> urls;
    if (auto url = TrimmedString(arguments, "url"); !url.empty()) urls.push_back(std::move(url));
    for (const auto& url : OptionalStringSlice(arguments, "urls")) urls.emplace_back(text::Trim(url));
    return urls;
}

std::string describeOpened(base::Context& ctx, const std::vector<OpenedTab>& all) {
    auto said = fmt::format(
        "Opened {} tabs; your browser tools act on the last ({}). Read any with browser_read "
        "tab=<id>.\n",
        all.size(), all.back().Tab->Info().Short);
    for (const auto& one : all) {
        const auto info = one.Tab->Info();
        said += fmt::format("\n— tab {}: {} ({})\n", info.Short, text::Quote(info.Title), info.URL);
        base::Context brief(ctx, 3s);
        const auto start = one.Loaded ? one.Tab->Page().Preview(brief, 700) : one.Loaded.error().Text();
        if (!start.empty()) said += start + "\n";
    }
    return std::string(text::Trim(said));
}

class browserNewTab : public BrowserTool {
public:
    explicit browserNewTab(const BrowserChat& chat)
        : BrowserTool(chat, "browser_new_tab", fmt::format(texts::browser_new_tab, mostAtOnce), {},
                      properties()) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        const auto urls = newTabURLs(arguments);
        return {
            .Risk = Risk::Write,
            .Summary = "open a tab " + text::Join(urls, ", "),
            .Scope = text::Join(urls, " "),
        };
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext& at,
                                     const Arguments& arguments) override {
        const auto urls = newTabURLs(arguments);
        if (urls.size() > mostAtOnce)
            return base::Error(
                fmt::format("{} tabs at once is too many; open at most {}", urls.size(), mostAtOnce));
        if (urls.empty())
            return ToolResult{
                .Content = fmt::format("Opened a blank tab {}. Your browser tools now act on it.",
                                       TRY(Chat.Host.AgentNewTab(ctx, Chat.SessionID, ""))->Info().Short)};
        std::vector<std::string> addresses;
        for (const auto& url : urls) addresses.push_back(TRY(AdmitAddress(ctx, url, at.WorkingDir)));
        const auto all = TRY(OpenTabs(ctx, Chat, addresses));
        if (all.size() > 1) return ToolResult{.Content = describeOpened(ctx, all)};

        const auto& only = all.front();
        TRY(only.Loaded);
        return ToolResult{.Content = fmt::format("Opened tab {}; your browser tools now act on it.\n{}",
                                                 only.Tab->Info().Short, PageSummary(ctx, only.Tab->Page()))};
    }

private:
    static std::vector<Property> properties() {
        const auto several = fmt::format(
            "Several addresses, each in its own tab, loaded at the same time (at most {}).", mostAtOnce);
        return {
            {"url", schema::String("Address to open; empty for a blank tab.")},
            {"urls", schema::Array(several, schema::String())},
        };
    }
};

Property tabProperty() { return {"tab", schema::String("The tab id from browser_tabs.")}; }

class browserSwitchTab : public UnaskedBrowserTool, public NeverConcurrent {
public:
    explicit browserSwitchTab(const BrowserChat& chat)
        : UnaskedBrowserTool(chat, "browser_switch_tab", std::string(texts::browser_switch_tab), {"tab"},
                             {tabProperty()}) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        return {.Summary = "switch to tab " + OptionalString(arguments, "tab")};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        const auto id = TRY(RequiredString(arguments, "tab"));
        TRY(Chat.Host.EnsureTabs(ctx, Chat.SessionID));
        const auto tab = TRY(Chat.Host.AgentUseTab(Chat.SessionID, id));
        const auto inView = SnapshotQuick(ctx, tab->Page(), {.Limit = 30, .InViewOnly = true});
        const auto info = tab->Info();
        auto said =
            fmt::format("Now acting on tab {}: {} at {}.", info.Short, text::Quote(info.Title), info.URL);
        if (!inView.Items.empty()) said += " In view:\n" + inView.Lines();
        return ToolResult{.Content = said};
    }
};

class browserCloseTab : public UnaskedBrowserTool {
public:
    explicit browserCloseTab(const BrowserChat& chat)
        : UnaskedBrowserTool(chat, "browser_close_tab", std::string(texts::browser_close_tab), {"tab"},
                             {tabProperty()}) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        return {.Risk = Risk::Write, .Summary = "close tab " + OptionalString(arguments, "tab")};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        const auto id = TRY(RequiredString(arguments, "tab"));
        TRY(Chat.Host.EnsureTabs(ctx, Chat.SessionID));
        const auto closed = Chat.Host.ResolveTabID(id);
        TRY(Chat.Host.AgentCloseTab(ctx, Chat.SessionID, id));
        Chat.Log.Leave(Chat.SessionID, closed);
        return ToolResult{.Content = "Closed. " + Chat.DescribeTabs()};
    }
};

}  // namespace

BrowserToolPtr NewBrowserTabs(const BrowserChat& chat) { return std::make_shared<browserTabs>(chat); }
BrowserToolPtr NewBrowserNewTab(const BrowserChat& chat) { return std::make_shared<browserNewTab>(chat); }
BrowserToolPtr NewBrowserSwitchTab(const BrowserChat& chat) { return std::make_shared<browserSwitchTab>(chat); }
BrowserToolPtr NewBrowserCloseTab(const BrowserChat& chat) { return std::make_shared<browserCloseTab>(chat); }

}  // namespace tools
