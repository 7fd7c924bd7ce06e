// enter_plan_mode and exit_plan_mode: the model may give up its right to change things, but only the person
// gives it back.
#include <fmt/format.h>

#include "assistant/tools/args/arguments.h"
#include "assistant/tools/plan/plan.h"
#include "base/text.h"

namespace tools {
namespace {

using assistant::Mode;

// Both tools return this when they were built without a Policy, so that switchTo can rely on
// having one.
constexpr base::ErrorKind errNoPolicy{"plan mode is not available in this session"};

// The policy changes before the callback runs, so a callback that asks the policy already sees the
// new mode. The callback may be left unset, but the caller must have checked that Policy is not
// null.
void switchTo(Mode mode, const PlanModeOptions& options) {
    options.Policy->SetMode(mode);
    if (options.OnModeChange) options.OnModeChange(mode);
}

// Needs nobody's consent, since it only takes rights away. The mode itself lives in the Policy and
// not in the tool, which is how exitTool learns of the switch.
class enterTool : public Described, public Classifier, public NeverConcurrent {
public:
    explicit enterTool(PlanModeOptions options)
        : Described(
              "enter_plan_mode",
              "Switch to plan mode, where you can read and search but cannot change anything. Use this when a "
              "task is large, ambiguous or risky enough that the approach should be agreed before any edits. "
              "Call exit_plan_mode with your plan when you are ready.",
              {}, {{"reason", schema::String("Briefly, why this task needs a plan first.")}}),
          options(std::move(options)) {}

    Classification Classify(const ToolContext&, const Arguments&) const override {
        return {.Summary = "switch to plan mode"};
    }

    base::Result<ToolResult> Execute(base::Context&, const ToolContext&, const Arguments& arguments) override {
        if (!options.Policy) return errNoPolicy;
        // A repeated call is answered as an ordinary result, not an error, and returns before
        // switchTo, so OnModeChange hears of one switch only.
        if (options.Policy->Mode() == Mode::Plan)
            return ToolResult{
                .Content = "Already in plan mode. Investigate, then call exit_plan_mode with your plan."};
        switchTo(Mode::Plan, options);
        const auto reason = OptionalString(arguments, "reason");
        auto said = reason.empty() ? "" : fmt::format("Plan mode is on ({}). ", text::Trim(reason));
        said +=
            "Plan mode is on. You can read, search and run read-only commands; anything that writes will be "
            "refused. Investigate the code, then call exit_plan_mode with a concrete plan for the user to "
            "approve.";
        return ToolResult{.Content = said};
    }

private:
    // A copy of the options, but its Policy is a shared pointer, so tools made from the same
    // options act on the same mode.
    const PlanModeOptions options;
};

// Leaves plan mode only through an approval from the Approver. Each way out of Execute before
// that, be it a missing plan, no policy, no approver or a failed request, leaves the mode as it
// was.
class exitTool : public Described, public Classifier, public NeverConcurrent {
public:
    explicit exitTool(PlanModeOptions options)
        : Described(
              "exit_plan_mode",
              "Present your plan and ask the user to approve leaving plan mode. Provide the plan as concrete "
              "steps describing what you will change. If the user declines, revise the plan from their "
              "feedback rather than trying again unchanged.",
              {"plan"},
              {{"plan", schema::String("The plan, as concrete steps. Say which files change and how, and how "
                                       "you will verify the result.")}}),
          options(std::move(options)) {}

    Classification Classify(const ToolContext&, const Arguments&) const override {
        return {.Summary = "present a plan for approval"};
    }

    // The plan is read first, so a call without one is told so even when plan mode is off. The
    // mode is checked before the approver, so that nobody is asked about a plan when there is
    // nothing to leave.
    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        const auto plan = TRY(RequiredString(arguments, "plan"));
        if (!options.Policy) return errNoPolicy;
        if (options.Policy->Mode() != Mode::Plan)
            return ToolResult{.Content =
                                  "Not in plan mode, so there is nothing to exit. Carry on with the task."};
        if (!options.Approver)
            return ToolResult{.Content =
                                  "This session cannot ask the user to approve a plan, so plan mode stays on. "
                                  "Present the plan in your reply and stop."};
        // A failed request, such as a cancelled one, returns here before the switch and so never
        // passes for an approval.
        const auto decision = TRY(options.Approver->ApprovePlan(ctx, plan));
        // The mode to go to is fixed in the options. It is not the mode that was in force when
        // plan mode began.
        if (decision.Approved) switchTo(options.RestoreMode, options);
        return ToolResult{.Content = report(decision)};
    }

private:
    // Words are trimmed before they are tested, so blank ones add no sentence. With approval and "
    // go " the text ends in "They added: go".
    std::string report(const PlanDecision& decision) const {
        const std::string words(text::Trim(decision.Words));
        if (!decision.Approved)
            return fmt::format(
                "The user did not approve the plan, so plan mode stays on.{} Revise the plan and present it "
                "again.",
                words.empty() ? "" : " They said: " + words);
        return fmt::format(
            "The user approved the plan. Plan mode is off and the session is in {} mode; carry out the plan, "
            "and expect the usual approval prompts for changes.{}",
            String(options.RestoreMode), words.empty() ? "" : " They added: " + words);
    }

    const PlanModeOptions options;
};

}  // namespace

// Give this tool and the exit tool the same Policy, or one will not see the mode the other has
// set.
std::shared_ptr<Tool> NewEnterPlanModeTool(PlanModeOptions options) {
    return std::make_shared<enterTool>(std::move(options));
}

std::shared_ptr<Tool> NewExitPlanModeTool(PlanModeOptions options) {
    return std::make_shared<exitTool>(std::move(options));
}

}  // namespace tools
