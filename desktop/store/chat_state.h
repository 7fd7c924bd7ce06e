// What outlives a chat's runs: its folder, its plan and what it has used.
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "base/json/json.h"

namespace store {

// One step of a chat's plan. The whole list is stored as a JSON array in the chat's plan column,
// and SetChatPlan limits the size of that text.
struct ChatPlanItem {
    std::string Content;
    std::string ActiveForm;
    // Free text as far as the store goes: it is saved and read back without a check.
    std::string Status;
    bool Interrupted = false;  // it was in progress when its run ended
};
// The quoted names are what the database holds. After a renaming, plans that are already stored
// would no longer fill the member.
constexpr auto JsonFields(const ChatPlanItem&) {
    return json::Fields{
        json::Field("content", &ChatPlanItem::Content),
        json::Field("activeForm", &ChatPlanItem::ActiveForm, json::WhenSet),
        json::Field("status", &ChatPlanItem::Status),
        json::Field("interrupted", &ChatPlanItem::Interrupted, json::WhenSet),
    };
}

// What a chat's next run can pick up again. Both members are empty for a chat that has set
// neither, and Plan also when its stored text cannot be read.
struct ChatTaskState {
    std::string Workspace;
    std::vector<ChatPlanItem> Plan;
};

// The figures of a single run. ChatUsage keeps one of these, so an earlier run lives on only in
// the sums.
struct ChatRunUsage {
    std::string Model;
    std::int64_t Rounds = 0;
    std::int64_t ToolCalls = 0;
    std::int64_t InputTokens = 0;
    // The sum over all runs has another name, CachedInputTokens, and another JSON key, so the two
    // cannot be copied by name.
    std::int64_t CachedTokens = 0;
    std::int64_t OutputTokens = 0;
    std::int64_t DurationMs = 0;
    base::Time EndedAt;
};
constexpr auto JsonFields(const ChatRunUsage&) {
    return json::Fields{
        json::Field("model", &ChatRunUsage::Model, json::WhenSet),
        json::Field("rounds", &ChatRunUsage::Rounds, json::WhenSet),
        json::Field("toolCalls", &ChatRunUsage::ToolCalls, json::WhenSet),
        json::Field("inputTokens", &ChatRunUsage::InputTokens, json::WhenSet),
        json::Field("cachedTokens", &ChatRunUsage::CachedTokens, json::WhenSet),
        json::Field("outputTokens", &ChatRunUsage::OutputTokens, json::WhenSet),
        json::Field("durationMs", &ChatRunUsage::DurationMs, json::WhenSet),
        json::Field("endedAt", &ChatRunUsage::EndedAt, json::WhenSet),
    };
}

// The latest measurement of the context, then the sums of all runs.
struct ChatUsage {
    std::string Model;
    // From here to MeasuredAt the members describe one moment and belong together: a new
    // measurement replaces them and is not added to them.
    std::int64_t ContextUsed = 0;
    std::int64_t ContextWindow = 0;
    std::int64_t CompactAt = 0;
    std::int64_t AnswerRoom = 0;
    std::int64_t ContextCached = 0;
    base::Time MeasuredAt;
    // From here on the members add up over the chat's life, except for the time and the run at the
    // end.
    std::int64_t Runs = 0;
    std::int64_t Rounds = 0;
    std::int64_t ToolCalls = 0;
    std::int64_t InputTokens = 0;
    std::int64_t CachedInputTokens = 0;
    std::int64_t OutputTokens = 0;
    std::int64_t DurationMs = 0;
    std::int64_t Compactions = 0;
    base::Time LastCompactedAt;
    // Empty until a run has been recorded, which differs from a run whose figures are all zero.
    std::optional<ChatRunUsage> LastRun;
};
// Each member is left out while it holds nothing, and reading starts from the defaults above. A
// new counter therefore reads as zero from rows that were saved before it existed.
constexpr auto JsonFields(const ChatUsage&) {
    return json::Fields{
        json::Field("model", &ChatUsage::Model, json::WhenSet),
        json::Field("contextUsed", &ChatUsage::ContextUsed, json::WhenSet),
        json::Field("contextWindow", &ChatUsage::ContextWindow, json::WhenSet),
        json::Field("compactAt", &ChatUsage::CompactAt, json::WhenSet),
        json::Field("answerRoom", &ChatUsage::AnswerRoom, json::WhenSet),
        json::Field("contextCached", &ChatUsage::ContextCached, json::WhenSet),
        json::Field("measuredAt", &ChatUsage::MeasuredAt, json::WhenSet),
        json::Field("runs", &ChatUsage::Runs, json::WhenSet),
        json::Field("rounds", &ChatUsage::Rounds, json::WhenSet),
        json::Field("toolCalls", &ChatUsage::ToolCalls, json::WhenSet),
        json::Field("inputTokens", &ChatUsage::InputTokens, json::WhenSet),
        json::Field("cachedInputTokens", &ChatUsage::CachedInputTokens, json::WhenSet),
        json::Field("outputTokens", &ChatUsage::OutputTokens, json::WhenSet),
        json::Field("durationMs", &ChatUsage::DurationMs, json::WhenSet),
        json::Field("compactions", &ChatUsage::Compactions, json::WhenSet),
        json::Field("lastCompactedAt", &ChatUsage::LastCompactedAt, json::WhenSet),
        json::Field("lastRun", &ChatUsage::LastRun, json::WhenSet),
    };
}

}  // namespace store
