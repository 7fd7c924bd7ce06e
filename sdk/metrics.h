// What an answer cost: tokens and time.
#pragma once
#include <chrono>
#include <cstdint>
#include <string>

#include "base/json/json.h"

namespace sdk {

struct Metrics {
    std::chrono::nanoseconds TotalDuration{0};
    std::chrono::nanoseconds LoadDuration{0};
    std::int64_t PromptEvalCount = 0;
    std::chrono::nanoseconds PromptEvalDuration{0};
    std::int64_t EvalCount = 0;
    std::chrono::nanoseconds EvalDuration{0};
    std::int64_t CachedPromptTokens = 0;

    void Summary() const;             // prints SummaryText on standard error
    std::string SummaryText() const;  // a line for each count and duration that is above zero

    bool operator==(const Metrics&) const = default;
};
constexpr auto JsonFields(const Metrics&) {
    return json::Fields{
        json::Field("total_duration", &Metrics::TotalDuration, json::WhenSet),
        json::Field("load_duration", &Metrics::LoadDuration, json::WhenSet),
        json::Field("prompt_eval_count", &Metrics::PromptEvalCount, json::WhenSet),
        json::Field("prompt_eval_duration", &Metrics::PromptEvalDuration, json::WhenSet),
        json::Field("eval_count", &Metrics::EvalCount, json::WhenSet),
        json::Field("eval_duration", &Metrics::EvalDuration, json::WhenSet),
        json::Field("cached_prompt_tokens", &Metrics::CachedPromptTokens, json::WhenSet),
    };
}

}  // namespace sdk
