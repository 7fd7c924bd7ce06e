#include "assistant/run/tool_replies.h"

#include "assistant/prompt/system_prompt.h"
#include "base/text.h"

namespace assistant {
namespace {

// A compaction makes room for an output that was omitted. One that is cut to a few lines is lost: the call has
// run, and running it again may not be harmless.
constexpr std::int64_t worthKeeping = 4'000;

std::string paragraph(std::string_view text) { return text.empty() ? "" : "\n\n" + std::string(text); }

std::string postToolUseAddendum(const HookDecision& decision) {
    std::string feedback;
    if (decision.Behavior == Behavior::Deny) {
        const auto reason = text::Trim(decision.Reason);
        feedback = "Feedback from a configured hook (address it before continuing): ";
        feedback += reason.empty() ? "a configured hook objected to this tool use" : reason;
    }
    return paragraph(JoinSections({feedback, decision.AdditionalContext}));
}

Event finished(const char* status, const sdk::ToolCall& call, const std::string& content, std::string error) {
    auto told = ToolEvent(event::ToolFinished, status, call);
    told.Content = content;
    told.Error = std::move(error);
    return told;
}

}  // namespace

Event ToolEvent(const char* type, const char* status, const sdk::ToolCall& call) {
    return {.Type = type,
            .ToolStatus = status,
            .ToolCallID = call.ID,
            .ToolName = call.Function.Name,
            .Args = ArgumentsOf(call)};
}

ToolReplies::ToolReplies(RunState& run)
    : run(run), room{.Window = run.Window(), .Budget = run.CompactAt(), .Least = worthKeeping} {
    if (room.Budget > 0) room.Used = run.EstimatePrompt();
}

base::Result<> ToolReplies::Done(const sdk::ToolCall& call, const ToolContext& at, ToolResult result,
                                 std::string_view note) {
    auto output = std::move(result.Content);
    if (!run.Host.DisableToolResultPersistence && TooLargeToKeep(RuneCount(output), keptRunes))
        output = PersistToolResult(run.ID, call, std::move(output));
    keptRunes += RuneCount(output);
    if (run.Host.Hooks)
        output += postToolUseAddendum(run.RunHooks(
            hook_event::PostToolUse,
            {.ToolName = call.Function.Name, .ToolInput = ArgumentsOf(call), .ToolResponse = output}));
    output += paragraph(note);

    const auto& message = addOutput(call, std::move(output), std::move(result.Images));
    auto told = finished(tool_status::Done, call, message.Content, "");
    told.WorkingDir = at.WorkingDir;
    told.Media = MediaOf(message.Images);
    return run.Emit(std::move(told));
}

base::Result<> ToolReplies::Failed(const sdk::ToolCall& call, const base::Error& error, std::string_view note) {
    const auto& message = addOutput(call, "Error: " + error.Text() + paragraph(note));
    return run.Emit(finished(tool_status::Failed, call, message.Content, error.Text()));
}

base::Result<> ToolReplies::Refused(const sdk::ToolCall& call, const std::string& why) {
    const auto& message = add(ToolMessageWithBudget(call, why, room));
    return run.Emit(finished(tool_status::Denied, call, message.Content, why));
}

base::Result<> ToolReplies::NotRun(const sdk::ToolCall& call, const char* status, std::string_view why) {
    const auto& message = add(ToolMessageWithBudget(call, why, room));
    return run.Emit(finished(status, call, message.Content, message.Content));
}

base::Result<> ToolReplies::Skipped(const sdk::ToolCall& call, std::string_view why) {
    const auto& message = add(ToolMessage(call, why));
    return run.Emit(finished(tool_status::Skipped, call, message.Content, message.Content));
}

ToolBatchResult ToolReplies::Take(std::string stop) {
    batch.Stop = std::move(stop);
    return std::move(batch);
}

const sdk::Message& ToolReplies::add(sdk::Message message) {
    room.Used += EstimateMessageTokens(message);
    return batch.Messages.emplace_back(std::move(message));
}

const sdk::Message& ToolReplies::addOutput(const sdk::ToolCall& call, std::string output,
                                           std::vector<sdk::ImageData> images) {
    auto message = ToolMessageWithBudget(call, output, room);
    message.Images = std::move(images);
    // A tool may well print what looks like the marker.
    if (ToolOutputFullyOmitted(message) && message.Content != output)
        batch.Overflows[batch.Messages.size()] = std::move(output);
    return add(std::move(message));
}

}  // namespace assistant
