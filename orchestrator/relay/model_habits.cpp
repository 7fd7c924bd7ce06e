#include "orchestrator/relay/model_habits.h"

namespace orchestrator {
namespace {

constexpr std::chrono::minutes blindFor{10};
constexpr std::size_t mostKept = 10'000, mostKeptBytes = 32u << 20;

}  // namespace

void modelHabits::Note(const std::string& model, habit seen) {
    std::lock_guard lock(mutex);
    habits[{model, seen}] = now();
}

bool modelHabits::Has(const std::string& model, habit asked) const {
    std::lock_guard lock(mutex);
    const auto seen = habits.find({model, asked});
    return seen != habits.end() && (asked != habit::noPictures || now() - seen->second < blindFor);
}

bool modelHabits::HasRested(const std::string& model) {
    std::lock_guard lock(mutex);
    return now() - answers.try_emplace(model, now()).first->second >= std::chrono::minutes(1);
}

void modelHabits::NoteAnswer(const std::string& model) {
    std::lock_guard lock(mutex);
    answers[model] = now();
}

void modelHabits::NotePart(const std::string& model, std::size_t part, bool taken) {
    std::lock_guard lock(mutex);
    parts[{model, part}] = taken;
}

std::optional<bool> modelHabits::Takes(const std::string& model, std::size_t part) const {
    std::lock_guard lock(mutex);
    const auto known = parts.find({model, part});
    return known == parts.end() ? std::nullopt : std::optional(known->second);
}

void modelHabits::NoteVain(const std::string& model, std::size_t tries) {
    std::lock_guard lock(mutex);
    vain[{model, tries}] = now();
}

bool modelHabits::WasVain(const std::string& model, std::size_t tries) const {
    std::lock_guard lock(mutex);
    const auto known = vain.find({model, tries});
    return known != vain.end() && now() - known->second < std::chrono::minutes(1);
}

void modelHabits::Keep(const std::string& model, const std::string& call, keepsake what, json::Raw sent) {
    std::lock_guard lock(mutex);
    const auto [kept, isNew] = keepsakes.try_emplace({model, call, what});
    if (isNew) oldestFirst.push_back(kept->first);
    keptBytes = keptBytes - kept->second.Text.size() + sent.Text.size();
    kept->second = std::move(sent);

    while (keepsakes.size() > mostKept || keptBytes > mostKeptBytes) {
        keptBytes -= keepsakes.extract(oldestFirst.front()).mapped().Text.size();
        oldestFirst.pop_front();
    }
}

json::Raw modelHabits::Kept(const std::string& model, const std::string& call, keepsake what) const {
    std::lock_guard lock(mutex);
    const auto found = keepsakes.find({model, call, what});
    return found == keepsakes.end() ? json::Raw() : found->second;
}

}  // namespace orchestrator
