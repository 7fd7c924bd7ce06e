/*
 * Pairs JSON-RPC calls with their answers over one transport. Call registers a waiting slot under
 * a fresh id, sends the request and sleeps on the slot, while a reader thread started by the
 * constructor decodes what comes in and fills the slot with the matching id. Requests from the
 * other side run on further threads of the same pool, notifications on the reader itself. The
 * mutex guards the ids, the waiting slots and the ended flag; cancelling `life` is what lets Close
 * stop the rest.
 */
#include "mcp/wire/connection.h"

#include <fmt/format.h>

#include "base/linked_context.h"
#include "base/log.h"
#include "base/text.h"

namespace mcp {
namespace {

using Clock = base::Context::Clock;

constexpr std::chrono::seconds timeToRespond{600}, timeToSend{60};
// The reader occupies one for as long as it runs, which leaves 63 for Start.
constexpr std::size_t mostThreads = 64;  // a server can ask faster than threads end

}  // namespace

Connection::Connection(std::string name, std::unique_ptr<Transport> transport, Handlers handlers)
    : name(std::move(name)),
      transport(std::move(transport)),
      handlers(std::move(handlers)),
      threads(mostThreads) {
    if (!threads.Start([this] { readAll(); })) ended = true;
}

base::Result<json::Raw> Connection::Call(base::Context& ctx, std::string_view method, json::Raw params,
                                         Clock::duration limit) {
    const bool unlimited = ctx.Deadline() == Clock::time_point::max();
    // A deadline of the caller's own wins: with one 5 seconds away and a limit of 60, max is
    // passed here and the 5 stay in force.
    base::LinkedContext work(ctx, life, unlimited ? limit : Clock::duration::max());
    // Lives on this stack while `pending` holds a bare pointer to it, so no path may leave between
    // expect and settle.
    slot answer(1);
    const auto id = TRY(expect(answer));
    auto outcome =
        exchange(work, {.Id = Encode(id), .Method = std::string(method), .Params = std::move(params)}, answer);
    settle(id, Dropped());  // nobody writes to `answer` after this

    // An answer that did arrive is returned even if the client was closed meanwhile; only failures
    // are explained by what was cancelled.
    if (outcome || outcome.error().Is(ErrSessionExpired)) return outcome;
    if (life.Cancelled()) return ErrClientClosed;
    if (work.Cancelled()) return work.Cause()->Wrap(fmt::format("mcp: {} did not answer {}", name, method));
    return outcome;
}

base::Result<std::int64_t> Connection::expect(slot& answer) {
    std::lock_guard lock(mutex);
    // Checked under the lock with which readAll sets `ended` and empties `pending`, so no call can
    // register after that sweep and wait in vain.
    if (ended || life.Cancelled()) return ErrConnectionClosed;
    pending[++lastID] = &answer;
    return lastID;
}

void Connection::settle(std::int64_t id, base::Result<json::Raw> outcome) {
    std::lock_guard lock(mutex);
    // Taking the entry out makes the first outcome the only one: a late, repeated or unknown id
    // finds nothing. Pushing under the lock keeps the slot alive, as Call has to pass through here
    // before it returns.
    if (const auto call = pending.extract(id)) call.mapped()->TryPush(std::move(outcome));
}

base::Result<json::Raw> Connection::exchange(base::Context& ctx, const Message& request, slot& answer) {
    const auto sent = transport->Send(ctx, json::Write(request));
    // When the connection has ended under the sender's hands, the reader knows what became of the call.
    if (!sent && !sent.error().Is(ErrTransportClosed)) return sent.error();
    return TRY(answer.Pop(ctx));
}

bool Connection::HasEnded() {
    std::lock_guard lock(mutex);
    return ended;
}

base::Result<> Connection::Notify(base::Context& ctx, std::string_view method) {
    base::Context limited(ctx, timeToSend);
    return transport->Send(limited, json::Write(Message{.Method = std::string(method)}));
}

void Connection::readAll() {
    while (true) {
        const auto received = transport->Receive(life);
        if (!received) {
            if (!life.Cancelled())
                base::log::Debug("mcp read loop ended", {{"server", name}, {"error", received.error()}});
            break;
        }
        if (auto message = DecodeMessage(*received))
            take(*std::move(message));
        else
            base::log::Debug("mcp: ignoring an unparseable message",
                             {{"server", name}, {"error", message.error()}});
    }
    {
        std::lock_guard lock(mutex);
        ended = true;
        for (const auto& [id, answer] : std::exchange(pending, {})) answer->TryPush(Dropped());
    }
    // Close calls this too, so a Transport has to bear a second call.
    transport->Close();  // a program that nobody listens to any more need not run on
}

void Connection::take(Message message) {
    if (message.IsRequest()) {
        Start([this, request = std::move(message)](base::Context& ctx) { respond(ctx, request); });
    } else if (message.IsAnswer()) {
        const auto id = text::Parse<std::int64_t>(message.Id.Text);
        if (!id) return;  // to nothing that we asked
        if (message.Error) return settle(*id, base::Error::Of(*std::move(message.Error)));
        settle(*id, std::move(message.Result));
    } else if (!message.Method.empty()) {
        handlers.Notification(message);
    }
}

void Connection::respond(base::Context& ctx, const Message& request) {
    base::Context answering(ctx, timeToRespond);
    asking++;
    const auto answer = EncodeAnswer(request.Id, handlers.Request(answering, request));
    asking--;
    // Counted from now and not within `answering`, so a reply whose handler used up its 600
    // seconds still has 60 to be sent.
    base::Context sending(ctx, timeToSend);
    if (const auto sent = transport->Send(sending, answer); !sent)
        base::log::Debug("mcp: could not answer a server request", {{"server", name}, {"error", sent.error()}});
}

void Connection::Start(std::function<void(base::Context&)> work) {
    if (const auto started = threads.Start([this, work = std::move(work)] { work(life); }); !started)
        base::log::Debug("mcp: ignoring a message", {{"server", name}, {"error", started.error()}});
}

void Connection::Close() {
    std::call_once(closed, [&] {
        // Cancelling comes first because it wakes the reader and the work that waits on `life`;
        // Join would otherwise wait for them.
        life.Cancel(ErrClientClosed);
        transport->Close();
        threads.Join();
    });
}

}  // namespace mcp
