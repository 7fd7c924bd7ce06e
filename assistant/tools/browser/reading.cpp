#include <fmt/format.h>

#include <set>

#include "assistant/tools/args/arguments.h"
#include "assistant/tools/browser/core/steps.h"
#include "assistant/tools/browser/core/waits.h"
#include "assistant/tools/browser/texts.h"
#include "assistant/tools/browser/tools.h"
#include "base/text.h"

namespace tools {
namespace {

using schema::Integer;
using schema::String;

constexpr int longestRead = 12'000;  // characters
constexpr auto readsThePage = "Reads the page in the agent's browser.";

class browserRead : public BrowserTool {
public:
    explicit browserRead(const BrowserChat& chat)
        : BrowserTool(chat, "browser_read", std::string(texts::browser_read), {}, properties()) {}

    Classification Classify(const ToolContext&, const Arguments&) const override {
        return {.Summary = "read the current page", .Warning = readsThePage};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        const auto tab = TRY(Chat.ReadTab(ctx, arguments));
        auto& page = tab->Page();
        const auto find = TrimmedString(arguments, "find");
        auto read = TRY(page.Text(ctx, TrimmedString(arguments, "selector"), find.empty() ? longestRead : 0));
        if (!find.empty()) read = LinesMentioning(read, find, longestRead);
        return ToolResult{.Content = fmt::format("{} — {}\n\n{}", page.Title(ctx), page.URL(ctx), read)};
    }

private:
    static std::vector<Property> properties() {
        return {
            {"selector",
             String("Optional CSS selector: read just the elements it matches (each of them, numbered).")},
            {"find", String("Optional: only the lines containing this text (any case), each with the line "
                            "before and after.")},
            {"tab", String("Read another of your tabs (id from browser_tabs) without switching to it; reads of "
                           "different tabs can run side by side.")},
        };
    }
};

class browserReadAll : public BrowserTool, public NeverConcurrent {
public:
    explicit browserReadAll(const BrowserChat& chat)
        : BrowserTool(chat, "browser_read_all", std::string(texts::browser_read_all), {},
                      {{"selector", String("Optional scrollable container. Omit for the page.")},
                       {"screens", Integer("How many screenfuls at most. Defaults to 10.")}}) {}

    Classification Classify(const ToolContext&, const Arguments&) const override {
        return {.Summary = "read the whole page by scrolling",
                .Warning = "Scrolls and reads in the agent's browser."};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        const auto tab = TRY(Chat.AgentTab(ctx));
        std::vector<browser::ReadChunk> chunks;
        const auto read = tab->Page().ReadProgressively(ctx, TrimmedString(arguments, "selector"),
                                                        SmallInt(arguments, "screens", 10), chunks);
        if (chunks.empty() && !read) return read.error();
        if (chunks.empty()) return ToolResult{.Content = "This page has no readable text."};

        auto all = fmt::format("{} — read in {} screenful(s)\n\n", tab->Page().Title(ctx), chunks.size());
        std::set<std::string_view> seen;
        for (const auto& chunk : chunks)
            if (seen.insert(chunk.Text).second) all += chunk.Text + "\n\n";
        if (text::CountRunes(all) > longestRead)
            all = std::string(text::CutRunes(all, longestRead)) + "\n\n[truncated]";
        return ToolResult{.Content = std::string(text::Trim(all))};
    }
};

class browserLinks : public BrowserTool {
public:
    explicit browserLinks(const BrowserChat& chat)
        : BrowserTool(chat, "browser_links", std::string(texts::browser_links), {},
                      {{"limit", Integer("How many links to return. Defaults to 60.")}}) {}

    Classification Classify(const ToolContext&, const Arguments&) const override {
        return {.Summary = "list the page's links", .Warning = readsThePage};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        const auto tab = TRY(Chat.AgentTab(ctx));
        const auto links = TRY(tab->Page().Links(ctx, SmallInt(arguments, "limit", 60)));
        if (links.empty()) return ToolResult{.Content = "No visible links on this page."};
        auto listing = fmt::format("{} link(s):", links.size());
        for (const auto& link : links) listing += fmt::format("\n- {} → {}", link.Text, link.Href);
        return ToolResult{.Content = listing};
    }
};

class browserWaitFor : public BrowserTool, public NeverConcurrent {
public:
    explicit browserWaitFor(const BrowserChat& chat)
        : BrowserTool(chat, "browser_wait_for", std::string(texts::browser_wait_for), {},
                      {{"selector", String("CSS selector to wait for (a visible match).")},
                       {"text", String("Or a text the page should show.")},
                       {"seconds", Integer(fmt::format("How long to wait. Defaults to 15, at most {}.",
                                                       LongestWait.count()))}}) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        const auto awaited =
            TrimmedString(arguments, "selector", text::Quote(TrimmedString(arguments, "text")));
        return {.Summary = "wait for " + awaited, .Warning = "Waits on the page in the agent's browser."};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        const auto selector = TrimmedString(arguments, "selector"), words = TrimmedString(arguments, "text");
        if (selector.empty() && words.empty()) return base::Error("give a selector or a text to wait for");
        const auto tab = TRY(Chat.AgentTab(ctx));
        TRY(tab->Page().WaitPresent(ctx, selector, words, WaitOf(SmallInt(arguments, "seconds"))));
        if (!selector.empty()) return ToolResult{.Content = selector + " appeared."};
        return ToolResult{.Content = fmt::format("The page shows {}.", text::Quote(words))};
    }
};

}  // namespace

BrowserToolPtr NewBrowserRead(const BrowserChat& chat) { return std::make_shared<browserRead>(chat); }
BrowserToolPtr NewBrowserReadAll(const BrowserChat& chat) { return std::make_shared<browserReadAll>(chat); }
BrowserToolPtr NewBrowserLinks(const BrowserChat& chat) { return std::make_shared<browserLinks>(chat); }
BrowserToolPtr NewBrowserWaitFor(const BrowserChat& chat) { return std::make_shared<browserWaitFor>(chat); }

}  // namespace tools
