#include "assistant/run/context/compactor.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/event.h"
#include "assistant/run/context/summary.h"
#include "assistant/skills/activation.h"
#include "assistant/task_context.h"
#include "base/text.h"

namespace assistant {
namespace {

constexpr std::string_view summaryPrefix = "Conversation summary:\n";
constexpr std::string_view continueInstruction =
    "continue the task in progress. the history has been compacted, do not mention compaction to the user";

constexpr int usualUserTurns = 3;
constexpr std::int64_t smallestWindowWithTurns = 16'000;
constexpr std::int64_t mostCarriedSkillTokens = 8'000;

// A conversation, taken apart.
struct parts {
    Messages Leading;      // its system messages
    std::string Previous;  // the summary of an earlier compaction
    Messages Rest;
};

parts takeApart(MessageSpan messages) {
    parts out;
    for (; !messages.empty(); messages = messages.subspan(1)) {
        if (messages.front().Role != "system" || IsCompactionSummary(messages.front())) break;
        out.Leading.push_back(messages.front());
    }
    for (const auto& message : messages) {
        // A person may begin a message with the same words. Earlier versions' summaries stood in front.
        if (IsCompactionSummary(message) && (message.Role == "tool" || out.Rest.empty())) {
            out.Previous = CompactionSummaryText(message.Content);
        } else if (message.Role == "user") {  // whoever compacts tells the task's context anew
            auto words = message;
            words.Content = WithoutTaskContext(message.Content);
            if (!words.Content.empty() || !words.Images.empty()) out.Rest.push_back(std::move(words));
        } else if (!IsCompactionToolCall(message)) {
            out.Rest.push_back(message);
        }
    }
    return out;
}

// Where the last turns begin. The first turn is never among them, or nothing would be left to summarise.
std::size_t cutByTurns(MessageSpan messages, int turns) {
    std::vector<std::size_t> starts;
    for (std::size_t i = 0; i < messages.size(); i++)
        if (messages[i].Role == "user") starts.push_back(i);
    const auto kept = std::min<std::ptrdiff_t>(turns < 0 ? usualUserTurns : turns, std::ssize(starts) - 1);
    return kept > 0 ? *(starts.end() - kept) : messages.size();
}

// Where the newest messages begin that fit the budget: never between a call and its result.
std::size_t cutByTokens(MessageSpan messages, std::int64_t budget) {
    auto cut = messages.size();
    for (auto i = messages.size(); i-- > 0;) {
        budget -= EstimateSentTokens(messages.subspan(i, 1));
        if (budget < 0) break;
        if (messages[i].Role != "tool") cut = i;
    }
    return cut;
}

// What stands before the cut is summarised, the rest is kept.
std::size_t findCut(MessageSpan messages, int turns, std::int64_t budget) {
    const auto cut = cutByTurns(messages, turns);
    if (turns == 0 || budget == 0) return cut;
    if (cut < messages.size() && EstimateSentTokens(messages.subspan(cut)) <= budget) return cut;
    return cutByTokens(messages, budget);
}

std::string droppedSkillsNote(const std::vector<std::string>& names) {
    return fmt::format(
        "Skills loaded before this summary whose instructions are no longer in context: {}. Load one again "
        "with the skill tool before relying on it.",
        text::Join(names, ", "));
}

CompactionResult unchanged(const CompactionRequest& request, std::string reason) {
    return {.Messages = {request.Messages.begin(), request.Messages.end()},
            .Due = !reason.empty(),
            .Reason = reason};
}

void append(Messages& to, MessageSpan more) { to.insert(to.end(), more.begin(), more.end()); }

}  // namespace

SimpleCompactor::SimpleCompactor(std::shared_ptr<ChatClient> client, CompactionOptions options)
    : client(std::move(client)), options(std::move(options)), window(this->options.ContextWindowTokens) {}

ContextWindow SimpleCompactor::ResolvedContextWindow(const ModelOptions& model) const {
    return assistant::ResolvedContextWindow(model, window);
}

std::string SimpleCompactor::ShouldCompact(const CompactionRequest& request) const {
    if (request.Force) return compaction_trigger::Force;
    const auto limit = CompactAtTokens(EffectiveContextWindow(request.Model, request.Options), Threshold());
    if (limit <= 0) return "";
    if (const auto measured = request.Latest.Metrics.PromptEvalCount; measured > 0)
        return measured >= limit ? compaction_trigger::PromptEval : "";
    const auto estimate = request.Estimate ? *request.Estimate
                                           : EstimateRequestTokens(request.SystemPrompt, request.Messages,
                                                                   request.Tools, request.Format);
    return estimate >= limit ? compaction_trigger::Estimate : "";
}

base::Result<CompactionResult> SimpleCompactor::MaybeCompact(base::Context& ctx,
                                                             const CompactionRequest& request) {
    if (ShouldCompact(request).empty()) return unchanged(request, "");
    if (!client) return unchanged(request, "compaction is unavailable");

    const auto tokens = ContextWindowTokens(request.Options);
    const auto ownTurns = options.KeepUserTurns > 0 ? options.KeepUserTurns : usualUserTurns;
    const auto turns = request.KeepUserTurns.value_or(tokens < smallestWindowWithTurns ? 0 : ownTurns);
    auto [leading, previous, rest] = takeApart(request.Messages);
    const auto cut =
        findCut(rest, turns, request.KeepTokens != 0 ? request.KeepTokens : KeepRecentTokens(tokens));
    if (cut == 0) return unchanged(request, "nothing to compact");
    const auto older = MessageSpan(rest).first(cut), kept = MessageSpan(rest).subspan(cut);

    const Summarizer summarizer{*client, request, options.Wait, CompactAtTokens(tokens, Threshold())};
    auto summary = TRY(summarizer.Summarize(ctx, previous, {older.begin(), older.end()}));
    if (summary.empty()) return unchanged(request, "summary was empty");
    const auto skills = CarrySkills(older, kept, std::min(tokens / 10, mostCarriedSkillTokens));
    if (!skills.Dropped.empty()) summary += "\n\n" + droppedSkillsNote(skills.Dropped);

    CompactionResult result{.Messages = std::move(leading), .Compacted = true, .Due = true, .Summary = summary};
    append(result.Messages, CompactionSummaryMessages(summary, request.ContinueTask));
    append(result.Messages, skills.Messages);
    append(result.Messages, kept);
    return result;
}

Messages CompactionSummaryMessages(std::string_view summary, bool continueTask) {
    auto content = fmt::format("{}{}", summaryPrefix, text::Trim(summary));
    if (continueTask) content = fmt::format("{}\n\n{}", text::Trim(content), continueInstruction);
    const sdk::ToolCall call{.ID = CompactionToolCallID, .Function = {.Name = CompactionToolName}};
    return {{.Role = "assistant", .ToolCalls = {call}},
            {.Role = "tool", .Content = content, .ToolName = CompactionToolName, .ToolCallID = call.ID}};
}

bool IsCompactionToolCall(const sdk::Message& message) {
    return message.Role == "assistant" && std::ranges::any_of(message.ToolCalls, [](const auto& call) {
               return call.Function.Name == CompactionToolName;
           });
}

bool IsCompactionSummary(const sdk::Message& message) {
    if (!message.Content.starts_with(summaryPrefix)) return false;
    if (message.Role == "tool") return message.ToolName == CompactionToolName;
    return message.Role == "user" || message.Role == "system";
}

std::string CompactionSummaryText(std::string_view content) {
    if (content.starts_with(summaryPrefix)) content.remove_prefix(summaryPrefix.size());
    content = text::Trim(content);
    if (content.ends_with(continueInstruction)) content.remove_suffix(continueInstruction.size());
    return std::string(text::Trim(content));
}

std::optional<std::string> CompactionSummaryContent(const sdk::Message& message) {
    if (!IsCompactionSummary(message)) return std::nullopt;
    return CompactionSummaryText(message.Content);
}

}  // namespace assistant
