// What the runs ask the person. Kept here and not with the window that started the run: that one may have been
// reloaded, or the person looks from another device.
#pragma once
#include <chrono>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/hold.h"
#include "base/queue.h"
#include "desktop/ui/agent/messages.h"
#include "desktop/ui/http/call.h"

namespace ui {

struct OpenCardsResponse {
    // approval_request, question, plan; or the event of a step that waits for the person. The oldest first.
    std::vector<AgentChatServerMsg> Cards;
};
constexpr auto JsonFields(const OpenCardsResponse&) {
    return json::Fields{json::Field("cards", &OpenCardsResponse::Cards)};
}

// Safe to use from several threads.
class OpenCards {
public:
    struct Reply {
        AgentChatClientMsg Message;
        bool FromElsewhere = false;  // by the route: the run's own window still shows the card
    };
    using Replies = base::Queue<Reply>;

    std::string NewID();  // no other run's, of this program or of an earlier one
    // Open until the Hold ends. `replies` gets the first answer; null: it is answered in another way.
    base::Hold Open(const std::string& chatID, AgentChatServerMsg card, std::shared_ptr<Replies> replies);
    bool Answer(Reply reply);  // false: it is no longer open
    std::vector<std::string> ChatIDs() const;  // of the chats that have one, each once
    // Whether a page has asked for the chat's cards in this time.
    bool LookedAt(const std::string& chatID, std::chrono::milliseconds within) const;

    base::Result<> ListRoute(Call& call);
    base::Result<> AnswerRoute(Call& call);

private:
    using clock = std::chrono::steady_clock;
    struct card {
        std::string ChatID;
        AgentChatServerMsg Message;
        std::shared_ptr<Replies> Waiting;
    };

    // Guarded by mutex.
    mutable std::mutex mutex;
    std::vector<card> cards;
    std::map<std::string, clock::time_point> looked;  // by chat
    std::int64_t count = 0;
    std::string program;
};

}  // namespace ui
