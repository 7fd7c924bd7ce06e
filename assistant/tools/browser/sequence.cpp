#include <fmt/format.h>

#include "assistant/tool_batch.h"
#include "assistant/tools/args/arguments.h"
#include "assistant/tools/browser/core/report.h"
#include "assistant/tools/browser/core/shown.h"
#include "assistant/tools/browser/core/steps.h"
#include "assistant/tools/browser/step.h"
#include "assistant/tools/browser/texts.h"
#include "assistant/tools/browser/tools.h"
#include "base/text.h"

namespace tools {
namespace {

using namespace std::chrono_literals;
using schema::String;

constexpr std::size_t mostSteps = 20;
constexpr auto timeToDescribe = 1500ms;  // the elements that the person is asked about
constexpr auto timeToShow = 1200ms;      // for the element of an optional step

std::vector<Property> properties() {
    const std::vector<Property> step{
        {"action", String("navigate, click, type, submit, press, scroll, wait, read or back.")},
        {"mark", schema::Integer("The element's number from a list of elements.")},
        {"name", String("Or the element's visible name or label.")},
        {"selector", String("Or a CSS selector.")},
        {"text", String("Text to type or option to choose, address to open, keys to press, text to wait for, "
                        "or (read) the text whose lines to return.")},
        {"choose", String("For type: the suggestion to pick once it appears after typing text.")},
        {"add", schema::Boolean("For type: keep what the field holds and add the text at its end.")},
        {"value", schema::Number("Scroll amount in pixels, or seconds to wait (alone: until the page settles, "
                                 "at most that long).")},
        {"optional", schema::Boolean("Skip this step, instead of stopping, when its element is not there "
                                     "within a moment (a banner or pop-up that may not show).")},
    };
    return {
        {"steps", schema::Array("The steps to run in order.", schema::Object("", {"action"}, step))},
        {"dismiss", schema::Array(R"(Pop-up controls to press when one covers a step (e.g. ["Close", )"
                                  R"("No thanks"]); the step is then tried again.)",
                                  String())},
        {"tab", String("Run in another of your tabs (id from browser_tabs); it becomes your current tab.")},
    };
}

std::size_t countSteps(const Arguments& arguments) {
    const auto* given = arguments.if_contains("steps");
    return given && given->is_array() ? given->get_array().size() : 0;
}

base::Result<std::vector<SequenceStep>> stepsFrom(const Arguments& arguments) {
    const auto count = countSteps(arguments);
    if (count == 0) return base::Error("give at least one step");
    if (count > mostSteps)
        return base::Error(
            fmt::format("{} steps is too many for one call (limit {}); split it so a failure is recoverable",
                        count, mostSteps));
    std::vector<SequenceStep> steps;
    for (const auto& given : arguments.at("steps").get_array()) {
        if (!given.is_object()) return base::Error(fmt::format("step {} is not an object", steps.size() + 1));
        steps.push_back(StepFrom(given.get_object()));
    }
    return steps;
}

// As the person sees them: each step with the name that the page has for its element. A name is looked up only
// as long as the steps stay on this page; a mark is always of it.
Arguments withNamesOfPage(const BrowserChat& chat, Arguments arguments) {
    const auto steps = stepsFrom(arguments);
    if (!steps) return arguments;
    base::Context ctx, brief(ctx, timeToDescribe);
    const auto tab = TrimmedString(arguments, "tab");
    bool isHere = true;
    for (std::size_t i = 0; i < steps->size(); i++) {
        const auto& step = (*steps)[i];
        const bool presses = step.Action == "click";
        const auto element = isHere || step.Target.Mark > 0
                                 ? AimOf(brief, chat, tab, step.Target,
                                         presses ? browser::Purpose::Press : browser::Purpose::Fill)
                                 : browser::Identity();
        auto& shown = arguments["steps"].as_array()[i].as_object();
        if (!element.Name.empty()) shown = InWordsOfPage(std::move(shown), element);
        if (step.Action == "type") HideSecret(shown, element);
        const bool closes = presses && PressLingerFor(element.Role, element.Name) == Linger::None;
        isHere = isHere && (closes || StaysOnPage(step));
    }
    return arguments;
}

// One call of the tool.
class sequenceRun {
public:
    sequenceRun(base::Context& ctx, const BrowserChat& chat, const std::string& workingDir,
                std::vector<std::string> dismiss)
        : ctx(ctx), chat(chat), workingDir(workingDir), dismiss(std::move(dismiss)) {}

