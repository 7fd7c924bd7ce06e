/*
 * Turns the older part of a conversation into one prompt, streams the model's answer and tidies it
 * into a plain summary. Summarize builds the prompt with compactionPrompt, which cuts texts and
 * then drops messages until the estimate fits, and hands it to askAbout. That goes through ask,
 * which repeats failed requests, and asks again without thinking if the summary came out empty.
 * Only a refusal for length leads back to Summarize for a smaller prompt.
 */
#include "assistant/run/context/summary.h"

#include <fmt/format.h>

#include <algorithm>
#include <functional>

#include "assistant/run/context/texts.h"
#include "base/text.h"
#include "sdk/chat_failure.h"

namespace assistant {
namespace {

// The first try counts, so there are at most four waits. Each call of ask starts counting anew.
constexpr int mostAttempts = 5;
constexpr int mostHalvings = 4;            // of a request that the model refuses as too long
constexpr std::int64_t shortestText = 80;  // worth reading, of one that is cut
constexpr std::int64_t longestSummary = 16'384;

std::string renderCompactionPrompt(std::string_view previous, std::string_view instructions,
                                   const Messages& messages) {
    // A previous summary of nothing but blanks gets no heading.
    previous = text::Trim(previous);
    return fmt::format("{}Conversation to summarise, as JSON:\n{}\n\n{}",
                       previous.empty() ? "" : fmt::format("Previous summary:\n{}\n\n", previous),
                       json::Write(messages, {.Indent = 2}), instructions);
}

std::string withoutMiddle(std::string_view text, std::int64_t runes) {
    constexpr std::string_view gap = " [...] ";
    // The result may exceed the limit by the gap's 7 characters, so a text that is no longer than
    // that stays whole. Bytes are compared first, because a text never has more characters than
    // bytes and most need no counting then.
    if (std::ssize(text) <= runes + std::ssize(gap) || RuneCount(text) <= runes + std::ssize(gap))
        return std::string(text);
    // Three quarters come from the beginning: a limit of 80 gives 60 characters, the gap and the
    // last 20.
    const auto end = runes / 4;
    return fmt::format("{}{}{}", text::CutRunes(text, runes - end), gap, LastRunes(text, end));
}

// Each text that is longer loses its middle: a message, or a value in a call's arguments.
Messages shortened(Messages messages, std::int64_t runes) {
    for (auto& message : messages) {
        message.Content = withoutMiddle(message.Content, runes);
        // The loop runs over a copy of the arguments, since Set changes them on the way.
        for (auto& call : message.ToolCalls)
            for (const auto& [name, value] : std::vector(call.Function.Arguments.All())) {
                // A value that is not a string is measured as JSON. Once cut it is stored as a
                // string, because JSON without its middle is no longer valid.
                const auto text = value.is_string() ? std::string(json::Text(&value)) : json::Write(value);
                if (const auto cut = withoutMiddle(text, runes); cut != text)
                    call.Function.Arguments.Set(name, json::Value(cut));
            }
    }
    return messages;
}

// The first messages tell what is wanted, the newest where it stands.
Messages withoutMiddle(const Messages& messages, std::int64_t count) {
    if (std::ssize(messages) <= count) return messages;
    // Of ten messages with a count of 5, the first one and the last four stay, with the note
    // between them. The note comes on top of the count. With a count of 0 it is all that remains.
    const auto first = std::min(count, std::max<std::int64_t>(count / 4, 1));
    Messages kept(messages.begin(), messages.begin() + first);
    kept.push_back({"system", fmt::format("[{} messages left out]", std::ssize(messages) - count)});
    kept.insert(kept.end(), messages.end() - (count - first), messages.end());
    return kept;
}

// The largest number up to `most` that still fits; 0 is taken to fit.
std::int64_t largest(std::int64_t most, const std::function<bool(std::int64_t)>& fits) {
    // What fits must also fit for every smaller number, or the search can miss the answer. `least`
    // is known to fit throughout.
    std::int64_t least = 0;
    while (least < most) {
        // Rounded up: with least 3 and most 4 the middle is 4, so either branch ends the search.
        // Rounded down it would be 3, and a fit would repeat forever.
        const auto middle = most - (most - least) / 2;
        if (fits(middle))
            least = middle;
        else
            most = middle - 1;
    }
    return least;
}

// One common length for all texts that are longer, so that they fit together.
std::int64_t commonLength(const Messages& messages, std::int64_t runes) {
    // Counted once, as the search then tries many lengths on the same numbers.
    std::vector<std::int64_t> lengths;
    for (const auto& message : messages) {
        lengths.push_back(RuneCount(message.Content));
        for (const auto& call : message.ToolCalls)
            for (const auto& [name, value] : call.Function.Arguments.All())
                lengths.push_back(RuneCount(value.is_string() ? json::Text(&value) : json::Write(value)));
    }
    return largest(runes, [&](std::int64_t most) {
        std::int64_t sum = 0;
        // Short texts count with their own length and leave the rest to the long ones: 10, 50 and
        // 100 characters in a room of 100 give 45, as 10 + 45 + 45 = 100.
        for (const auto length : lengths) sum += std::min(length, most);
        return sum <= runes;
    });
}

Messages fitted(std::string_view previous, const Messages& messages, std::int64_t budget) {
    // Measured without instructions, whose tokens the caller has already taken off the budget. The
    // previous summary is included, so the messages get what it leaves.
    const auto size = [&](const Messages& some) {
        return EstimateTokens(renderCompactionPrompt(previous, "", some));
    };
    if (size(messages) <= budget) return messages;
    auto runes = commonLength(messages, budget * RunesPerToken);
    while (runes >= shortestText) {
        auto shorter = shortened(messages, runes);
        const auto tokens = size(shorter);
        if (tokens <= budget) return shorter;
        // Tokens exceed the budget here, so the length shrinks each time and the loop ends. With
        // 1000 characters, 8000 tokens and a budget of 5000, the next try has 562.
        runes = runes * budget / tokens * 9 / 10;  // as JSON, a text has more characters
    }
    // Even the shortest length was not enough, so whole messages go as well. If not even one fits,
    // the note alone is sent.
    const auto all = shortened(messages, shortestText);
    return withoutMiddle(
        all, largest(std::ssize(all), [&](auto count) { return size(withoutMiddle(all, count)) <= budget; }));
}

std::string compactionPrompt(std::string_view previous, Messages messages, std::int64_t requestTokens) {
    // Done before anything is measured, so that neither takes room from the texts.
    for (auto& message : messages) {
        message.Thinking.clear();
        message.Images.clear();
    }
    if (requestTokens <= 0) return renderCompactionPrompt(previous, texts::summary_detailed, messages);

    // Pays for what askAbout sends around this prompt: the system text and both role names.
    const auto budget = requestTokens - 1 - EstimateTokens("system") - EstimateTokens(texts::summary_system) -
                        EstimateTokens("user");
    // The detailed instructions may take a quarter at most: if they need 600 tokens, a budget of
    // 2000 gets the short ones.
    const auto instructions =
        budget / 4 < EstimateTokens(texts::summary_detailed) ? texts::summary_short : texts::summary_detailed;
    // A tiny window can leave nothing or less; at least 1 keeps the lengths below positive.
    const auto room = std::max<std::int64_t>(budget - EstimateTokens(instructions), 1);
    // Half of the room at most, so that a long earlier summary cannot crowd out the new messages.
    const auto before = withoutMiddle(previous, room * RunesPerToken / 2);
    return renderCompactionPrompt(before, instructions, fitted(before, messages, room));
}

struct block {
    std::string_view Before, Inside, After;
};
// The closing tag is looked for after the opening one, and without both there is no block. The
// parts are views into `answer`, which has to outlive them.
std::optional<block> findBlock(std::string_view answer, std::string_view tag) {
    const auto opened = text::Cut(answer, fmt::format("<{}>", tag));
    const auto closed = opened ? text::Cut(opened->second, fmt::format("</{}>", tag)) : std::nullopt;
    if (!closed) return std::nullopt;
    return block{opened->first, closed->first, closed->second};
}

// The summary without the analysis and the tags, which models also forget or leave open.
std::string formatCompactionSummary(std::string_view answer, std::int64_t longest) {
    std::string summary;
    // Removes each closed analysis and joins what stood around it. One left open stays, and only
    // its tag is removed further down.
    while (const auto analysis = findBlock(answer, "analysis")) {
        summary += analysis->Before;
        answer = analysis->After;
    }
    summary += answer;
    if (const auto tagged = findBlock(summary, "summary")) {
        // `Inside` points into `summary` itself, hence the copy before it is overwritten.
        summary = std::string(tagged->Inside);
    } else {
        for (const auto* tag : {"<summary>", "</summary>", "<analysis>", "</analysis>"})
            summary = text::ReplaceAll(summary, tag, "");
    }
    while (summary.contains("\n\n\n")) summary = text::ReplaceAll(summary, "\n\n\n", "\n\n");
    return Truncate(text::Trim(summary), {.MaxRunes = longest, .Label = "summary"});
}

}  // namespace

// Lengths are estimates: a text in Chinese has four times as many tokens.
base::Result<std::string> Summarizer::Summarize(base::Context& ctx, std::string_view previous,
                                                Messages messages) const {
    auto room = PromptTokens;
    for (int shorter = 0;; shorter++) {
        // The messages are passed as a copy, so every smaller prompt is cut from the full texts
        // and not from ones already cut.
        const auto prompt = compactionPrompt(previous, messages, room);
        auto summary = askAbout(ctx, prompt);
        // After four halvings, thus with the fifth prompt, even a refusal for length is final.
        if (summary || !summary.error().Is(sdk::ErrContextLength) || shorter == mostHalvings) return summary;
        // Half of what was really sent, not of the room: that may be 0, for no limit, or far
        // larger than the prompt was.
        room = EstimateTokens(prompt) / 2;
    }
}

base::Result<std::string> Summarizer::askAbout(base::Context& ctx, const std::string& prompt) const {
    sdk::ChatRequest chat{.Model = Request.Model, .Options = Request.Options, .Think = Request.Think};
    chat.Messages.push_back({"system", std::string(texts::summary_system)});
    chat.Messages.push_back({"user", prompt});
    auto summary = TRY(ask(ctx, chat));
    if (!summary.empty()) return summary;
    return askWithoutThinking(ctx, std::move(chat));
}

// A model that thinks can use up its whole answer for that.
base::Result<std::string> Summarizer::askWithoutThinking(base::Context& ctx, sdk::ChatRequest chat) const {
    chat.Think = false;
    auto summary = ask(ctx, chat);
    if (summary || !summary.error().Is(sdk::ErrThinkingRefused)) return summary;
    // The first request already went out without a think setting, so leaving it out now would only
    // repeat that one. The empty string tells the caller that there is no summary.
    if (Request.Think.IsZero()) return std::string();
    chat.Think = {};
    return ask(ctx, chat);
}

base::Result<std::string> Summarizer::ask(base::Context& ctx, const sdk::ChatRequest& chat) const {
    for (int attempt = 1;; attempt++) {
        // Fresh for each attempt, so that the pieces of a broken stream do not end up in the next
        // answer.
        std::string answer;
        std::int64_t runes = 0;
        const auto done = Client.Chat(ctx, chat, [&](const sdk::ChatResponse& frame) -> base::Result<> {
            answer += frame.Message.Content;
            runes += RuneCount(frame.Message.Content);
            // The server's own count where a frame has one, otherwise an estimate from the
            // characters so far.
            const auto counted = frame.Metrics.EvalCount;
            if (Request.Progress) Request.Progress({counted > 0 ? counted : TokensOf(runes)});
            return {};
        });
        // In a small window it must leave room for the conversation.
        const auto longest =
            PromptTokens > 0 ? std::min(longestSummary, PromptTokens * RunesPerToken / 3) : longestSummary;
        if (done) return formatCompactionSummary(answer, longest);
        const auto& error = done.error();
        if (attempt == mostAttempts || !RetryableModelError(error) || ctx.Cancelled()) return error;
        // If the wait is broken off, the caller gets the model's error that led to it.
        if (!Wait(ctx, RetryDelay(attempt, error))) return error;
    }
}

}  // namespace assistant
