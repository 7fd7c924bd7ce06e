/*
 * Carries a run's messages to the chat window and brings the person's replies back.
 * PromptApproval, AskUser and ApprovePlan each build a request and block in ask, which opens a
 * card under a new ID and then sends it. The window's replies come in on the thread that loops in
 * Read, which hands them to the cards, so nothing the window answers gets through without that
 * loop. A failed write cancels the connection's life for good, yet a request can still be answered
 * from another page that shows the chat.
 */
#include "desktop/ui/agent/connection.h"

namespace ui {
namespace {

using assistant::Approval;
using assistant::ApprovalDecision;

constexpr auto windowClosed =
    "This action needs the person's approval, and nobody could be asked (the Kovo Wenlo window is closed), so "
    "it was not run. Carry on with what does not need it, and say at the end what is waiting for their "
    "approval.";
constexpr auto nobodyAnswered =
    "Nobody answered the approval request within 10 minutes, so this action was not run. Carry on with what "
    "does not need it, and say at the end what is waiting for the person's approval.";

ApprovalCallView viewOf(const assistant::ApprovalToolCall& call) {
    ApprovalCallView view{
        .ToolCallID = call.ToolCallID,
        .ToolName = call.ToolName,
        .Risk = std::string(String(call.Risk)),
        .Summary = call.Summary,
        .Warning = call.Warning,
        .Message = call.Message,
        .Paths = call.Paths,
        .Network = call.Network,
        .Args = call.Args,
    };
    // The order has to stay: the page sends back an index into this list, and approvalOf applies
    // it to the rules of the request.
    for (const auto& rule : call.Suggestions)
        view.Suggestions.push_back({rule.String(), std::string(String(rule.Source))});
    return view;
}

// Any word but these three, also an empty one, counts as a rejection, so a garbled reply allows
// nothing.
ApprovalDecision decisionOf(std::string_view word) {
    if (word == "once") return ApprovalDecision::Once;
    if (word == "session") return ApprovalDecision::Session;
    if (word == "always") return ApprovalDecision::Always;
    return ApprovalDecision::Reject;
}

Approval approvalOf(const AgentChatClientMsg& reply, const assistant::ApprovalRequest& request) {
    Approval approval{.Decision = decisionOf(reply.Decision), .Feedback = reply.Feedback};
    if (approval.Decision != ApprovalDecision::Always || !reply.Remember || request.Calls.empty())
        return approval;
    // The person has chosen among the first call's. For another call, that index may be a far wider rule.
    const auto& shown = request.Calls.front().Suggestions;
    // The index comes from the page, so both ends are checked. With two suggestions, 1 takes the
    // second, while 2 or -1 remembers nothing and leaves the decision at Always.
    if (*reply.Remember >= 0 && *reply.Remember < std::ssize(shown))
        approval.Remember = {shown[static_cast<std::size_t>(*reply.Remember)]};
    return approval;
}

bool waitsForPerson(std::string_view tool) {
    return tool == "browser_ask_user" || tool == "request_permission";
}

std::vector<tools::Answer> answersOf(const AgentChatClientMsg& reply, std::size_t count) {
    auto answers = reply.Answers;
    if (answers.empty()) {
        // A reply without a list speaks for the first question only, through Selected and Skipped.
        answers.push_back({.Skipped = reply.Skipped});
        if (!reply.Selected.empty()) answers.front().Selected = {reply.Selected};
    }
    // Cuts a list that is too long and fills up a short one: one answer to three questions becomes
    // that answer and two skipped ones.
    answers.resize(count, {.Skipped = true});
    return answers;
}

}  // namespace

base::Result<> AgentChatConn::Send(const AgentChatServerMsg& message) {
    if (gone) return ErrWindowGone;
    const auto text = json::Write(message);
    std::lock_guard lock(writeMu);
    // Looked at again, since the writer that held the lock may have failed in the meantime. The
    // first look only spares later senders the JSON and the wait.
    if (gone) return ErrWindowGone;
    base::Context limited(life, patience.Write);
    const auto written = socket->Write(limited, text);
    if (written) return {};
    // Set while the lock is held, so that senders queued behind this one fail at once instead of
    // each waiting out the write limit.
    gone = true;
    Close({1001, "the window stopped reading; the task goes on"});
    return written;
}

// Such a step is its own card: it ends when the person hands back, or allows something.
void AgentChatConn::TellEvent(const assistant::Event& event) {
    const AgentChatServerMsg message{.Type = "event", .Event = event, .RequestID = event.ToolCallID};
    if (event.Type == assistant::event::ToolStarted && waitsForPerson(event.ToolName)) {
        // No queue is passed, as no call of ask waits for this card. The hold kept in `requests`
        // stands for it until ToolFinished or EndRun.
        auto open = cards->Open(chatID, message, nullptr);
        std::lock_guard lock(mutex);
        requests[event.ToolCallID] = std::move(open);
    } else if (event.Type == assistant::event::ToolFinished) {
        std::unique_lock lock(mutex);
        // Taken out under the lock but destroyed after it, so that letting go of the card does not
        // run with the mutex held.
        const auto ended = requests.extract(event.ToolCallID);
        lock.unlock();
    }
    Tell({.Type = "event", .Event = event});
}

void AgentChatConn::EndRun() {
    std::unique_lock lock(mutex);
    const auto ended = std::exchange(requests, {});
}

base::Result<AgentChatClientMsg> AgentChatConn::Read() {
    while (true) {
        auto message = json::Read<AgentChatClientMsg>(TRY(socket->Read(life)).Data);
        // A message that can't be parsed is passed over; only a failing read ends the loop with an
        // error.
        if (!message) continue;
        if (message->Type != "approval" && message->Type != "answer" && message->Type != "plan") return message;
        cards->Answer({*std::move(message)});
    }
}

void AgentChatConn::KeepAlive() {
    while (life.Sleep(patience.BetweenPings)) {
        base::Context limited(life, patience.Ping);
        if (!socket->Ping(limited)) return;
    }
}

void AgentChatConn::Close(net::CloseReason reason) {
    // A cancelled life marks a connection that was closed or dropped before, which gets no
    // goodbye. Drop therefore comes after this check.
    if (!life.Cancelled()) socket->Close(std::move(reason));
    Drop();
}

void AgentChatConn::SetWorkspace(std::string folder) {
    std::lock_guard lock(mutex);
    workspace = std::move(folder);
}

base::Result<Approval> AgentChatConn::PromptApproval(base::Context& ctx,
                                                     const assistant::ApprovalRequest& request) {
    AgentChatServerMsg message{.Type = "approval_request"};
    for (const auto& call : request.Calls) message.Calls.push_back(viewOf(call));
    const auto reply = ask(ctx, std::move(message), patience.Approval, request.Settled);
    if (reply) return approvalOf(*reply, request);
    // Comes before the look at the error, since awaitLook gives ErrWindowGone for a cancelled
    // context too. The caller's cancellation stays an error, while silence or a missing window
    // becomes an approval marked Unanswered.
    TRY(ctx.Check());
    if (reply.error().Is(ErrWindowGone)) return Approval{.Reason = windowClosed, .Unanswered = true};
    return Approval{.Reason = nobodyAnswered, .Decision = ApprovalDecision::Reject, .Unanswered = true};
}

base::Result<std::vector<tools::Answer>> AgentChatConn::AskUser(base::Context& ctx,
                                                                const std::vector<tools::Question>& questions) {
    if (questions.empty()) return std::vector<tools::Answer>();
    // A tool server's question has a limit of its own, and its call waits for the answer.
    const bool isLimited = ctx.Deadline() != base::Context::Clock::time_point::max();
    const auto reply = ask(ctx, {.Type = "question", .Question = questions.front(), .Questions = questions},
                           isLimited ? patience.Approval : patience.Question);
    if (reply) return answersOf(*reply, questions.size());
    TRY(ctx.Check());
    return std::vector<tools::Answer>(questions.size(), {.Skipped = true});
}

base::Result<tools::PlanDecision> AgentChatConn::ApprovePlan(base::Context& ctx, const std::string& plan) {
    const auto reply = ask(ctx, {.Type = "plan", .Plan = plan}, patience.Approval);
    // Unlike in decisionOf, any word but "reject" approves here, except an empty one.
    if (reply)
        return tools::PlanDecision{!reply->Decision.empty() && reply->Decision != "reject", reply->Feedback};
    TRY(ctx.Check());
    return tools::PlanDecision();
}

base::Result<> AgentChatConn::Show(const std::vector<std::string>& paths, const std::string& caption) {
    if (paths.empty()) return base::Error("no files to show");
    // The lock covers only the copy of the workspace, since Send can block for the whole write
    // limit.
    std::unique_lock lock(mutex);
    const AgentChatServerMsg message{
        .Type = "view", .Workspace = workspace, .Paths = paths, .Caption = caption};
    lock.unlock();
    return Send(message);
}

base::Result<AgentChatClientMsg> AgentChatConn::ask(base::Context& ctx, AgentChatServerMsg request,
                                                    std::chrono::milliseconds limit,
                                                    const std::function<bool()>& settled) {
    const auto replies = std::make_shared<OpenCards::Replies>(1);
    request.RequestID = cards->NewID();
    // Opened before it is sent, or a quick reply could find no card. The hold lasts until this
    // method returns.
    const auto open = cards->Open(chatID, request, replies);
    const bool shown = Send(request).has_value();
    // One limit covers both the wait for a returning page and the wait for the reply.
    base::Context limited(ctx, limit);
    if (!shown) TRY(awaitLook(limited));

    const auto answered = [&] { Tell({.Type = "answered", .RequestID = request.RequestID}); };
    while (true) {
        // Waits in slices, of one second by default, so that `settled` is asked in between. Each
        // slice takes a reply first and checks the limit after, so one that is already there still
        // counts.
        base::Context moment(limited, patience.Settling);
        auto reply = replies->Pop(moment);
        if (reply && reply->FromElsewhere) answered();
        if (reply) return std::move(reply->Message);
        TRY(limited.Check());
        if (!settled || !settled()) continue;
        answered();
        // Stands in for a reply when the request has settled itself; decisionOf reads it as Once.
        return AgentChatClientMsg{.Decision = "once"};
    }
}

// For a page that takes the place of this window, which has gone: it is being reloaded, or has looked of late.
base::Result<> AgentChatConn::awaitLook(base::Context& ctx) const {
    if (chatID.empty()) return ErrWindowGone;
    base::Context soon(ctx, patience.Return);
    // The first look comes before any sleep, so a chat that was looked at within the approval
    // limit passes at once. Otherwise it looks again every 100 ms with the default 5 seconds.
    while (!cards->LookedAt(chatID, patience.Approval))
        if (!soon.Sleep(patience.Return / 50)) return ErrWindowGone;
    return {};
}

}  // namespace ui
