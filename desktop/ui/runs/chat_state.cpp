/*
 * Reads and writes what the store keeps for a chat apart from its messages, and finds a folder to
 * show when the saved one is gone. Usage is built up from events: RecordChatUsage lets counts()
 * pick the ones that matter, then folds each into the saved record inside the store's own update.
 * Sub-agents add to the sums of tokens, rounds and tool calls, but not to the number of runs, the
 * duration, the last run or the state of the context. Nothing is held in memory between calls, so
 * the store is the only shared state.
 */
#include "desktop/ui/runs/chat_state.h"

#include <algorithm>

#include "assistant/event.h"
#include "assistant/prompt/scratch.h"
#include "assistant/tools/plan/todo_list.h"
#include "base/files/files.h"
#include "base/files/folders.h"
#include "base/log.h"
#include "base/text.h"

namespace ui {
namespace {

using assistant::Event;
namespace event = assistant::event;

// An id of nothing but whitespace counts as blank too. The trimmed text serves this test alone:
// the store is given the id as it came.
bool isKept(const std::string& chatID) { return !text::Trim(chatID).empty(); }

// A sub-agent's event carries an agent type or a task id, and either one is enough to tell it
// apart.
bool isOfTheRunItself(const Event& told) { return told.AgentType.empty() && told.TaskID.empty(); }

// Usage of a run counts whoever reports it, since sub-agents spend tokens as well. A compaction or
// a context reading counts only from the run itself, because a sub-agent has a context of its own,
// and a compaction that failed doesn't count.
bool counts(const Event& told) {
    if (told.Type == event::RunUsage) return true;
    const bool isSummary = told.Type == event::Compacted && told.Error.empty();
    return (isSummary || told.Type == event::ContextUsage) && isOfTheRunItself(told);
}

void foldRunUsage(store::ChatUsage& usage, base::Time now, const Event& told) {
    usage.Rounds += told.Rounds;
    usage.ToolCalls += told.ToolCallCount;
    usage.InputTokens += told.InputTokens;
    usage.CachedInputTokens += told.CachedTokens;
    usage.OutputTokens += told.Tokens;
    // The sums above are for everyone, the rest for the run itself. With a run of 500 ms and a
    // sub-agent of 100 ms, DurationMs grows by 500 and Runs by 1.
    if (!isOfTheRunItself(told)) return;
    usage.Runs++;
    usage.DurationMs += told.DurationMS;
    usage.LastRun = {
        .Model = told.Model,
        .Rounds = told.Rounds,
        .ToolCalls = told.ToolCallCount,
        .InputTokens = told.InputTokens,
        .CachedTokens = told.CachedTokens,
        .OutputTokens = told.Tokens,
        .DurationMs = told.DurationMS,
        .EndedAt = now,
    };
}

// Expects an event that counts() has let through: it doesn't look again at whether a compaction
// failed or who sent a context reading.
void foldChatUsage(store::ChatUsage& usage, base::Time now, const Event& told) {
    if (told.Type == event::RunUsage) {
        foldRunUsage(usage, now, told);
    } else if (told.Type == event::Compacted) {
        usage.Compactions++;
        usage.LastCompactedAt = now;
    } else if (told.Type == event::ContextUsage && told.ContextWindow > 0) {
        // A reading replaces the one before and is not added to it. One without a window is passed
        // over, so the last full reading stays.
        usage.Model = told.Model;
        usage.ContextUsed = told.Tokens;
        usage.ContextWindow = told.ContextWindow;
        usage.CompactAt = told.CompactAt;
        usage.AnswerRoom = told.AnswerRoom;
        usage.ContextCached = told.CachedTokens;
        usage.MeasuredAt = now;
    }
}

// Nobody chose to let the agent loose on the home folder, or on "/usr".
bool fallbackAllowed(const std::string& folder, const std::string& home) {
    const auto parts = text::Split(folder, "/");
    // At least two named levels are needed: "/usr" has one and is refused, "/usr/local" has two.
    // Empty parts, as from the leading slash, don't count.
    if (std::ranges::count_if(parts, [](auto part) { return !part.empty(); }) < 2) return false;
    // Refuses the home folder and whatever lies above it. The added slashes make whole names
    // compare: for the home "/data/home/me", both "/data/home" and "/data/home/me" are refused,
    // while "/data/home/m" and "/data/home/me/Desktop" pass this test.
    return home.empty() || !(files::Clean(home) + "/").starts_with(folder + "/");
}

}  // namespace

bool IsUserTurn(const store::Message& message) {
    return message.Role == "user" && message.ToolName != NoticeToolName;
}

store::ChatTaskState SavedChatState(store::Store& store, const std::string& chatID) {
    if (!isKept(chatID)) return {};
    return store.ChatTaskState(chatID).value_or(store::ChatTaskState());
}

void SaveChatPlan(store::Store& store, const std::string& chatID, const Plan& plan) {
    if (!isKept(chatID)) return;
    if (const auto saved = store.SetChatPlan(chatID, plan); !saved)
        base::log::Debug("could not save the task plan", {{"chat", chatID}, {"error", saved.error()}});
}

void SaveChatWorkspace(store::Store& store, const std::string& chatID, const std::string& folder) {
    if (!isKept(chatID)) return;
    if (const auto saved = store.SetChatWorkspace(chatID, folder); !saved)
        base::log::Debug("could not save the task folder", {{"chat", chatID}, {"error", saved.error()}});
}

// A step in progress goes back to pending and keeps a mark that it was cut short. A second call
// finds none in progress, changes nothing and returns false.
bool MarkInterrupted(Plan& plan) {
    bool changed = false;
    for (auto& step : plan) {
        if (step.Status != tools::todo_status::InProgress) continue;
        step.Status = tools::todo_status::Pending;
        step.Interrupted = true;
        changed = true;
    }
    return changed;
}

std::optional<store::ChatUsage> SavedChatUsage(store::Store& store, const std::string& chatID) {
    if (!isKept(chatID)) return std::nullopt;
    // The store's answer can fail, and can also succeed with no usage. Both come out as nullopt.
    return store.ChatUsage(chatID).value_or(std::nullopt);
}

std::optional<store::ChatUsage> RecordChatUsage(store::Store& store, const std::string& chatID,
                                                const Event& event) {
    // Comes first so that an event which doesn't count never touches the store.
    if (!counts(event) || !isKept(chatID)) return std::nullopt;
    // The fold runs on the record that the store hands over, so sums grow from what is saved and
    // not from a copy the caller read earlier.
    auto usage = store.UpdateChatUsage(
        chatID, [&](store::ChatUsage& saved) { foldChatUsage(saved, base::Time::Now(), event); });
    if (usage) return *std::move(usage);
    base::log::Debug("could not save the task's usage", {{"chat", chatID}, {"error", usage.error()}});
    return std::nullopt;
}

TaskFolder ResolveTaskFolder(std::string_view saved) {
    const std::string wanted(text::Trim(saved));
    // A folder that exists is returned as it was saved, trimmed but not cleaned, so a trailing
    // slash stays. A blank one gives an empty Folder and nothing missing.
    if (wanted.empty() || files::IsFolder(wanted)) return {wanted};
    const auto home = files::Home().value_or("");
    const auto parent = [](const std::string& path) { return std::string(files::Folder(path)); };
    // Each turn goes one level up. The loop ends at the first folder that is too wide, at the
    // latest when fewer than two levels are left, and the default workspace is then used. For
    // "/usr/gone" the parent "/usr" is already refused, so no folder is tried.
    for (auto folder = parent(files::Clean(wanted)); fallbackAllowed(folder, home); folder = parent(folder))
        if (files::IsFolder(folder)) return {folder, wanted};
    return {assistant::DefaultWorkspace(), wanted};
}

}  // namespace ui