    base::Result<std::string> Run(const std::vector<SequenceStep>& steps) {
        for (std::size_t number = 1; number <= steps.size(); number++) {
            const auto& step = steps[number - 1];
            const auto tab = chat.CurrentTab();
            if (tab && tab->HeldByPerson()) {
                assistant::ToolBatchFrom(ctx)->NoteUndone();
                return fmt::format(
                    "Ran {} of {} steps; the person took the tab before step {}, so the rest were not run. "
                    "Your next browser call waits until they hand it back.\n{}",
                    number - 1, steps.size(), number, text::Trim(lines));
            }
            const auto message = take(step, number == steps.size());
            if (!message)
                return message.error().WithText(
                    fmt::format("step {} ({}) failed: {}\n\nCompleted before that:\n{}", number, step.Action,
                                message.error().Text(), lines.empty() ? "(nothing)" : text::Trim(lines)));
            lines += fmt::format("{}. {}: {}\n", number, step.Action, *message);
        }
        return fmt::format("Ran {} steps:\n{}\n{}", steps.size(), text::Trim(lines), lastChange);
    }

private:
    bool isAbsent(const SequenceStep& step) {
        const auto tab = chat.CurrentTab();
        return step.Optional && !step.Target.Empty() && tab &&
               !TargetShows(ctx, tab->Page(), timeToShow, step.Target);
    }

    base::Result<std::string> take(const SequenceStep& step, bool isLast) {
        if (isAbsent(step)) {
            TRY(ctx.Check());
            if (isLast && acting.Begin(ctx)) {
                TRY(acting.Finish(ctx));
                lastChange = PageSummary(ctx, acting.Tab().Page());
            }
            return fmt::format("skipped ({} is not on the page)", step.Target.Describe());
        }
        TRY(acting.Begin(ctx));
        const auto did = runUncovered(step);
        if (!did) return acting.Explain(ctx, did.error());
        if (!isLast) return *did + StepNote(ctx, chat, acting.Tab(), acting.Settle(ctx, Pace::Brisk));
        lastChange = ObserveAfter(ctx, chat, acting.Tab(), TRY(acting.Finish(ctx)));
        return *did;
    }

    base::Result<std::string> runUncovered(const SequenceStep& step) {
        const StepPlace place{ctx, acting, workingDir};
        const auto first = RunStep(place, step);
        if (first || !first.error().Is(browser::ErrCovered)) return first;
        const auto closed = PressDismiss(ctx, acting, dismiss);
        if (closed.empty()) return first;
        const auto told = fmt::format("closed a pop-up ({}), then ", closed);
        const auto second = RunStep(place, step);
        if (!second) return second.error().WithText(told + second.error().Text());
        return told + *second;
    }

    base::Context& ctx;
    const BrowserChat& chat;
    const std::string& workingDir;
    const std::vector<std::string> dismiss;
    Acting acting{chat};
    std::string lines, lastChange;
};

class browserSequence : public BrowserTool {
public:
    explicit browserSequence(const BrowserChat& chat)
        : BrowserTool(chat, "browser_sequence", std::string(texts::browser_sequence), {"steps"}, properties()) {
    }

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        return {
            .Risk = Risk::Write,
            .Summary = fmt::format("run {} browser steps", countSteps(arguments)),
            .Warning = "Runs several actions in the agent's browser without pausing between them.",
            .Shown = withNamesOfPage(Chat, arguments),
        };
    }

    Arguments WithoutSecrets(const Arguments& arguments) const override {
        if (!stepsFrom(arguments)) return arguments;
        auto told = arguments;
        const auto shown = withNamesOfPage(Chat, arguments);
        for (std::size_t i = 0; i < countSteps(told); i++) {
            auto& step = told["steps"].as_array()[i].as_object();
            if (step.contains("text")) step["text"] = shown.at("steps").as_array()[i].as_object().at("text");
        }
        return told;
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext& at,
                                     const Arguments& arguments) override {
        auto steps = TRY(stepsFrom(arguments));
        TRY(CheckAllEntered(ctx));
        const auto shown = ShownArguments(ctx);
        const auto& told = (shown.empty() ? arguments : shown).at("steps").get_array();
        for (std::size_t i = 0; i < steps.size(); i++) {
            const auto& asTold = told[i].get_object();
            auto& target = steps[i].Target;
            if (steps[i].Action == "click")
                AimAsShown(target, asTold);
            else
                target.Vet = VetAgainst(asTold, target.Name);
        }
        TRY(Chat.ActTab(ctx, arguments));
        sequenceRun run(ctx, Chat, at.WorkingDir, OptionalStringSlice(arguments, "dismiss"));
        return ToolResult{.Content = TRY(run.Run(steps))};
    }
};

}  // namespace

BrowserToolPtr NewBrowserSequence(const BrowserChat& chat) { return std::make_shared<browserSequence>(chat); }

}  // namespace tools
