#include "assistant/run/context/summary.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/run/context/texts.h"
#include "assistant/run/context/tool_output.h"
#include "base/text.h"
#include "sdk/chat_failure.h"

namespace assistant {
namespace {

constexpr int mostAttempts = 5;
constexpr int mostCuts = 16;
constexpr std::int64_t markerRunes = 256;  // that a cut puts back
constexpr std::int64_t longestSummary = 16'384;

std::string renderCompactionPrompt(std::string_view previous, std::string_view instructions,
                                   const Messages& messages) {
    previous = text::Trim(previous);
    return fmt::format("{}Conversation to summarise, as JSON:\n{}\n\n{}",
                       previous.empty() ? "" : fmt::format("Previous summary:\n{}\n\n", previous),
                       json::Write(messages, {.Indent = 2}), instructions);
}

// Cuts the longest message, until the prompt fits.
void fitToBudget(std::string_view previous, Messages& messages, std::int64_t budget) {
    for (int cuts = 0; cuts < mostCuts; cuts++) {
        const auto excess = EstimateTokens(renderCompactionPrompt(previous, "", messages)) - budget;
        if (excess <= 0) return;
        sdk::Message* longest = nullptr;
        std::int64_t runes = 0;
        for (auto& message : messages) {
            const auto length = RuneCount(message.Content);
            if (length <= runes) continue;
            longest = &message;
            runes = length;
        }
        if (!longest) return;
        longest->Content = TruncateToolOutput(longest->Content, runes - excess * RunesPerToken - markerRunes);
    }
}

std::string compactionPrompt(std::string_view previous, Messages messages, std::int64_t requestTokens) {
    for (auto& message : messages) {
        message.Thinking.clear();
        message.Images.clear();
    }
    const auto budget = requestTokens - EstimateTokens("system") - EstimateTokens(texts::summary_system) -
                        EstimateTokens("user");
    if (budget <= 0) return renderCompactionPrompt(previous, texts::summary_detailed, messages);

    const auto instructions =
        budget / 4 < EstimateTokens(texts::summary_detailed) ? texts::summary_short : texts::summary_detailed;
    fitToBudget(previous, messages, std::max<std::int64_t>(budget - EstimateTokens(instructions), 1));
    return renderCompactionPrompt(previous, instructions, messages);
}

struct block {
    std::string_view Before, Inside, After;
};
std::optional<block> findBlock(std::string_view answer, std::string_view tag) {
    const auto opened = text::Cut(answer, fmt::format("<{}>", tag));
    const auto closed = opened ? text::Cut(opened->second, fmt::format("</{}>", tag)) : std::nullopt;
    if (!closed) return std::nullopt;
    return block{opened->first, closed->first, closed->second};
}

// The summary without the analysis and the tags, which models also forget or leave open.
std::string formatCompactionSummary(std::string_view answer) {
    std::string summary;
    while (const auto analysis = findBlock(answer, "analysis")) {
        summary += analysis->Before;
        answer = analysis->After;
    }
    summary += answer;
    if (const auto tagged = findBlock(summary, "summary")) {
        summary = std::string(tagged->Inside);
    } else {
        for (const auto* tag : {"<summary>", "</summary>", "<analysis>", "</analysis>"})
            summary = text::ReplaceAll(summary, tag, "");
    }
    while (summary.contains("\n\n\n")) summary = text::ReplaceAll(summary, "\n\n\n", "\n\n");
    return Truncate(text::Trim(summary), {.MaxRunes = longestSummary, .Label = "summary"});
}

}  // namespace

base::Result<std::string> Summarizer::Summarize(base::Context& ctx, std::string_view previous,
                                                Messages messages) const {
    sdk::ChatRequest chat{.Model = Request.Model, .Options = Request.Options, .Think = Request.Think};
    chat.Messages.push_back({"system", std::string(texts::summary_system)});
    chat.Messages.push_back({"user", compactionPrompt(previous, std::move(messages), PromptTokens)});
    auto summary = TRY(ask(ctx, chat));
    if (!summary.empty()) return summary;
    return askWithoutThinking(ctx, std::move(chat));
}

// A model that thinks can use up its whole answer for that.
base::Result<std::string> Summarizer::askWithoutThinking(base::Context& ctx, sdk::ChatRequest chat) const {
    chat.Think = false;
    auto summary = ask(ctx, chat);
    if (summary || !summary.error().Is(sdk::ErrThinkingRefused)) return summary;
    if (Request.Think.IsZero()) return std::string();
    chat.Think = {};
    return ask(ctx, chat);
}

base::Result<std::string> Summarizer::ask(base::Context& ctx, const sdk::ChatRequest& chat) const {
    for (int attempt = 1;; attempt++) {
        std::string answer;
        std::int64_t runes = 0;
        const auto done = Client.Chat(ctx, chat, [&](const sdk::ChatResponse& frame) -> base::Result<> {
            answer += frame.Message.Content;
            runes += RuneCount(frame.Message.Content);
            const auto counted = frame.Metrics.EvalCount;
            if (Request.Progress) Request.Progress({counted > 0 ? counted : TokensOf(runes)});
            return {};
        });
        if (done) return formatCompactionSummary(answer);
        const auto& error = done.error();
        if (attempt == mostAttempts || !RetryableModelError(error) || ctx.Cancelled()) return error;
        if (!Wait(ctx, RetryDelay(attempt, error))) return error;
    }
}

}  // namespace assistant
