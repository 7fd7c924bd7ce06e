/*
 * Keeps the plan as two lists under one mutex: the current steps and a finished list set aside,
 * which can still be reopened. Apply takes the lock and hands the action to methods ending in
 * Locked, which expect it held and must not call the public ones, as the mutex is not recursive.
 * The methods leave at most one of the two lists filled, and adding relies on that. The generation
 * grows when a new list begins, not when a list is continued or reopened. An action that fails
 * does so before it changes anything.
 */
#include "assistant/tools/plan/todo_list.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/text.h"

namespace tools {
namespace {

using namespace todo_status;
using stepList = std::vector<TodoItem>;

// Steps have no id, so content names them, without regard to case or outer spaces: " run tests"
// finds "Run tests". Of duplicates the first wins. The pointer leads into the vector and is good
// only until that grows.
TodoItem* findStep(stepList& steps, const TodoItem& named) {
    const auto found = std::ranges::find_if(steps, [&](const TodoItem& step) {
        return text::EqualFold(text::Trim(step.Content), text::Trim(named.Content));
    });
    return found == steps.end() ? nullptr : &*found;
}

bool sharesStep(stepList& steps, const stepList& named) {
    return std::ranges::any_of(named, [&](const TodoItem& step) { return findStep(steps, step); });
}

// An empty list is not finished. It needs its own test because all_of is true when there is
// nothing to look at.
bool isFinished(const stepList& steps) {
    return !steps.empty() &&
           std::ranges::all_of(steps, [](const auto& step) { return step.Status == Completed; });
}

// Empty fields mean not given and keep the old value. Content is never touched, so a step keeps
// the spelling it was added with.
void change(TodoItem& step, const TodoItem& given) {
    if (!given.Status.empty()) step.Status = given.Status;
    if (!given.ActiveForm.empty()) step.ActiveForm = given.ActiveForm;
}

stepList defaulted(stepList steps) {
    for (auto& step : steps)
        if (step.Status.empty()) step.Status = Pending;
    return steps;
}

std::string numbered(const stepList& steps) {
    std::vector<std::string> entries;
    for (const auto& step : steps) entries.push_back(fmt::format("{}. {}", entries.size() + 1, step.Content));
    return text::Join(entries, ", ");
}

}  // namespace

// The copy is made before the lock is released, so the caller can read it while others change the
// list.
stepList TodoList::Items() const {
    std::lock_guard lock(mutex);
    return items;
}

stepList TodoList::Shelved() const {
    std::lock_guard lock(mutex);
    return shelved;
}

std::int64_t TodoList::Generation() const {
    std::lock_guard lock(mutex);
    return generation;
}

// Takes the steps as they are: no status is filled in and the generation stays.
void TodoList::Replace(stepList steps) {
    std::lock_guard lock(mutex);
    items = std::move(steps);
    shelved.clear();
}

void TodoList::Shelve(stepList steps) {
    std::lock_guard lock(mutex);
    items.clear();
    shelved = std::move(steps);
}

// Empty means nothing was shelved, because the list was empty or had a step not completed.
// Otherwise the steps take the place of any shelved before, and a copy goes to the caller.
stepList TodoList::ShelveFinished() {
    std::lock_guard lock(mutex);
    if (!isFinished(items)) return {};
    shelved = std::exchange(items, {});
    return shelved;
}

base::Result<PlanResult> TodoList::Apply(PlanAction action, stepList steps) {
    std::lock_guard lock(mutex);
    auto result = TRY(applyLocked(action, std::move(steps)));
    result.Items = items;
    return result;
}

base::Result<PlanResult> TodoList::applyLocked(PlanAction action, stepList steps) {
    switch (action) {
    case PlanAction::New:
        if (steps.empty())
            return base::Error(
                "action new needs the new list's steps in todos; to end the current list without a "
                "replacement, use action close");
        return beginLocked(std::move(steps));
    case PlanAction::Add:
        return addLocked(steps);
    case PlanAction::Update:
        return updateLocked(steps);
    case PlanAction::Advance:
        if (!steps.empty())
            return base::Error(
                "send either todos or advance, not both: advance moves the current plan on, todos replaces it");
        return advanceLocked();
    case PlanAction::Close:
        if (!steps.empty())
            return base::Error(
                "action close takes no todos: it ends the current list; to replace it with another, use action "
                "new");
        return closeLocked();
    case PlanAction::Replace:
        return steps.empty() ? closeLocked() : replaceLocked(std::move(steps));
    }
    // Each case above returns, so action must be one of the named values; any other, say from a
    // bad cast, is undefined behaviour.
    std::unreachable();
}

base::Result<PlanResult> TodoList::addLocked(const stepList& steps) {
    if (steps.empty()) return base::Error("action add needs the steps to add in todos");
    const bool reopened = !shelved.empty();
    // items is empty whenever something is shelved, so no current step is lost here.
    if (reopened) items = std::exchange(shelved, {});
    // Still empty means there was nothing to reopen, so this add starts a new list and gets a new
    // generation.
    if (items.empty()) generation++;
    // A step that is already there is changed, not added twice, which also covers duplicates
    // within one call. findStep runs afresh for each step because emplace_back may move the
    // vector's elements.
    for (const auto& given : steps) {
        auto* step = findStep(items, given);
        if (!step) step = &items.emplace_back(TodoItem{.Content = given.Content, .Status = Pending});
        change(*step, given);
    }
    return PlanResult{.Reopened = reopened, .Changed = true};
}

base::Result<PlanResult> TodoList::updateLocked(const stepList& steps) {
    if (items.empty()) return missingLocked("update");
    if (steps.empty())
        return base::Error("action update needs the steps to change in todos, each named by its content");
    // All names are checked before the first change, so one unknown step leaves the whole plan as
    // it was. The second loop can then use findStep without a null check, since change leaves
    // content alone.
    for (const auto& given : steps) {
        if (findStep(items, given)) continue;
        return base::Error(
            fmt::format("{} is not a step of the current plan ({}); add new steps with action add",
                        text::Quote(given.Content), numbered(items)));
    }
    for (const auto& given : steps) change(*findStep(items, given), given);
    return PlanResult{.Changed = true};
}

// Completes the first running step and starts the next pending one: completed, in_progress,
// pending becomes completed, completed, in_progress.
base::Result<PlanResult> TodoList::advanceLocked() {
    if (items.empty()) return missingLocked("advance");
    const auto first = items.begin(), end = items.end();
    auto find = [&](auto from, std::string_view status) {
        return std::ranges::find(from, end, status, &TodoItem::Status);
    };
    const auto running = find(first, InProgress);
    // Looks behind the running step first and only then from the top, so pending, in_progress
    // becomes in_progress, completed. With no step running, the first search starts at the end and
    // finds nothing.
    auto next = find(running, Pending);
    if (next == end) next = find(first, Pending);
    if (running == end && next == end)
        return base::Error(
            "every step is already completed, so there is nothing to advance: for a follow-up to the same "
            "work, add steps with action add; for new work, start a list with action new");
    if (running != end) running->Status = Completed;
    // Must follow the line that completes the running step, or the search would find that very
    // step and start nothing. If another step is still in progress, none is started beside it.
    if (next != end && find(first, InProgress) == end) next->Status = InProgress;
    return PlanResult{.Changed = true};
}

// Only steps that have nothing to do with the finished work are a new list.
PlanResult TodoList::replaceLocked(stepList steps) {
    const bool reopened = sharesStep(shelved, steps);
    // An unfinished list is continued even if the new steps share nothing with it. A finished one
    // is continued only if a step recurs: after "a" and "b" are completed, sending "b" and "c"
    // goes on with it, while "c" alone begins a new list.
    const bool continued = !items.empty() && (!isFinished(items) || sharesStep(items, steps));
    if (!reopened && !continued) return beginLocked(std::move(steps));
    // Comes after both comparisons, since the steps are moved away here. The generation stays,
    // because this is still the same list.
    items = defaulted(std::move(steps));
    shelved.clear();
    return {.Reopened = reopened, .Changed = true};
}

PlanResult TodoList::beginLocked(stepList steps) {
    // Closing comes first so that the result carries the old list in Ended before the new one
    // takes its place.
    auto result = closeLocked();
    items = defaulted(std::move(steps));
    generation++;
    result.Changed = true;
    return result;
}

PlanResult TodoList::closeLocked() {
    shelved.clear();
    PlanResult result{.Ended = std::exchange(items, {})};
    // Nothing runs in a list that has ended, so its running steps are handed back as pending, that
    // is, not done.
    for (auto& step : result.Ended)
        if (step.Status == InProgress) step.Status = Pending;
    // Dropping a shelved list alone does not count as a change, nor does it show in Ended.
    result.Changed = !result.Ended.empty();
    return result;
}

// Called when there are no current steps; whether a list is shelved decides if the model hears
// that there is no plan or that its last one is finished.
base::Error TodoList::missingLocked(std::string_view action) const {
    if (shelved.empty())
        return base::Error(fmt::format(
            "there is no plan to {}: start one with action new and the whole list in todos", action));
    return base::Error(
        fmt::format("your last plan is finished and the user has moved on from it, so there is nothing to {}: "
                    "to carry on the same work, add steps with action add; for new work, start a list with "
                    "action new",
                    action));
}

}  // namespace tools
