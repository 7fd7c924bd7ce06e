/*
 * Works out how many tokens a model's window has and how they are divided between answer, prompt
 * and recent messages. The window comes from the options, the configuration or a guess, and the
 * budgets follow from it. ObservedWindows remembers the longest prompt each model has accepted,
 * which can raise a guess but leaves a known window alone. A mutex guards these records.
 */
#include "assistant/run/context/window.h"

#include <algorithm>

#include "base/text.h"

namespace assistant {
namespace {

constexpr std::int64_t guessedWindow = 32'768;
constexpr std::int64_t mostAnswerRoom = 64'000;
constexpr std::int64_t usualRecentTokens = 32'000;
constexpr double usualThreshold = 0.9;

std::int64_t intOption(const ModelOptions& options, std::string_view key) {
    // A missing option, or one that is no number, counts as 0 and so as not set.
    const auto* value = options ? options->if_contains(key) : nullptr;
    if (!value || !value->is_number()) return 0;
    // Far beyond any window, and small enough for the budgets' arithmetic.
    return static_cast<std::int64_t>(std::clamp(value->to_number<double>(), 0.0, 1e15));
}

std::string_view normalizeWindowModel(std::string_view model) {
    constexpr std::string_view suffix = ":cloud";
    model = text::Trim(model);
    if (model.ends_with(suffix)) model.remove_suffix(suffix.size());
    return model;
}

}  // namespace

ContextWindow ResolvedContextWindow(const ModelOptions& options, std::int64_t configured) {
    if (const auto asked = intOption(options, "num_ctx"); asked > 0) return {asked, true};
    if (configured > 0) return {configured, true};
    return {guessedWindow, false};
}

std::int64_t OutputBudget(std::int64_t window) {
    // A window of 100,000 leaves 30,000 for the answer and 70,000 for the prompt, so the usual
    // threshold compacts at 63,000. From about 213,000 on, the answer's share stays at 64,000.
    return std::min(static_cast<std::int64_t>(0.3 * static_cast<double>(window)), mostAnswerRoom);
}

std::int64_t InputBudget(std::int64_t window) { return window > 0 ? window - OutputBudget(window) : 0; }

double ResolveCompactionThreshold(double threshold) {
    return threshold > 0 && threshold <= 1 ? threshold : usualThreshold;
}

std::int64_t CompactAtTokens(std::int64_t window, double threshold) {
    return static_cast<std::int64_t>(ResolveCompactionThreshold(threshold) *
                                     static_cast<double>(InputBudget(window)));
}

std::int64_t KeepRecentTokens(std::int64_t window) {
    const auto usable = InputBudget(window);
    // A quarter, but at least 32,000, and never more than half. A window of 32,768 has 22,938
    // usable and keeps 11,469; one of 200,000 has 140,000 and keeps 35,000.
    return usable > 0 ? std::min(usable / 2, std::max(usable / 4, usualRecentTokens)) : usualRecentTokens;
}

void ObservedWindows::RecordAcceptedPrompt(std::string_view model, std::int64_t tokens) {
    const std::string name(normalizeWindowModel(model));
    if (name.empty() || tokens <= 0) return;
    std::lock_guard lock(mutex);
    // A new name starts at 0, and a shorter prompt never lowers the record.
    accepted[name] = std::max(accepted[name], tokens);
}

std::int64_t ObservedWindows::ObservedContextFloor(std::string_view model) const {
    std::lock_guard lock(mutex);
    // The same normalized name as when recording, so a model is found with or without its suffix.
    const auto found = accepted.find(normalizeWindowModel(model));
    return found == accepted.end() ? 0 : found->second;
}

std::int64_t ObservedWindows::EffectiveContextWindow(std::string_view model, ContextWindow window) const {
    if (window.Known) return window.Tokens;
    const auto floor = ObservedContextFloor(model);
    // A quarter is added to what was accepted: 40,000 tokens turn the guess of 32,768 into 50,000.
    return std::max(window.Tokens, floor + floor / 4);
}

}  // namespace assistant
