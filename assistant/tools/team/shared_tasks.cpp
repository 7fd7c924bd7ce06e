// task_add, task_get and task_update: the shared task list, for the lead and its teammates.
#include <fmt/format.h>

#include "assistant/tools/args/arguments.h"
#include "assistant/tools/team/team.h"
#include "base/text.h"

namespace tools {
namespace {

using namespace shared_task_status;

constexpr base::ErrorKind errNoList{"the shared task list is unavailable in this session"};

// All but the status, which a new task can't choose.
SharedTaskChange readFields(const Arguments& arguments) {
    // Status is left at its blank default, so a status passed to task_add has no effect and the
    // task starts as pending.
    SharedTaskChange fields{
        .Subject = OptionalString(arguments, "subject"),
        .Description = OptionalString(arguments, "description"),
        .Assignee = OptionalString(arguments, "assignee"),
    };
    // Presence is what counts, not the value: leaving blocked_by out keeps the old list, while an
    // explicit null arrives as an empty list and clears it.
    if (arguments.contains("blocked_by")) fields.BlockedBy = OptionalStringSlice(arguments, "blocked_by");
    return fields;
}

// Builds the text from the top down and skips empty parts. The closing line depends on the view:
// unresolved blockers are named first, and failing that a pending task is called startable. A task
// in progress with no open blocker gets neither line.
std::string describe(const SharedTaskView& view) {
    const auto& task = view.Task;
    auto said = fmt::format("{}: {}\nStatus: {}", task.ID, task.Subject, task.Status);
    if (!task.Assignee.empty()) said += "\nOwner: " + task.Assignee;
    if (!task.Description.empty()) said += "\n\n" + task.Description;
    // This is the full list, finished blockers included; the closing line names just those still
    // open. With t2 cancelled, t3 shows "Blocked by: t1, t2" but waits for t1 alone.
    if (!task.BlockedBy.empty()) said += "\n\nBlocked by: " + text::Join(task.BlockedBy, ", ");
    if (!view.Blocks.empty()) said += "\nBlocks: " + text::Join(view.Blocks, ", ");
    if (!view.Unresolved.empty())
        said += "\n\nNOT startable yet: " + text::Join(view.Unresolved, ", ") + " must finish first.";
    else if (task.Status == Pending)
        said += "\n\nStartable now: nothing is blocking it.";
    return said;
}

// Turns the arguments into a SharedTaskChange and lets the list do the checking, so the rules on
// blockers live in one place.
class addTool : public Described, public Classifier, public NeverConcurrent {
public:
    // The parameter hides the field of the same name, so the move takes from the parameter. A null
    // list is accepted here and reported when the tool is called.
    explicit addTool(std::shared_ptr<SharedTaskList> list)
        : Described("task_add",
                    "Add a piece of work to the shared task list, so teammates can pick it up. Use this when "
                    "breaking a job into parts that others will do, especially when the parts have an order: "
                    "blocked_by names the tasks that must finish first. For your own single-turn checklist use "
                    "todo_write instead.",
                    {"subject"},
                    {
                        {"subject", schema::String("A short title for the work.")},
                        {"description",
                         schema::String("The full requirements and context. Whoever picks this up "
                                        "cannot see your conversation, so write what they would need.")},
                        {"assignee",
                         schema::String("Which teammate owns it, by name. Leave empty to leave it unclaimed.")},
                        {"blocked_by",
                         schema::Array("Task ids that must finish before this can start.", schema::String())},
                    }),
          list(std::move(list)) {}

    // Works from the raw arguments and doesn't touch the list, so it can describe a call that
    // Execute will later refuse.
    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        return {.Summary = "add task: " + OptionalString(arguments, "subject")};
    }

    base::Result<ToolResult> Execute(base::Context&, const ToolContext&, const Arguments& arguments) override {
        // The value is dropped, since readFields reads the subject again. The call is here so that
        // a missing subject is reported before an unavailable list.
        TRY(RequiredString(arguments, "subject"));
        if (!list) return errNoList;
        const auto task = TRY(list->Add(readFields(arguments)));
        // The answer is made from the stored task, not from the arguments, so the caller sees the
        // id and the cleaned blockers: "t2", "t1" and " t2 " come back as "t1, t2".
        auto said = fmt::format("Added {}: {}", task.ID, task.Subject);
        if (!task.BlockedBy.empty()) said += " (blocked by " + text::Join(task.BlockedBy, ", ") + ")";
        return ToolResult{.Content = said};
    }

private:
    const std::shared_ptr<SharedTaskList> list;
};

// Changes nothing: it takes one snapshot from the list and formats it. The task, what it blocks
// and what still blocks it are gathered under one lock, so they agree with each other.
class getTool : public Described, public Classifier, public NeverConcurrent {
public:
    explicit getTool(std::shared_ptr<SharedTaskList> list)
        : Described(
              "task_get",
              "Read a shared task in full: its requirements, who owns it, what it blocks, and whether anything "
              "still blocks it. Do this before starting work on a task — the summary in a list is not the "
              "requirements.",
              {"id"},
              {{"id", schema::String("The task id, e.g. t3. Omit nothing else; use task_list to find ids.")}}),
          list(std::move(list)) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        return {.Summary = "read task " + OptionalString(arguments, "id")};
    }

