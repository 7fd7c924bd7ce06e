/*
 * Keeps what the person holds of each chat and passes every change on to the run attached to that
 * chat. A take or hand-back first changes the table under mu, then tells the run in that run's own
 * turn, where the table is read afresh. Asking for everything back only calls the devices, and
 * they report each release through HandedBack. Locks are taken in one order, a run's Mutex and
 * then mu.
 */
#include "desktop/ui/computer/holds.h"

#include <set>

#include "base/text.h"

namespace ui {

// A run may end while a device's thread has this in hand.
struct PersonHolds::attached {
    std::mutex Mutex;  // before mu
    std::optional<HeldRun> Run;
    // What the run was last told, so that a replaced run is resumed only if it was left waiting.
    bool Paused = false;

    // The caller holds Mutex and has checked Run. The callback runs under that lock, so it must
    // not come back for the same chat's run.
    void Tell(const ui::Holding& holding) {
        Paused = !holding.HeldBy.empty();
        Run->Changed(holding);
    }
};

void PersonHolds::AddHandBack(HandBack device) {
    std::lock_guard lock(mu);
    handBack.push_back(std::move(device));
}

base::Hold PersonHolds::Attach(const std::string& chatID, HeldRun run) {
    if (chatID.empty()) return {};
    const auto filed = std::make_shared<attached>();
    filed->Run = std::move(run);
    std::unique_lock lock(mu);
    // The new run is filed before anything is handed back, so the notes of the hand-back reach it
    // and not the old one.
    const auto replaced = std::exchange(runs[chatID], filed);
    lock.unlock();
    if (replaced) {
        std::lock_guard turn(replaced->Mutex);
        if (replaced->Run && replaced->Paused) replaced->Tell({});  // no hand-back would reach it any more
    }
    HandBackAll(chatID, "started the task's next turn");

    return base::Hold([this, chatID, filed] {
        {
            // Waits for a call in progress, and after it the run is not called again, even by a
            // thread that still has it in hand.
            std::lock_guard turn(filed->Mutex);
            filed->Run.reset();
        }
        std::unique_lock lock(mu);
        const auto found = runs.find(chatID);
        if (found == runs.end() || found->second != filed) return;  // what is held is held from the newer run
        runs.erase(found);
        lock.unlock();
        HandBackAll(chatID, "");
    });
}

void PersonHolds::TookUntilIdle(const std::string& chatID, const std::string& key, const std::string& name,
                                std::chrono::milliseconds idle) {
    if (chatID.empty()) return;
    {
        std::lock_guard lock(mu);
        held[chatID][key] = {name, idle};
    }
    tell(chatID, "");
}

void PersonHolds::HandedBack(const std::string& chatID, const std::string& key, const std::string& note) {
    {
        std::lock_guard lock(mu);
        const auto found = held.find(chatID);
        // A key that is not held, or is handed back twice, ends here without a note or a change.
        if (found == held.end() || found->second.erase(key) == 0) return;
        // No chat keeps an empty map; Holding relies on that when it reads the first idle time.
        if (found->second.empty()) held.erase(found);
    }
    tell(chatID, note);
}

void PersonHolds::HandBackAll(const std::string& chatID, const std::string& note) {
    std::unique_lock lock(mu);
    // Copied so that devices are called without mu, which their HandedBack takes.
    const auto devices = handBack;
    lock.unlock();
    for (const auto& device : devices) device(chatID, note);
}

Holding PersonHolds::Holding(const std::string& chatID) const {
    std::lock_guard lock(mu);
    const auto found = held.find(chatID);
    if (found == held.end()) return {};
    // The sets sort the names and drop repeats: two tabs both called "the browser" are named once.
    std::set<std::string> names;
    std::set<std::chrono::milliseconds> idle;
    for (const auto& [key, each] : found->second) {
        names.insert(each.Name);
        idle.insert(each.Idle);
    }
    ui::Holding holding{text::Join({names.begin(), names.end()}, " and ")};
    // One 0 among the times keeps the whole at 0. Otherwise the longest counts, rounded: 29600 ms
    // gives 30 s.
    if (idle.begin()->count() > 0)
        holding.ResumeAfterIdle = std::chrono::round<std::chrono::seconds>(*idle.rbegin());
    return holding;
}

bool PersonHolds::Reply(const std::string& chatID, std::string_view message) {
    const std::string words(text::Trim(message));
    const auto run = runOf(chatID);
    if (words.empty() || !run) return false;
    std::lock_guard turn(run->Mutex);
    if (run->Run) run->Run->Note(words);
    return run->Run.has_value();
}

base::Result<> PersonHolds::HandBackRoute(Call& call) {
    const auto asked = call.Body<HandBackRequest>({.Limit = 65536}).value_or(HandBackRequest{});
    const std::string chatID(text::Trim(asked.ChatID));
    if (chatID.empty()) return Refusal(400, "a chat id is required");
    // The message goes first, so the run hears it before the hand-back lets it resume.
    const bool replied = Reply(chatID, asked.Message);
    HandBackAll(chatID, "handed it back");
    return call.Answer(HandBackResponse{Holding(chatID).HeldBy, replied});
}

std::shared_ptr<PersonHolds::attached> PersonHolds::runOf(const std::string& chatID) const {
    std::lock_guard lock(mu);
    const auto found = runs.find(chatID);
    return found == runs.end() ? nullptr : found->second;
}

// What is held is read in the run's turn: of a take and a hand-back that cross, the last word is the true one.
void PersonHolds::tell(const std::string& chatID, const std::string& note) {
    const auto run = runOf(chatID);
    if (!run) return;
    std::lock_guard turn(run->Mutex);
    if (!run->Run) return;
    if (!note.empty()) run->Run->Note(note);
    run->Tell(Holding(chatID));
}

}  // namespace ui
