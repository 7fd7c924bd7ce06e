/*
 * Carries calls to the browser and brings back answers and events, with one thread writing and
 * another reading. Send files the callback under a new id and queues the text; the writer sends
 * it, and the reader cuts the input at zero bytes and hands each message to a waiting callback or
 * to the event handler. Both sides meet in the map of calls, where removing an entry under the
 * mutex decides who runs its callback. Callbacks run with the mutex released, so they may send
 * again.
 */
#include "assistant/browser/devtools/connection.h"

#include <array>

#include "assistant/browser/devtools/values.h"
#include "base/log.h"
#include "base/process/child.h"
#include "base/process/pipe_signal.h"
#include "base/text.h"
#include "base/thrown.h"

namespace browser::devtools {
namespace {

constexpr std::size_t longestMessage = 128u << 20;  // a page decides how much its scripts answer
constexpr auto never = base::Context::Clock::time_point::max();

// Of an answer that can't be read whole: every one begins with its id. 0 for an event.
int callOf(std::string_view message) {
    constexpr std::string_view start = R"({"id":)";
    if (!message.starts_with(start)) return 0;
    message.remove_prefix(start.size());
    // The text `{"id":17,"result":...` gives 17, even if its end was cut off.
    return text::Parse<int>(message.substr(0, message.find(','))).value_or(0);
}

// False when `stop` came first.
bool awaitReady(int descriptor, short events, const base::CancelSignal& stop) {
    std::array<pollfd, 2> watched{{{descriptor, events, 0}, {stop.Number(), POLLIN, 0}}};
    base::Poll(watched, never);
    return !watched[1].revents;
}

}  // namespace

Connection::Connection(base::Descriptor input, base::Descriptor output)
    : input(std::move(input)), output(std::move(output)) {
    // A full pipe then makes a write fail with EAGAIN instead of blocking, so the writer can wait
    // in awaitReady, where cancelling wakes it.
    for (const int end : {this->input.Number(), this->output.Number()}) ::fcntl(end, F_SETFL, O_NONBLOCK);
}

void Connection::Listen(std::function<void(const Event&)> onEvent, std::function<void()> onEnd) {
    writer = std::jthread([this] { write(); });
    reader = std::jthread([this, onEvent = std::move(onEvent), onEnd = std::move(onEnd)] {
        read(onEvent);
        failAll();
        onEnd();
    });
}

void Connection::Close() {
    // The descriptors close only after both joins, as a thread might otherwise use a number
    // already given to another file. Must not run on the reader thread, which would join itself.
    std::call_once(closed, [this] {
        life.Cancel();
        outgoing.Close();
        if (reader.joinable()) reader.join();
        if (writer.joinable()) writer.join();
        // Needed if Listen never ran; after a finished reader it finds no calls.
        failAll();
        input.Close();
        output.Close();
    });
}

bool Connection::Alive() const {
    std::lock_guard lock(mutex);
    return !ended;
}

int Connection::Send(const std::string& session, std::string_view method, json::Object parameters,
                     std::function<void(Answer)> then) {
    std::unique_lock lock(mutex);
    if (ended) {
        lock.unlock();
        if (then) then(ErrGone);
        return 0;
    }
    const int call = ++lastCall;
    // Filed before the message is queued, since the answer can arrive before Send returns.
    if (then) calls.emplace(call, waiting{session, std::move(then)});
    lock.unlock();

    json::Object message{{"id", call}, {"method", method}};
    message["params"] = std::move(parameters);
    if (!session.empty()) message["sessionId"] = session;
    if (!outgoing.TryPush(json::Write(message) + '\0')) answer(call, ErrGone);
    return call;
}

void Connection::Forget(int call) {
    std::unique_lock lock(mutex);
    const auto forgotten = calls.extract(call);
    lock.unlock();
}

void Connection::Fail(const std::string& session, const base::Error& error) {
    // Ids are collected first because answer locks the same mutex. A call answered in the meantime
    // is simply not found.
    std::vector<int> failing;
    {
        std::lock_guard lock(mutex);
        for (const auto& [call, each] : calls)
            if (each.Session == session) failing.push_back(call);
    }
    for (const int call : failing) answer(call, error);
}

void Connection::failAll() {
    std::unique_lock lock(mutex);
    // Set under the same lock that empties the map, so no later Send can add a call that nobody
    // would fail.
    ended = true;
    const auto failing = std::exchange(calls, {});
    lock.unlock();
    for (const auto& [call, each] : failing) each.Then(ErrGone);
}

void Connection::answer(int call, Answer result) {
    std::unique_lock lock(mutex);
    const auto found = calls.extract(call);
    lock.unlock();
    if (found) found.mapped().Then(std::move(result));
}

void Connection::read(const std::function<void(const Event&)>& onEvent) {
    auto pipe = base::NewPipe();
    if (!pipe) return;
    const base::CancelSignal stop(life, std::move(*pipe));
    std::string buffer(256 << 10, '\0'), message;
    while (awaitReady(input.Number(), POLLIN, stop)) {
        const auto size = ::read(input.Number(), buffer.data(), buffer.size());
        if (size < 0 && (errno == EAGAIN || errno == EINTR)) continue;
        if (size <= 0) return;
        for (std::string_view rest(buffer.data(), size); !rest.empty();) {
            const auto end = rest.find('\0');
            // Past the limit the rest is dropped up to the zero byte, but the start stays, which
            // is enough for callOf to find the call.
            if (message.size() < longestMessage) message += rest.substr(0, end);
            if (end == rest.npos) break;
            // From "ab\0cd", "ab" is taken now and "cd" waits for the next read.
            take(std::exchange(message, {}), onEvent);
            rest.remove_prefix(end + 1);
        }
    }
}

void Connection::take(std::string_view message, const std::function<void(const Event&)>& onEvent) try {
    auto parsed = json::Parse(message);
    if (!parsed || !parsed->is_object())
        return answer(callOf(message), base::Error("the browser's answer is too large or too deep"));
    auto& members = parsed->get_object();
    const int call = IntAt(*parsed, "id");
    if (call == 0)
        onEvent({TextAt(*parsed, "sessionId"), TextAt(*parsed, "method"), std::move(members["params"])});
    else if (members.contains("error"))
        answer(call, base::Error(ErrRefused, TextAt(members["error"], "message")));
    else
        answer(call, std::move(members["result"]));
} catch (...) {
    base::log::Error("browser message failed", {{"error", base::ThrownText()}});
}

void Connection::write() {
    auto pipe = base::NewPipe();
    if (!pipe) return life.Cancel();
    const base::CancelSignal stop(life, std::move(*pipe));
    const base::PipeSignalBlocked blocked;
    while (const auto message = outgoing.Pop(life)) {
        for (std::string_view rest = *message; !rest.empty();) {
            const auto size = ::write(output.Number(), rest.data(), rest.size());
            if (size >= 0)
                rest.remove_prefix(size);
            else if ((errno != EAGAIN && errno != EINTR) || !awaitReady(output.Number(), POLLOUT, stop))
                return life.Cancel();
        }
    }
}

}  // namespace browser::devtools
