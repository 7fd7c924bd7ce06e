#include <fmt/format.h>

#include "assistant/tools/args/arguments.h"
#include "assistant/tools/browser/core/cycle.h"
#include "assistant/tools/browser/core/noting.h"
#include "assistant/tools/browser/core/report.h"
#include "assistant/tools/browser/core/steps.h"
#include "assistant/tools/browser/texts.h"
#include "assistant/tools/browser/tools.h"
#include "base/text.h"

namespace tools {
namespace {

using schema::String;

std::vector<Property> targetProperties(std::string_view noun) {
    return {
        {"mark", schema::Integer(fmt::format(
                     "The number of the {} from a list of elements (any browser result lists them). Preferred: "
                     "it cannot address the wrong element, and stays valid while the element is on the page.",
                     noun))},
        {"name", String(fmt::format(R"(Or the {}'s visible name or label, e.g. "Search" or "Departure date" )"
                                    "(exact first, then the start of a name). Refused, with the candidates, if "
                                    "several fit.",
                                    noun))},
        {"selector", String("Or a CSS selector, when there is no mark or name.")},
        {"tab", String("Act in another of your tabs (id from browser_tabs); it becomes your current tab.")},
    };
}

std::vector<Property> typeProperties() {
    auto all = targetProperties("field");
    all.push_back({"text", String("The text to enter, the option to choose, a date (YYYY-MM-DD), or yes/no for "
                                  "a checkbox.")});
    all.push_back({"choose", String("For a field that suggests as you type: the suggestion to pick once it "
                                    "appears, as it reads (e.g. \"Jaipur (JAI)\").")});
    all.push_back({"submit", schema::Boolean("Press Enter afterwards to submit.")});
    return all;
}

// In the order in which the driver reads a Target.
std::string describeTarget(const Arguments& arguments) {
    if (const int mark = SmallInt(arguments, "mark"); mark > 0) return fmt::format("element [{}]", mark);
    const auto name = TrimmedString(arguments, "name");
    return OptionalString(arguments, "selector", name.empty() ? "" : text::Quote(name));
}

// The person approves this text.
std::string inWords(const BrowserChat& chat, const Arguments& arguments) {
    base::Context ctx;
    const auto element = DescribeMark(ctx, chat, SmallInt(arguments, "mark"));
    return element.empty() ? describeTarget(arguments) : element;
}

class browserClick : public BrowserTool {
public:
    explicit browserClick(const BrowserChat& chat)
        : BrowserTool(chat, "browser_click", std::string(texts::browser_click), {},
                      targetProperties("element")) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        const bool isMarked = SmallInt(arguments, "mark") > 0;
        return {
            .Risk = Risk::Write,
            .Summary = "click " + inWords(Chat, arguments),
            .Warning = "Clicks in the agent's browser, which may submit a form or navigate.",
            // "Always allow" for a mark would hold for whatever has that number on another day.
            .Scope = isMarked ? "" : describeTarget(arguments),
        };
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        const auto target = TRY(TargetFrom(arguments));
        ActionNote note;
        const auto click = [&](browser::Page& page) -> base::Result<Done> {
            note = BeginNote(ctx, page, target, browser::Purpose::Press);
            TRY(page.ClickTarget(ctx, target, note.Acted));
            return Done{ActedText("Clicked", note.Acted), PressLingerFor(note.Acted.Role, note.Acted.Name)};
        };
        auto report = TRY(ActThen(ctx, Chat, arguments, click));
        NoteClick(ctx, Chat, note);
        return ToolResult{.Content = std::move(report)};
    }
};

class browserType : public BrowserTool {
public:
    explicit browserType(const BrowserChat& chat)
        : BrowserTool(chat, "browser_type", std::string(texts::browser_type), {"text"}, typeProperties()) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        return {
            .Risk = Risk::Write,
            .Summary = "type into " + inWords(Chat, arguments),
            .Warning = "Enters text in the agent's browser and may submit a form.",
        };
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        const auto target = TRY(TargetFrom(arguments));
        const auto text = AnyString(arguments, "text");
        if (!text) return base::Error("text is required");
        const Filling filling{*text, TrimmedString(arguments, "choose"), OptionalBool(arguments, "submit")};
        ActionNote note;
        const auto fill = [&](browser::Page& page) -> base::Result<Done> {
            note = BeginNote(ctx, page, target, browser::Purpose::Fill);
            note.Choose = filling.Choose;
            return Done{TRY(FillField(ctx, page, filling, target, note.Acted))};
        };
        auto report = TRY(ActThen(ctx, Chat, arguments, fill));
        NoteFill(ctx, Chat, filling.Text, note);
        return ToolResult{.Content = std::move(report)};
    }
};

class browserFields : public BrowserTool {
public:
    explicit browserFields(const BrowserChat& chat)
        : BrowserTool(chat, "browser_fields", std::string(texts::browser_fields), {},
                      {{"limit", schema::Integer("How many to return. Defaults to 40.")}}) {}

    Classification Classify(const ToolContext&, const Arguments&) const override {
        return {.Summary = "list the page's fields and buttons",
                .Warning = "Inspects the page in the agent's browser."};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        const auto tab = TRY(Chat.AgentTab(ctx));
        const auto fields = TRY(tab->Page().Fields(ctx, SmallInt(arguments, "limit", 40)));
        if (fields.empty()) return ToolResult{.Content = "No visible fields or buttons on this page."};
        auto listing = fmt::format("{} field(s) and button(s):\n", fields.size());
        for (const auto& field : fields) {
            listing += fmt::format("- {}  [{}]", field.Selector, field.Kind);
            if (!field.Label.empty()) listing += " " + text::Quote(field.Label);
            if (!field.Value.empty()) listing += " currently " + text::Quote(field.Value);
            listing += '\n';
        }
        return ToolResult{.Content = listing + "Pass one of these selectors to browser_type or browser_click."};
    }
};

}  // namespace

BrowserToolPtr NewBrowserClick(const BrowserChat& chat) { return std::make_shared<browserClick>(chat); }
BrowserToolPtr NewBrowserType(const BrowserChat& chat) { return std::make_shared<browserType>(chat); }
BrowserToolPtr NewBrowserFields(const BrowserChat& chat) { return std::make_shared<browserFields>(chat); }

}  // namespace tools
