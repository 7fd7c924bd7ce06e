#include "desktop/ui/agent/open_cards.h"

#include <set>

#include <fmt/format.h>

#include <algorithm>

#include "base/random.h"

namespace ui {

std::string OpenCards::NewID() {
    std::lock_guard lock(mutex);
    if (program.empty()) program = base::NewUuid().substr(0, 8);
    return fmt::format("req-{}-{}", program, ++count);
}

base::Hold OpenCards::Open(const std::string& chatID, AgentChatServerMsg message,
                           std::shared_ptr<Replies> replies) {
    const auto id = message.RequestID;
    std::lock_guard lock(mutex);
    cards.push_back({chatID, std::move(message), std::move(replies)});
    return base::Hold([this, id] {
        std::lock_guard again(mutex);
        std::erase_if(cards, [&](const card& each) { return each.Message.RequestID == id; });
    });
}

bool OpenCards::Answer(Reply reply) {
    std::lock_guard lock(mutex);
    const auto& id = reply.Message.RequestID;
    const auto found = std::ranges::find(cards, id, [](const card& each) { return each.Message.RequestID; });
    if (found == cards.end() || !found->Waiting) return false;
    const bool first = found->Waiting->TryPush(std::move(reply));
    cards.erase(found);
    return first;
}

bool OpenCards::LookedAt(const std::string& chatID, std::chrono::milliseconds within) const {
    std::lock_guard lock(mutex);
    const auto found = looked.find(chatID);
    return found != looked.end() && clock::now() - found->second < within;
}

std::vector<std::string> OpenCards::ChatIDs() const {
    std::lock_guard lock(mutex);
    std::set<std::string> ids;
    for (const auto& each : cards)
        if (!each.ChatID.empty()) ids.insert(each.ChatID);
    return {ids.begin(), ids.end()};
}

base::Result<> OpenCards::ListRoute(Call& call) {
    const auto chatID = call.TrimmedQuery("chatId");
    if (chatID.empty()) return Refusal(400, "a chat id is required");
    OpenCardsResponse out;
    {
        std::lock_guard lock(mutex);
        looked[chatID] = clock::now();
        for (const auto& each : cards)
            if (each.ChatID == chatID) out.Cards.push_back(each.Message);
    }
    return call.Answer(out);
}

base::Result<> OpenCards::AnswerRoute(Call& call) {
    auto reply = call.Body<AgentChatClientMsg>({.Limit = 1 << 20});
    if (!reply || reply->RequestID.empty()) return Refusal(400, "the answer names no request");
    if (!Answer({*std::move(reply), true}))
        return Refusal(410, "This was answered already, or is no longer asked.");
    return call.AnswerEmpty();
}

}  // namespace ui
