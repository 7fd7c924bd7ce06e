/*
 * Each call gets a Ticket whose queue is filled by the connection's callback, or by the obstacle
 * when the target can't answer, and Await empties it. The obstacle is kept under the mutex, and a
 * dead connection counts as one. Tell and CallAnyway go past what Send and Call respect.
 */
#include "assistant/browser/devtools/session.h"

namespace browser::devtools {
namespace {

constexpr std::chrono::seconds longestCall{60};

}  // namespace

Answer Ticket::Await(base::Context& ctx) {
    base::Context limited(ctx, longestCall);
    auto came = answer->Pop(limited);
    if (came) return std::move(*came);
    // A ticket that an obstacle answered unsent has no connection to forget the call.
    if (connection) connection->Forget(call);
    return ctx.Cancelled() ? came.error() : came.error().WithText("the browser did not answer");
}

Ticket Session::send(std::string_view method, json::Object parameters) {
    Ticket ticket;
    ticket.connection = connection;
    // The callback shares the queue, so a late answer finds it even when the Ticket is gone.
    ticket.call = connection->Send(id, method, std::move(parameters),
                                   [to = ticket.answer](Answer answer) { to->TryPush(std::move(answer)); });
    return ticket;
}

Ticket Session::Send(std::string_view method, json::Object parameters) {
    Ticket ticket;
    // If the obstacle is cleared between the two checks, nothing was sent yet: the empty
    // connection tells so, and the call goes out below.
    if (!Obstacle()) ticket = send(method, std::move(parameters));
    // Asked again: one that came meanwhile may have missed this call.
    if (const auto why = Obstacle())
        ticket.answer->TryPush(*why);
    else if (!ticket.connection)
        return send(method, std::move(parameters));
    return ticket;
}

Answer Session::Call(base::Context& ctx, std::string_view method, json::Object parameters) {
    TRY(ctx.Check());
    return Send(method, std::move(parameters)).Await(ctx);
}

Answer Session::CallAnyway(base::Context& ctx, std::string_view method, json::Object parameters) {
    if (const auto why = Obstacle(); why && IsGone(*why)) return *why;
    return send(method, std::move(parameters)).Await(ctx);
}

void Session::Tell(std::string_view method, json::Object parameters, std::function<void(Answer)> then) {
    connection->Send(id, method, std::move(parameters), std::move(then));
}

void Session::Obstruct(const base::Error& why) {
    {
        std::lock_guard lock(mutex);
        if (!obstacle || !IsGone(*obstacle)) obstacle = why;
    }
    // After the obstacle is set, so that a call sent meanwhile meets one or the other; outside the
    // lock, since a callback may ask for Obstacle.
    connection->Fail(id, why);
}

void Session::Clear(const base::ErrorKind& kind) {
    std::lock_guard lock(mutex);
    if (obstacle && obstacle->Is(kind)) obstacle.reset();
}

std::optional<base::Error> Session::Obstacle() const {
    if (!connection->Alive()) return ErrGone;
    std::lock_guard lock(mutex);
    return obstacle;
}

}  // namespace browser::devtools
