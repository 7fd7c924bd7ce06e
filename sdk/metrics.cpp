/*
 * Writes the figures of an answer as aligned lines of text, leaving out counts and durations that
 * are not above zero.
 */
#include "sdk/metrics.h"

#include <fmt/format.h>

#include "base/process/console.h"
#include "base/time.h"

namespace sdk {

std::string Metrics::SummaryText() const {
    std::string text;
    auto add = [&](std::string_view name, std::string value) {
        // The colon goes on before the padding, so that it stays next to the name. "prompt eval
        // duration:" is the longest, with just 21 characters.
        text += fmt::format("{:<21} {}\n", fmt::format("{}:", name), value);
    };
    auto addDuration = [&](std::string_view name, std::chrono::nanoseconds duration) {
        if (duration.count() > 0) add(name, base::DurationText(duration));
    };
    auto addTokens = [&](std::string_view name, std::int64_t count, std::chrono::nanoseconds duration) {
        if (count > 0) add(fmt::format("{} count", name), fmt::format("{} token(s)", count));
        // Without a time the division below would be by zero. 50 tokens in 2 seconds give 25.00
        // tokens/s.
        if (duration.count() <= 0) return;
        addDuration(fmt::format("{} duration", name), duration);
        auto rate = static_cast<double>(count) / std::chrono::duration<double>(duration).count();
        add(fmt::format("{} rate", name), fmt::format("{:.2f} tokens/s", rate));
    };
    addDuration("total duration", TotalDuration);
    addDuration("load duration", LoadDuration);
    addTokens("prompt eval", PromptEvalCount, PromptEvalDuration);
    addTokens("eval", EvalCount, EvalDuration);
    return text;
}

void Metrics::Summary() const { base::Print(stderr, "{}", SummaryText()); }

}  // namespace sdk