    base::Result<ToolResult> Execute(base::Context&, const ToolContext&, const Arguments& arguments) override {
        const auto id = TRY(RequiredTrimmed(arguments, "id"));
        // A missing list gives an empty view, so it ends in the same "no task" answer as an
        // unknown id.
        const auto view = list ? list->Get(id) : std::nullopt;
        if (!view) return base::Error("no task " + text::Quote(id));
        return ToolResult{.Content = describe(*view)};
    }

private:
    const std::shared_ptr<SharedTaskList> list;
};

// Applies a partial change: whatever the call leaves out stays as it was. When the task ends up
// completed, the answer also points to the work that can start next.
class updateTool : public Described, public Classifier, public NeverConcurrent {
public:
    explicit updateTool(std::shared_ptr<SharedTaskList> list)
        : Described(
              "task_update",
              "Update a shared task: claim it (status in_progress), finish it (completed), drop it "
              "(cancelled), or change its requirements and dependencies.\n\nMark completed ONLY when the work "
              "is genuinely finished: tests passing, implementation whole, nothing unresolved. If you hit a "
              "blocker, leave it in_progress and add a new task describing what must be resolved — a task "
              "list that lies about what is done is worse than no task list. After finishing one, look for "
              "the next startable task.",
              {"id"},
              {
                  {"id", schema::String("The task id, e.g. t3.")},
                  {"status", schema::OneOf("The new status.", {Pending, InProgress, Completed, Cancelled})},
                  {"subject", schema::String("A new title, if it changed.")},
                  {"description", schema::String("New or corrected requirements.")},
                  {"assignee", schema::String("Who owns it now.")},
                  {"blocked_by", schema::Array("Replace the dependency list.", schema::String())},
              }),
          list(std::move(list)) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        return {.Summary = "update task " + OptionalString(arguments, "id")};
    }

    base::Result<ToolResult> Execute(base::Context&, const ToolContext&, const Arguments& arguments) override {
        // The id is checked before the list, so a call without one gets the same complaint whether
        // or not there is a list.
        const auto id = TRY(RequiredTrimmed(arguments, "id"));
        if (!list) return errNoList;
        auto change = readFields(arguments);
        // Added by hand because readFields skips it. A blank status keeps the present one, so a
        // call with nothing but an id changes nothing and reports where the task stands.
        change.Status = OptionalString(arguments, "status");
        const auto task = TRY(list->Update(id, change));
        auto said = fmt::format("{} is now {}.", task.ID, task.Status);
        // Looks at the resulting status, not at the change, so editing the subject of a task that
        // is already completed lists the startable ones too.
        if (task.Status == Completed) said += whatIsNext();
        return ToolResult{.Content = said};
    }

private:
    // Startable takes the lock anew after Update has released it, so the answer may already
    // include what another thread did in between. It covers the whole list, not just the tasks
    // that this one was holding up. If t3 "C" is free, it adds " Now startable: t3 (C)."; if
    // nothing is, it adds nothing.
    std::string whatIsNext() const {
        std::vector<std::string> entries;
        for (const auto& task : list->Startable())
            entries.push_back(fmt::format("{} ({})", task.ID, task.Subject));
        return entries.empty() ? "" : " Now startable: " + text::Join(entries, ", ") + ".";
    }

    // The pointer is const but the list behind it is not: Update changes the tasks that the other
    // holders of this pointer see.
    const std::shared_ptr<SharedTaskList> list;
};

}  // namespace

// The three factories must be given the same list for their tools to work on the same tasks. Each
// tool holds a share of it, so the list lives as long as the last of them.
std::shared_ptr<Tool> NewTaskAddTool(std::shared_ptr<SharedTaskList> list) {
    return std::make_shared<addTool>(std::move(list));
}

std::shared_ptr<Tool> NewTaskGetTool(std::shared_ptr<SharedTaskList> list) {
    return std::make_shared<getTool>(std::move(list));
}

std::shared_ptr<Tool> NewTaskUpdateTool(std::shared_ptr<SharedTaskList> list) {
    return std::make_shared<updateTool>(std::move(list));
}

}  // namespace tools
