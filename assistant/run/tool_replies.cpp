/*
 * Records the outcome of each call as a message in the batch and then emits its event, so a sink's
 * error leaves the message in place. Replies other than skipped ones go through add, which fits
 * the output into the remaining room and charges the message to it; the order of the calls
 * therefore decides who gets the room. Take hands the batch over at the end.
 */
#include "assistant/run/tool_replies.h"

#include "assistant/prompt/system_prompt.h"
#include "base/text.h"

namespace assistant {
namespace {

// A compaction makes room for an output that was omitted. One that is cut to a few lines is lost: the call has
// run, and running it again may not be harmless.
constexpr std::int64_t worthKeeping = 4'000;

// The tool has already run, so a Deny can't prevent anything: it becomes feedback for the model,
// with a stock sentence when the reason is blank. Additional context is passed on whatever the
// behavior was.
std::string postToolUseAddendum(const HookDecision& decision) {
    std::string feedback;
    if (decision.Behavior == Behavior::Deny) {
        const auto reason = text::Trim(decision.Reason);
        feedback = "Feedback from a configured hook (address it before continuing): ";
        feedback += reason.empty() ? "a configured hook objected to this tool use" : reason;
    }
    return JoinSections({feedback, decision.AdditionalContext});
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
    // The prompt is estimated once; from then on add and Skipped raise Used message by message.
    // Without a budget the estimate is spared.
    if (room.Budget > 0) room.Used = run.EstimatePrompt();
}

base::Result<> ToolReplies::Done(const sdk::ToolCall& call, const ToolContext& at, ToolResult result,
                                 std::string_view note, std::string ended) {
    batch.AnyDone = true;
    // The outcome is hashed and the images are taken out before `result` is moved into the
    // ToolOutput below.
    noteOutcome(result.Content);
    auto images = std::move(result.Images);
    ToolOutput output(call.Function.Name, std::move(result),
                      run.Host.DisableToolResultPersistence ? "" : at.Outputs);
    // The hook sees the tool's output cut to ToolOutputLimit, before its own feedback and the note
    // are added.
    if (run.Host.Hooks)
        output.Add(postToolUseAddendum(
            run.RunHooks(hook_event::PostToolUse, {.ToolName = call.Function.Name,
                                                   .ToolInput = ArgumentsOf(call),
                                                   .ToolResponse = output.Within(ToolOutputLimit)})));
    output.Add(note);

    auto told = finished(tool_status::Done, call, add(call, std::move(output), std::move(images)), "");
    told.Status = std::move(ended);
    told.WorkingDir = at.WorkingDir;
    // Read back from the batch because add has moved the images into the message it just appended.
    told.Media = MediaOf(batch.Messages.back().Images);
    return run.Emit(std::move(told));
}

base::Result<> ToolReplies::Failed(const sdk::ToolCall& call, const base::Error& error, std::string_view note,
                                   std::string ended) {
    batch.AnyFailed = true;
    noteOutcome(error.Text());
    // The model reads the text with "Error: " before it, while the event's Error has it bare. No
    // ToolContext is passed here, so the folder comes from the run's place.
    ToolOutput output(call.Function.Name, {.Content = "Error: " + error.Text()}, run.Place().Outputs);
    output.Add(note);
    auto told = finished(tool_status::Failed, call, add(call, std::move(output)), error.Text());
    told.Status = std::move(ended);
    return run.Emit(std::move(told));
}

base::Result<> ToolReplies::Refused(const sdk::ToolCall& call, const std::string& why) {
    return NotRun(call, tool_status::Denied, why);
}

base::Result<> ToolReplies::NotRun(const sdk::ToolCall& call, const char* status, std::string_view why) {
    batch.AnyFailed = true;
    noteOutcome(why);
    const auto told = add(call, {call.Function.Name, {.Content = std::string(why)}});
    return run.Emit(finished(status, call, told, told));
}

base::Result<> ToolReplies::Skipped(const sdk::ToolCall& call, std::string_view why) {
    batch.AnyFailed = true;
    noteOutcome(why);
    // Bypasses add, so the reason is never cut or omitted for want of room, but it still uses up
    // room for the replies after it.
    const auto& message = batch.Messages.emplace_back(ToolMessage(call, std::string(why)));
    room.Used += EstimateMessageTokens(message);
    return run.Emit(finished(tool_status::Skipped, call, message.Content, message.Content));
}

// Moves the batch out, so this is the last call on the object.
ToolBatchResult ToolReplies::Take(std::string stop) {
    batch.Stop = std::move(stop);
    return std::move(batch);
}

void ToolReplies::noteOutcome(std::string_view outcome) {
    // Depends on the order: from h, outcomes with hashes A and B give 31(31h + A) + B, which
    // differs from B before A. Equal outcomes in equal order give equal values within one run of
    // the program; std::hash promises no more.
    batch.Outcome = 31 * batch.Outcome + std::hash<std::string_view>()(outcome);
}

// Gives what the chat keeps: where the context had no room, a summary makes some, and the model gets that too.
std::string ToolReplies::add(const sdk::ToolCall& call, ToolOutput output, std::vector<sdk::ImageData> images) {
    auto fitting = WithinRoom(output, call, room);
    auto told = fitting ? *fitting : output.Within(ToolOutputLimit);
    if (!fitting) {
        fitting = OmittedToolOutput(told);
        // The key is the index that the message is about to get, so this must precede push_back:
        // with two messages in the batch it is 2, the third one's. The full output is kept there
        // for a later attempt.
        batch.Overflows.emplace(batch.Messages.size(), std::move(output));
    }
    auto message = ToolMessage(call, *std::move(fitting));
    room.Kept += RuneCount(message.Content);
    // Attached before the estimate, so that it is made on the whole message.
    message.Images = std::move(images);
    room.Used += EstimateMessageTokens(message);
    batch.Messages.push_back(std::move(message));
    // Not always what the model got: when the output was omitted there, the event still carries
    // it, cut only to ToolOutputLimit.
    return told;
}

}  // namespace assistant
