#include <fmt/format.h>

#include "assistant/tools/args/arguments.h"
#include "assistant/tools/browser/core/acting.h"
#include "assistant/tools/browser/core/shown.h"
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
    all.push_back(
        {"add", schema::Boolean("Keep what the field holds and add the text at its end (on a new line, where "
                                "it has lines), in place of replacing all of it.")});
    all.push_back({"submit", schema::Boolean("Press Enter afterwards to submit.")});
    return all;
}

// What the person approves.
struct aim {
    std::string Words;
    std::string Name;     // the element's whole one; empty when it isn't known
    Arguments Shown{};    // none as long as the page has no such element, unless they hold a secret
    std::string Holds{};  // as in browser::Identity
};

aim aimOf(const BrowserChat& chat, const Arguments& arguments, browser::Purpose purpose) {
    base::Context ctx;
    const auto target = TargetFrom(arguments).value_or(browser::Target());
    const auto element = AimOf(ctx, chat, TrimmedString(arguments, "tab"), target, purpose);
    auto shown = element.Name.empty() ? arguments : InWordsOfPage(arguments, element);
    HideSecret(shown, element);
    if (!element.Name.empty()) return {InWords(element), element.Name, std::move(shown), element.Holds};
    if (shown == arguments) shown.clear();
    if (target.Mark > 0) return {"element " + target.Describe(), "", std::move(shown), element.Holds};
    if (!target.Selector.empty()) return {target.Selector, "", std::move(shown), element.Holds};
    return {target.Empty() ? "" : target.Describe(), target.Name, std::move(shown)};
}

class browserClick : public BrowserTool {
public:
    explicit browserClick(const BrowserChat& chat)
        : BrowserTool(chat, "browser_click", std::string(texts::browser_click), {},
                      targetProperties("element")) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        auto [words, name, shown, holds] = aimOf(Chat, arguments, browser::Purpose::Press);
        return {
            .Risk = Risk::Write,
            .Summary = "click " + words,
            .Warning = "Clicks in the agent's browser, which may submit a form or navigate.",
            // "Always allow" for a mark or a selector would hold for whatever that is on another day.
            .Scope = name.empty() ? "" : text::Quote(name),
            .Shown = std::move(shown),
        };
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        TRY(CheckAllEntered(ctx));
        Deed press{.Target = TRY(TargetFrom(arguments))};
        AimAsShown(press.Target, ShownArguments(ctx));
        return ToolResult{.Content = TRY(ActOnce(ctx, Chat, arguments, press))};
    }
};

class browserType : public BrowserTool {
public:
    explicit browserType(const BrowserChat& chat)
        : BrowserTool(chat, "browser_type", std::string(texts::browser_type), {"text"}, typeProperties()) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        auto [words, name, shown, holds] = aimOf(Chat, arguments, browser::Purpose::Fill);
        const bool adds = OptionalBool(arguments, "add");
        return {
            .Risk = Risk::Write,
            .Summary = (adds ? "add text to " : "type into ") + words +
                       (adds || holds.empty() ? "" : ", in place of what is there: " + holds),
            .Warning = "Enters text in the agent's browser and may submit a form.",
            .Shown = std::move(shown),
        };
    }

    Arguments WithoutSecrets(const Arguments& arguments) const override {
        base::Context ctx;
        auto told = arguments;
        HideSecret(told, AimOf(ctx, Chat, TrimmedString(arguments, "tab"),
                               TargetFrom(arguments).value_or(browser::Target()), browser::Purpose::Fill));
        return told;
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        auto target = TRY(TargetFrom(arguments));
        target.Vet = VetAgainst(ShownArguments(ctx), target.Name);
        target.Add = OptionalBool(arguments, "add");
        const auto text = AnyString(arguments, "text");
        if (!text) return base::Error("text is required");
        if (OptionalBool(arguments, "submit")) TRY(CheckAllEntered(ctx));
        const Deed fill{.Kind = DeedKind::Fill,
                        .Target = target,
                        .Text = *text,
                        .Choose = TrimmedString(arguments, "choose"),
                        .Submit = OptionalBool(arguments, "submit")};
        return ToolResult{.Content = TRY(ActOnce(ctx, Chat, arguments, fill))};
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
