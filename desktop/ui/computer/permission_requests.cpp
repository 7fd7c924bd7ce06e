/*
 * Lets a run wait until the person grants a permission, declines it, or time runs out. Each wait
 * files a pointer to a request on its own stack, then alternates between probing the system and
 * listening for a refusal. Decline and Waiting find these requests from other threads under the
 * mutex, and a request is taken off the list under the same mutex before it goes.
 */
#include "desktop/ui/computer/permission_requests.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/screen/permissions.h"
#include "base/hold.h"
#include "base/queue.h"
#include "base/text.h"

namespace ui {
namespace {

using tools::PermissionAnswer;

// Rounded to whole minutes: 100 seconds gives "2 minutes", while 20 seconds rounds to 0 and reads
// "a minute".
std::string waitedWords(base::Context::Clock::duration time) {
    const auto minutes = std::chrono::round<std::chrono::minutes>(time).count();
    return minutes <= 1 ? "a minute" : fmt::format("{} minutes", minutes);
}

}  // namespace

struct PermissionRequests::request {
    std::string ID;
    PermissionWaiter Waiter;
    // Room for one answer, so a second refusal finds it full and is dropped.
    base::Queue<bool> Declined{1};  // whether with a message

    bool Is(const std::string& chatID, const std::string& id) const {
        return Waiter.ChatID == chatID && ID == id;
    }
};

class PermissionRequests::asker : public tools::PermissionAsker {
public:
    asker(PermissionRequests& table, std::string chatID, std::function<void()> onGranted)
        : table(table), chatID(std::move(chatID)), onGranted(std::move(onGranted)) {}

    base::Result<PermissionAnswer> AskPermission(base::Context& ctx, const std::string& id,
                                                 const std::string& reason) override {
        // The ID is trimmed before it is filed, since refusals and lists compare it exactly.
        auto answer = TRY(table.wait(ctx, chatID, std::string(text::Trim(id)), reason));
        // Only a plain grant counts; one that still needs a restart is returned without the
        // callback.
        if (answer.Outcome == screen::StatusGranted && onGranted) onGranted();
        return answer;
    }

    std::vector<screen::Access> Permissions(base::Context& ctx) override { return table.permissions.List(ctx); }

private:
    PermissionRequests& table;
    const std::string chatID;
    const std::function<void()> onGranted;
};

std::shared_ptr<tools::PermissionAsker> PermissionRequests::AskerFor(std::string chatID,
                                                                     std::function<void()> onGranted) {
    return std::make_shared<asker>(*this, std::move(chatID), std::move(onGranted));
}

bool PermissionRequests::Decline(const std::string& chatID, const std::string& id, bool answered) {
    // Held through the push: the request lives on the waiter's stack, and the waiter needs this
    // lock to withdraw it.
    std::lock_guard lock(mutex);
    const auto found = std::ranges::find_if(requests, [&](request* each) { return each->Is(chatID, id); });
    if (found == requests.end()) return false;
    (*found)->Declined.TryPush(answered);  // of two refusals the first counts
    return true;
}

std::vector<PermissionWaiter> PermissionRequests::Waiting(const std::string& id) const {
    std::lock_guard lock(mutex);
    std::vector<PermissionWaiter> waiters;
    for (const auto* each : requests)
        if (each->ID == id) waiters.push_back(each->Waiter);
    return waiters;
}

base::Result<PermissionAnswer> PermissionRequests::wait(base::Context& ctx, const std::string& chatID,
                                                        const std::string& id, const std::string& reason) {
    request asked{id, {chatID, reason, base::Time::Now()}};
    {
        std::lock_guard lock(mutex);
        std::erase_if(requests,
                      [&](request* each) { return each->Is(chatID, id); });  // that one waits on, unseen
        requests.push_back(&asked);
    }
    // Withdraws the pointer on every way out, before the request itself is destroyed. If a newer
    // request has replaced this one, nothing is left to erase.
    const base::Hold filed([&] {
        std::lock_guard lock(mutex);
        std::erase(requests, &asked);
    });

    for (base::Context limited(ctx, patience.Limit); !limited.Cancelled();) {
        // Probed before the first pause, so a permission already granted returns at once.
        const auto state = screen::FindPermission(permissions.List(ctx), id);
        if (state && (state->Granted() || state->Status == screen::StatusNeedsRestart))
            return PermissionAnswer{.Outcome = state->Status};
        // The pause between probes is spent waiting for a refusal, which therefore ends it early.
        base::Context tick(limited, patience.BetweenProbes);
        if (const auto answered = asked.Declined.Pop(tick))
            return PermissionAnswer{.Outcome = "declined", .Answered = *answered};
    }
    // The loop also ends when the caller cancels. That is returned as an error, and only running
    // out of patience as "timed-out".
    TRY(ctx.Check());
    return PermissionAnswer{.Outcome = "timed-out", .Waited = waitedWords(patience.Limit)};
}

}  // namespace ui
