#include "orchestrator/relay/model_habits.h"

namespace orchestrator {
namespace {

constexpr std::size_t mostExtras = 10'000, mostExtraBytes = 32u << 20;

}  // namespace

void modelHabits::Note(const std::string& model, habit seen) {
    std::lock_guard lock(mutex);
    habits.emplace(model, seen);
}

bool modelHabits::Has(const std::string& model, habit asked) const {
    std::lock_guard lock(mutex);
    return habits.contains({model, asked});
}

void modelHabits::KeepExtraContent(const std::string& model, const std::string& callID, json::Raw extra) {
    std::lock_guard lock(mutex);
    const auto [kept, isNew] = extras.try_emplace({model, callID});
    if (isNew) oldestFirst.push_back(kept->first);
    extraBytes = extraBytes - kept->second.Text.size() + extra.Text.size();
    kept->second = std::move(extra);

    while (extras.size() > mostExtras || extraBytes > mostExtraBytes) {
        extraBytes -= extras.extract(oldestFirst.front()).mapped().Text.size();
        oldestFirst.pop_front();
    }
}

json::Raw modelHabits::ExtraContent(const std::string& model, const std::string& callID) const {
    std::lock_guard lock(mutex);
    const auto found = extras.find({model, callID});
    return found == extras.end() ? json::Raw() : found->second;
}

}  // namespace orchestrator
