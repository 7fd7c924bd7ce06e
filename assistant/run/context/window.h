// A model's context window, and the budgets that follow from it. All figures are tokens.
#pragma once
#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <string>

#include "base/json/json.h"

namespace assistant {

using ModelOptions = std::optional<json::Object>;  // as a request carries them

struct ContextWindow {
    std::int64_t Tokens = 0;
    bool Known = false;  // false: it is a guess
};
// The option "num_ctx", else the configured window, else a guess.
ContextWindow ResolvedContextWindow(const ModelOptions& options, std::int64_t configured);

std::int64_t OutputBudget(std::int64_t window);  // the room that is kept for the answer
std::int64_t InputBudget(std::int64_t window);   // the rest
double ResolveCompactionThreshold(double threshold);
std::int64_t CompactAtTokens(std::int64_t window, double threshold);  // a prompt of this size is compacted
std::int64_t KeepRecentTokens(std::int64_t window);                   // what a compaction keeps word for word

// The largest prompt that each model has accepted: a guessed window is not smaller than what has been seen
// to work. A program has one for all its conversations. Safe to use from several threads.
class ObservedWindows {
public:
    void RecordAcceptedPrompt(std::string_view model, std::int64_t tokens);
    std::int64_t ObservedContextFloor(std::string_view model) const;
    std::int64_t EffectiveContextWindow(std::string_view model, ContextWindow window) const;

private:
    mutable std::mutex mutex;
    std::map<std::string, std::int64_t, std::less<>> accepted;  // guarded by mutex
};

}  // namespace assistant
