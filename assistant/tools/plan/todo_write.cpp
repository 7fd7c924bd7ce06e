// todo_write: changes the pinned plan, and tells the model where it stands.
#include <fmt/format.h>

#include <algorithm>

#include "assistant/tools/args/schema.h"
#include "assistant/tools/plan/plan.h"
#include "assistant/tools/plan/plan_change.h"
#include "assistant/tools/plan/texts.h"

namespace tools {
namespace {

using namespace todo_status;

constexpr auto nothingInProgress = " Nothing is in_progress; mark the task you are starting.";

std::size_t count(const std::vector<TodoItem>& steps, std::string_view status) {
    return static_cast<std::size_t>(std::ranges::count(steps, status, &TodoItem::Status));
}

std::string keptInTranscript(const std::vector<TodoItem>& ended) {
    return fmt::format("previous plan ({} of {} done) is closed and kept in the transcript.",
                       count(ended, Completed), ended.size());
}

// What else has happened, and what the model should put right.
std::string remarks(const PlanResult& result) {
    const auto running = count(result.Items, InProgress);
    std::string said;
    if (!result.Ended.empty()) said += " The " + keptInTranscript(result.Ended);
    if (result.Reopened) said += " Your finished plan is back on the user's screen with it.";
    if (running > 1)
        said += fmt::format(
            " {} tasks are in_progress; keep exactly one in progress so the user can see what you are doing "
            "now.",
            running);
    if (running == 0 && count(result.Items, Completed) < result.Items.size()) said += nothingInProgress;
    return said;
}

std::string advanceReport(const std::vector<TodoItem>& steps) {
    const auto done = count(steps, Completed);
    if (done == steps.size()) return fmt::format("Plan finished: all {} task(s) completed.", done);
    const auto progress = fmt::format("Plan advanced: {} of {} completed", done, steps.size());
    const auto running = std::ranges::find(steps, InProgress, &TodoItem::Status);
    if (running == steps.end()) return progress + "." + nothingInProgress;
    return fmt::format("{}; now on step {}: {}.", progress, running - steps.begin() + 1, running->Content);
}

std::string report(PlanAction action, const PlanResult& result) {
    const auto all = result.Items.size(), done = count(result.Items, Completed);
    const auto& ended = result.Ended;
    switch (action) {
    case PlanAction::New:
        return fmt::format("New plan: {} task(s), {} completed.", all, done) + remarks(result);
    case PlanAction::Add:
        return fmt::format("Steps added: the plan now has {} task(s), {} completed.", all, done) +
               remarks(result);
    case PlanAction::Update:
        return fmt::format("Plan updated: {} of {} completed.", done, all) + remarks(result);
    case PlanAction::Advance:
        return advanceReport(result.Items);
    case PlanAction::Close:
        if (ended.empty()) return "There is no current plan to close; nothing is pinned.";
        return fmt::format(
            "Plan closed: {} of {} step(s) done. It is kept in the transcript, and nothing is pinned now.",
            count(ended, Completed), ended.size());
    case PlanAction::Replace:
        if (all > 0) return fmt::format("Plan updated: {} task(s), {} completed.", all, done) + remarks(result);
        if (ended.empty()) return "Plan cleared; there was nothing to close.";
        return "Plan cleared: the " + keptInTranscript(ended);
    }
    std::unreachable();
}

std::vector<Property> parameters() {
    const auto step = schema::Object(
        "", {"content", "status"},
        {
            {"content",
             schema::String("What needs doing, in the imperative: \"Run the tests\". For update, the "
                            "step's content as it is in the list.")},
            {"activeForm", schema::String("The same task in the present continuous, shown while it runs: "
                                          "\"Running the tests\".")},
            {"status", schema::OneOf("pending, in_progress or completed.", {Pending, InProgress, Completed})},
        });
    return {
        {"action", schema::OneOf("What this call does (see above); replace when todos is sent alone.",
                                 PlanActionNames())},
        {"todos",
         schema::Array("The steps, in the order the work should happen: the whole list for new and replace, "
                       "only the steps to add for add, only the steps to change for update. Omit it for "
                       "advance and close.",
                       step)},
        {"scope",
         schema::OneOf("Older form of action: new_task is the same as action new, continuation the same "
                       "as replace.",
                       {"continuation", "new_task"})},
        {"advance", schema::Boolean("true is the same as action advance.")},
    };
}

class todoWriteTool : public Described, public Classifier, public NeverConcurrent {
public:
    todoWriteTool(std::shared_ptr<TodoList> list, PlanListener onChange, PlanListener onArchive)
        : Described("todo_write", std::string(texts::todo_write), {}, parameters()),
          list(std::move(list)),
          onChange(std::move(onChange)),
          onArchive(std::move(onArchive)) {}

    Classification Classify(const ToolContext&, const Arguments&) const override {
        return {.Summary = "update the plan"};
    }

    base::Result<ToolResult> Execute(base::Context&, const ToolContext&, const Arguments& arguments) override {
        if (!list) return base::Error("todo_write is not configured with a list");
        auto change = TRY(ParsePlanChange(arguments));
        const auto result = TRY(list->Apply(change.Action, std::move(change.Items)));
        if (onArchive && !result.Ended.empty()) onArchive(result.Ended);
        if (onChange && result.Changed) onChange(result.Items);
        return ToolResult{.Content = report(change.Action, result)};
    }

private:
    const std::shared_ptr<TodoList> list;
    const PlanListener onChange, onArchive;
};

}  // namespace

std::shared_ptr<Tool> NewTodoWriteTool(std::shared_ptr<TodoList> list, PlanListener onChange,
                                       PlanListener onArchive) {
    return std::make_shared<todoWriteTool>(std::move(list), std::move(onChange), std::move(onArchive));
}

}  // namespace tools
