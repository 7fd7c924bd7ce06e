#include <fmt/format.h>

#include "assistant/tools/args/arguments.h"
#include "assistant/tools/browser/core/report.h"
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
constexpr auto timeBetween = 600ms;      // the next step waits for its own element anyway

std::vector<Property> properties() {
    const std::vector<Property> step{
        {"action", String("navigate, click, type, submit, press, scroll, wait, read or back.")},
        {"mark", schema::Integer("The element's number from a list of elements.")},
        {"name", String("Or the element's visible name or label.")},
        {"selector", String("Or a CSS selector.")},
        {"text", String("Text to type or option to choose, address to open, keys to press, text to wait for, "
                        "or (read) the text whose lines to return.")},
        {"choose", String("For type: the suggestion to pick once it appears after typing text.")},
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

// For the person, who sees the steps: `, where mark 3 is button "Pay"`.
std::string marksInWords(const BrowserChat& chat, const Arguments& arguments) {
    const auto steps = stepsFrom(arguments);
    if (!steps) return "";
    base::Context ctx, brief(ctx, timeToDescribe);
    std::string words;
    for (const auto& step : *steps)
        if (const auto element = DescribeMark(brief, chat, step.Target.Mark); !element.empty())
            words +=
                fmt::format("{} mark {} is {}", words.empty() ? ", where" : ",", step.Target.Mark, element);
    return words;
}

// One call of the tool.
class sequenceRun {
public:
    sequenceRun(base::Context& ctx, const BrowserChat& chat, const std::string& workingDir,
                std::vector<std::string> dismiss)
        : ctx(ctx), chat(chat), workingDir(workingDir), dismiss(std::move(dismiss)) {}

    base::Result<std::string> Run(browser::TabPtr tab, const std::vector<SequenceStep>& steps) {
        for (std::size_t number = 1; number <= steps.size(); number++) {
            const auto& step = steps[number - 1];
            if (auto current = chat.CurrentTab()) tab = std::move(current);
            if (tab->HeldByPerson())
                return fmt::format(
                    "Ran {} of {} steps; the person took the tab before step {}, so the rest were not run. "
                    "Your next browser call waits until they hand it back.\n{}",
                    number - 1, steps.size(), number, text::Trim(lines));
            const auto message = take(*tab, step, number == steps.size());
            if (!message)
                return message.error().WithText(
                    fmt::format("step {} ({}) failed: {}\n\nCompleted before that:\n{}", number, step.Action,
                                message.error().Text(), lines.empty() ? "(nothing)" : text::Trim(lines)));
            lines += fmt::format("{}. {}: {}\n", number, step.Action, *message);
        }
        return fmt::format("Ran {} steps:\n{}\n{}", steps.size(), text::Trim(lines), lastChange);
    }

private:
    base::Result<std::string> take(browser::Tab& tab, const SequenceStep& step, bool isLast) {
        auto& page = tab.Page();
        if (step.Optional && !step.Target.Empty() && !TargetShows(ctx, page, timeToShow, step.Target)) {
            TRY(ctx.Check());
            return fmt::format("skipped ({} is not on the page)", step.Target.Describe());
        }
        const StepPlace place{ctx, chat, page, workingDir};
        auto watch = page.Begin(ctx);
        const auto done = runUncovered(place, step);
        if (!done) {
            watch.End();
            return ExplainTargetError(ctx, page, done.error());
        }
        if (!isLast) watch.Quick();
        const auto change = isLast ? SettleOn(ctx, page, watch, SettleBudget, done->Linger)
                                   : SettleOn(ctx, page, watch, timeBetween, Linger::None);
        if (done->Record) done->Record();
        if (!isLast) return done->Message + StepNote(ctx, chat, tab, change);
        lastChange = ObserveAfter(ctx, chat, tab, change);
        return done->Message;
    }

    base::Result<StepOutcome> runUncovered(const StepPlace& place, const SequenceStep& step) {
        auto first = RunStep(place, step);
        if (first || !first.error().Is(browser::ErrCovered)) return first;
        const auto closed = PressDismiss(ctx, place.Page, dismiss);
        if (closed.empty()) return first;
        auto second = TRY(RunStep(place, step));
        second.Message = fmt::format("closed a pop-up ({}), then {}", closed, second.Message);
        return second;
    }

    base::Context& ctx;
    const BrowserChat& chat;
    const std::string& workingDir;
    const std::vector<std::string> dismiss;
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
            .Summary =
                fmt::format("run {} browser steps{}", countSteps(arguments), marksInWords(Chat, arguments)),
            .Warning = "Runs several actions in the agent's browser without pausing between them.",
        };
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext& at,
                                     const Arguments& arguments) override {
        const auto steps = TRY(stepsFrom(arguments));
        const auto tab = TRY(Chat.ActTab(ctx, arguments));
        sequenceRun run(ctx, Chat, at.WorkingDir, OptionalStringSlice(arguments, "dismiss"));
        return ToolResult{.Content = TRY(run.Run(tab, steps))};
    }
};

}  // namespace

BrowserToolPtr NewBrowserSequence(const BrowserChat& chat) { return std::make_shared<browserSequence>(chat); }

}  // namespace tools
