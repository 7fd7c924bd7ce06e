// What the person has taken from a chat's agent: tabs of its browser, the screen. While they hold any of it,
// the chat's run is paused; what they did meanwhile reaches it as notes.
#pragma once
#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/hold.h"
#include "desktop/ui/http/call.h"

namespace ui {

struct HandBackRequest {
    std::string ChatID;
    std::string Message;  // for the agent
};
constexpr auto JsonFields(const HandBackRequest&) {
    return json::Fields{
        json::Field("chatId", &HandBackRequest::ChatID),
        json::Field("message", &HandBackRequest::Message, json::WhenSet),
    };
}

struct HandBackResponse {
    std::string Holding;  // what did not come back
    bool Replied = false;
};
constexpr auto JsonFields(const HandBackResponse&) {
    return json::Fields{
        json::Field("holding", &HandBackResponse::Holding),
        json::Field("replied", &HandBackResponse::Replied),
    };
}

struct Holding {
    std::string HeldBy;                      // "the browser and the screen"; empty: nothing is held
    std::chrono::seconds ResumeAfterIdle{};  // 0: not without a hand-back
};

// The window's run of a chat. The two are called one at a time, and never after it has detached.
struct HeldRun {
    std::function<void(const Holding&)> Changed;  // it pauses or resumes, and tells its page
    std::function<void(const std::string&)> Note;
};

// Safe to use from several threads, also from within a hand-back. It must outlive what it gives out.
class PersonHolds {
public:
    using HandBack = std::function<void(const std::string& chatID, const std::string& note)>;
    void AddHandBack(HandBack device);  // which answers with HandedBack for each thing that it releases

    // In place of the chat's earlier run. Everything is handed back now, and again when the Hold ends.
    base::Hold Attach(const std::string& chatID, HeldRun run);

    // `idle`: after so long without input the device hands back by itself; 0: never.
    void TookUntilIdle(const std::string& chatID, const std::string& key, const std::string& name,
                       std::chrono::milliseconds idle = {});
    void HandedBack(const std::string& chatID, const std::string& key, const std::string& note);
    void HandBackAll(const std::string& chatID, const std::string& note);

    ui::Holding Holding(const std::string& chatID) const;
    bool Reply(const std::string& chatID, std::string_view message);  // whether a run got it

    base::Result<> HandBackRoute(Call& call);

private:
    struct attached;
    struct holder {
        std::string Name;
        std::chrono::milliseconds Idle;
    };

    std::shared_ptr<attached> runOf(const std::string& chatID) const;
    void tell(const std::string& chatID, const std::string& note);

    // Guarded by mu, which is never held while a run or a device is called.
    mutable std::mutex mu;
    std::map<std::string, std::shared_ptr<attached>> runs;
    std::map<std::string, std::map<std::string, holder>> held;  // by chat, then by key
    std::vector<HandBack> handBack;
};

}  // namespace ui
