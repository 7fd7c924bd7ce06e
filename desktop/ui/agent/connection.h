// The window as a run knows it: messages go out whole and in turn, and questions wait for their replies.
#pragma once
#include <atomic>
#include <chrono>
#include <map>
#include <memory>
#include <mutex>

#include "assistant/permissions/approvals.h"
#include "assistant/tools/code/code.h"
#include "desktop/ui/agent/open_cards.h"
#include "net/server/websocket.h"

namespace ui {

inline constexpr base::ErrorKind ErrWindowGone{"the window has gone; the task goes on without it"};

// How long the window is waited for.
struct Patience {
    std::chrono::milliseconds Write = std::chrono::seconds(30);
    std::chrono::milliseconds Approval = std::chrono::minutes(10);  // of calls and of plans
    std::chrono::milliseconds Question = std::chrono::minutes(5);
    std::chrono::milliseconds Return = std::chrono::seconds(5);    // of a page that is reloaded
    std::chrono::milliseconds Settling = std::chrono::seconds(1);  // between two looks at the rules
    std::chrono::milliseconds BetweenPings = std::chrono::seconds(30);
    std::chrono::milliseconds Ping = std::chrono::seconds(10);
};

// Shared with agents in the background, which outlive the socket. Safe to use from several threads.
class AgentChatConn : public assistant::ApprovalPrompter,
                      public tools::Asker,
                      public tools::PlanApprover,
                      public tools::Viewer {
public:
    // What is asked goes to `cards` too: whoever looks at the chat can answer, also when this window has gone.
    explicit AgentChatConn(std::unique_ptr<net::WebSocket> socket, Patience patience = {},
                           std::shared_ptr<OpenCards> cards = std::make_shared<OpenCards>())
        : socket(std::move(socket)), patience(patience), cards(std::move(cards)) {}

    // After one failure, every later one fails at once.
    base::Result<> Send(const AgentChatServerMsg& message);
    void Tell(const AgentChatServerMsg& message) { (void)Send(message); }  // a run goes on without its window
    void TellEvent(const assistant::Event& event);
    void EndRun();  // no step of it waits any more, also when its end was never told

    // The next message that is not a reply to a request. For one thread, which has to go on reading: replies
    // and pings arrive only here.
    base::Result<AgentChatClientMsg> Read();
    void KeepAlive();  // pings until one is not answered

    void Close(net::CloseReason reason = {});  // only the first counts
    void Drop() { life.Cancel(); }             // without a goodbye
    base::Context& Life() { return life; }     // ends with the connection

    void SetChat(std::string id) { chatID = std::move(id); }  // before anything is asked
    void SetWorkspace(std::string folder);                    // from which the paths of Show count

    base::Result<assistant::Approval> PromptApproval(base::Context& ctx,
                                                     const assistant::ApprovalRequest& request) override;
    base::Result<std::vector<tools::Answer>> AskUser(base::Context& ctx,
                                                     const std::vector<tools::Question>& questions) override;
    base::Result<tools::PlanDecision> ApprovePlan(base::Context& ctx, const std::string& plan) override;
    base::Result<> Show(const std::vector<std::string>& paths, const std::string& caption) override;

private:
    // Fails with ErrWindowGone when nobody could see it; else only `ctx` or the `limit` end the wait.
    base::Result<AgentChatClientMsg> ask(base::Context& ctx, AgentChatServerMsg request,
                                         std::chrono::milliseconds limit,
                                         const std::function<bool()>& settled = {});
    base::Result<> awaitLook(base::Context& ctx) const;

    // Fixed once constructed.
    const std::unique_ptr<net::WebSocket> socket;
    const Patience patience;
    const std::shared_ptr<OpenCards> cards;

    base::Context life;
    std::mutex writeMu;
    std::atomic<bool> gone = false;

    std::string chatID;  // fixed before anything is asked

    // Guarded by mutex.
    std::mutex mutex;
    std::string workspace;
    std::map<std::string, base::Hold> requests;  // steps that wait for the person, by their calls
};

}  // namespace ui
