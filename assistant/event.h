// What a run does, told as a stream of events that every front end shows.
#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "assistant/tool.h"

namespace assistant {

// The kinds of events. Each says which fields it fills besides the run's own (RunID, ChatID, Model). To be put
// into an Event and compared with its fields: `{.Type = event::Retry}`.
namespace event {
inline constexpr auto ThinkingDelta = "thinking_delta";            // Thinking
inline constexpr auto MessageDelta = "message_delta";              // Content
inline constexpr auto ToolCallDetected = "tool_call_detected";     // ToolCalls
inline constexpr auto ToolStarted = "tool_started";                // the call, Step…
inline constexpr auto ToolFinished = "tool_finished";              // the call, its message, Error, Media
inline constexpr auto Retry = "retry";                             // Attempt, Content: the wait, Error
inline constexpr auto Error = "error";                             // Error
inline constexpr auto ContextUsage = "context_usage";              // Tokens, ContextWindow, CompactAt…
inline constexpr auto MicroCompacted = "micro_compacted";          // Cleared, Tokens
inline constexpr auto CompactionStarted = "compaction_started";    // CompactionTrigger
inline constexpr auto CompactionProgress = "compaction_progress";  // Tokens
inline constexpr auto Compacted = "compacted";                     // Content, or Error: why; Messages
inline constexpr auto CompactionSkipped = "compaction_skipped";    // Content: why
inline constexpr auto Continuing = "continuing";                   // Content
inline constexpr auto TaskNotification = "task_notification";      // Content
inline constexpr auto RunUsage = "run_usage";                      // Tokens, Rounds, DurationMS…
inline constexpr auto RunFinished = "run_finished";                // Status, Content: a warning
inline constexpr auto TaskStarted = "task_started";                // TaskID, AgentType…; no run
inline constexpr auto TaskFinished = "task_finished";              // Content: its final state; no run
inline constexpr auto ComputerUse = "computer_use";                // Action, Content, Screenshot
}  // namespace event

namespace run_status {
inline constexpr auto Done = "done", Denied = "denied", Canceled = "canceled";
}

namespace tool_status {
inline constexpr auto Running = "running", Done = "done", Failed = "failed", Denied = "denied",
                      Skipped = "skipped", Disabled = "disabled";
}

namespace compaction_trigger {
inline constexpr auto Estimate = "estimate", PromptEval = "prompt_eval", Error = "error", Force = "force",
                      ToolOutput = "tool_output", Due = "due";
}

// A picture that a tool made.
struct EventMedia {
    std::string Type;  // "image/png"
    std::string Data;  // its bytes; not part of the JSON
    std::string URL;   // set by a front end that has stored the picture
};
constexpr auto JsonFields(const EventMedia&) {
    return json::Fields{
        json::Field("type", &EventMedia::Type),
        json::Field("url", &EventMedia::URL, json::WhenSet),
    };
}

struct Event {
    std::string Type;
    std::string RunID;
    std::string ChatID;
    std::string Model;
    std::string Status;
    std::string ToolStatus;
    std::string CompactionTrigger;
    std::string ToolCallID;
    std::string ToolName;
    std::string WorkingDir;
    std::string Content;
    std::string Thinking;
    std::vector<sdk::ToolCall> ToolCalls;
    std::vector<sdk::Message> Messages;
    Arguments Args;
    std::int64_t Tokens = 0;
    std::int64_t Cleared = 0;  // tool results whose text was dropped
    std::string AgentType;
    std::string AgentDescription;
    std::string TaskID;
    std::int64_t Attempt = 0;
    std::int64_t ContextWindow = 0;  // in tokens, as the next two
    std::int64_t CompactAt = 0;
    std::int64_t AnswerRoom = 0;
    std::string Screenshot;  // Base64
    std::string Action;      // of the screen or the browser
    std::int64_t Rounds = 0;
    std::int64_t ToolCallCount = 0;
    std::int64_t InputTokens = 0;
    std::int64_t CachedTokens = 0;
    std::int64_t DurationMS = 0;
    std::string Error;
    std::string Step;  // the host's current step, its place and how many there are
    std::int64_t StepIndex = 0;
    std::int64_t StepTotal = 0;
    std::vector<EventMedia> Media;
    bool HidesSecrets = false;  // Args lack what earlier events of the call may have told; not part of the JSON
};
constexpr auto JsonFields(const Event&) {
    using json::Field, json::WhenSet;
    return json::Fields{
        Field("type", &Event::Type),
        Field("runId", &Event::RunID, WhenSet),
        Field("chatId", &Event::ChatID, WhenSet),
        Field("model", &Event::Model, WhenSet),
        Field("status", &Event::Status, WhenSet),
        Field("toolStatus", &Event::ToolStatus, WhenSet),
        Field("compactionTrigger", &Event::CompactionTrigger, WhenSet),
        Field("toolCallId", &Event::ToolCallID, WhenSet),
        Field("toolName", &Event::ToolName, WhenSet),
        Field("workingDir", &Event::WorkingDir, WhenSet),
        Field("content", &Event::Content, WhenSet),
        Field("thinking", &Event::Thinking, WhenSet),
        Field("toolCalls", &Event::ToolCalls, WhenSet),
        Field("messages", &Event::Messages, WhenSet),
        Field("args", &Event::Args, WhenSet),
        Field("tokens", &Event::Tokens, WhenSet),
        Field("cleared", &Event::Cleared, WhenSet),
        Field("agentType", &Event::AgentType, WhenSet),
        Field("agentDescription", &Event::AgentDescription, WhenSet),
        Field("taskId", &Event::TaskID, WhenSet),
        Field("attempt", &Event::Attempt, WhenSet),
        Field("contextWindow", &Event::ContextWindow, WhenSet),
        Field("compactAt", &Event::CompactAt, WhenSet),
        Field("answerRoom", &Event::AnswerRoom, WhenSet),
        Field("screenshot", &Event::Screenshot, WhenSet),
        Field("action", &Event::Action, WhenSet),
        Field("rounds", &Event::Rounds, WhenSet),
        Field("toolCallCount", &Event::ToolCallCount, WhenSet),
        Field("inputTokens", &Event::InputTokens, WhenSet),
        Field("cachedTokens", &Event::CachedTokens, WhenSet),
        Field("durationMs", &Event::DurationMS, WhenSet),
        Field("error", &Event::Error, WhenSet),
        Field("step", &Event::Step, WhenSet),
        Field("stepIndex", &Event::StepIndex, WhenSet),
        Field("stepTotal", &Event::StepTotal, WhenSet),
        Field("media", &Event::Media, WhenSet),
    };
}

// Gets the events of a run, on the thread of whoever produces them: several at once. It keeps its own order.
class EventSink {
public:
    virtual ~EventSink() = default;
    virtual base::Result<> Emit(const Event& event) = 0;
};

// A function as a sink.
class EventSinkFunc : public EventSink {
public:
    explicit EventSinkFunc(std::function<base::Result<>(const Event&)> function)
        : function(std::move(function)) {}
    base::Result<> Emit(const Event& event) override { return function ? function(event) : base::Result<>(); }

private:
    const std::function<base::Result<>(const Event&)> function;
};

using EventSinks = std::vector<std::shared_ptr<EventSink>>;

// Hands the event to every sink in turn, also after one has failed. The error joins those of all that did.
base::Result<> Emit(const EventSinks& sinks, const Event& event);
// For events that may come after the run was cancelled: then a failing sink is no failure.
base::Result<> EmitIgnoringCancelled(base::Context& ctx, const EventSinks& sinks, const Event& event);

// The pictures of a tool's result as an event carries them. Empty ones are left out.
std::vector<EventMedia> MediaOf(const std::vector<sdk::ImageData>& images);

}  // namespace assistant
