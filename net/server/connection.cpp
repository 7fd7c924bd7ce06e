#include "net/server/connection.h"

#include <fmt/format.h>
#include <sys/socket.h>

#include <array>

#include "base/log.h"
#include "base/thrown.h"
#include "net/server/wire.h"

namespace net {
namespace {

using namespace std::literals;

constexpr auto drainTime = 2s;

// The target's path; some clients send the whole address.
std::string pathOf(std::string target) {
    if (auto scheme = target.find("://"); !target.starts_with('/') && scheme != target.npos) {
        const auto path = target.find('/', scheme + 3);
        return path == target.npos ? "/" : target.substr(path);
    }
    return target;
}

}  // namespace

connection::connection(Home& home, base::Descriptor socket, std::string client)
    : home(home),
      socket(std::move(socket)),
      client(std::move(client)),
      reader(home.Options.MaxHeader, home.MaxBody) {
    limitLocked(home.Options.IdleTimeout);
}

bool connection::Notice(bool finished) {
    std::unique_lock lock(mutex);
    news = true;
    if (finished && !gone) gone = ErrClientGone;
    if (running) {  // its thread goes on with the news
        const auto context = running;
        const auto cause = gone;
        lock.unlock();
        if (cause) context->Cancel(*cause);
        return true;
    }
    while (requestLocked()) answerRequest(lock);
    return !gone;
}

void connection::End(base::Error cause) {
    std::unique_lock lock(mutex);
    if (!gone) gone = cause;
    endConnection(socket.Number());
    const auto context = running;
    lock.unlock();
    if (context) context->Cancel(std::move(cause));
}

connection::Clock::time_point connection::CheckLimit(Clock::time_point now) {
    std::lock_guard lock(mutex);
    if (deadline <= now) {
        deadline = Clock::time_point::max();
        // The system goes on taking what a busy client sends, so that its end may never be seen.
        draining = true;
        gone = gone.value_or(ErrClientGone);
        endConnection(socket.Number());
    }
    return deadline;
}

// Reads until a request is complete; false when that takes more than has arrived.
bool connection::requestLocked() {
    while (!handedOver) {
        if (!bytes.empty()) switch (reader.Read(bytes)) {
            case requestReader::Progress::Complete:
                running = std::make_shared<base::Context>();
                if (gone) running->Cancel(*gone);
                limitLocked(0s);
                return true;
            case requestReader::Progress::Refused:
                refuseLocked(reader.Status());
                break;
            case requestReader::Progress::NeedsPermission:
                (void)sendAll(socket.Number(), std::array{"HTTP/1.1 100 Continue\r\n\r\n"sv}, {.Silence = 1ms});
                break;
            case requestReader::Progress::NeedsMore:
                break;
            }
        if (!receiveLocked()) return false;
    }
    return false;
}

bool connection::receiveLocked() {
    char piece[16 << 10];
    while (news) {
        const auto count = recv(socket.Number(), piece, sizeof piece, MSG_DONTWAIT);
        if (count < 0 && errno == EINTR) continue;
        // A piece that is not full was all; what comes later is news.
        news = count == sizeof piece;
        if (count > 0 && !draining) {
            bytes.append(piece, static_cast<std::size_t>(count));
            limitLocked(home.Options.IdleTimeout);
            return true;
        }
        const bool failed = count < 0 && errno != EAGAIN && errno != EWOULDBLOCK;
        // CheckLimit cannot come in between while a client sends without a pause.
        const bool over = draining && (gone || Clock::now() >= deadline);
        if (count == 0 || failed || over) {
            gone = gone.value_or(ErrClientGone);
            news = false;
        }
    }
    return false;
}

// From its request being complete to its answer being out, `running` keeps other threads away.
void connection::answerRequest(std::unique_lock<std::mutex>& lock) {
    lock.unlock();
    auto asked = reader.Take();
    const auto query = std::min(asked.Target.find('?'), asked.Target.size());
    Request request{
        .Ctx = *running,
        .Method = std::move(asked.Method),
        .Path = pathOf(asked.Target.substr(0, query)),
        .Query = asked.Target.substr(std::min(query + 1, asked.Target.size())),
        .Headers = std::move(asked.Headers),
        .Body = std::move(asked.Body),
        .Client = client,
    };
    answer reply(request, {.Socket = socket.Number(),
                           .Http10 = asked.Http10,
                           .Keep = asked.Keep,
                           .Silence = home.Options.WriteTimeout,
                           .Watcher = home.Watcher,
                           .Early = bytes});
    bool keep = false;
    try {
        home.Handler(request, reply);
        keep = reply.Finish();
    } catch (...) {
        base::log::Error("request handler failed", {{"path", request.Path}, {"error", base::ThrownText()}});
        reply.Fail();
    }

    lock.lock();
    running.reset();
    if (reply.Upgraded()) {
        handedOver = true;
        gone = ErrClientGone;
    } else if (!keep)
        drainLocked();
    else
        limitLocked(home.Options.IdleTimeout);
}

// The client gets its answer even when it still sends: closing at once would take it back.
void connection::drainLocked() {
    draining = true;
    bytes.clear();
    shutdown(socket.Number(), SHUT_WR);
    limitLocked(drainTime);
}

void connection::refuseLocked(int status) {
    const auto words = StatusText(status);
    // The policy: a page of this server may frame this answer, and would act from there without its own.
    const auto text = fmt::format(
        "HTTP/1.1 {} {}\r\nContent-Type: text/plain; charset=utf-8\r\nContent-Length: {}\r\n"
        "Content-Security-Policy: default-src 'none'\r\n"
        "Connection: close\r\n\r\n{}",
        status, words, words.size(), words);
    (void)sendAll(socket.Number(), std::array{std::string_view(text)}, {.Silence = 1ms});
    drainLocked();
}

void connection::limitLocked(Clock::duration time) {
    if (time <= 0s) {
        deadline = Clock::time_point::max();
        return;
    }
    deadline = Clock::now() + time;
    home.LookAgain(deadline);
}

}  // namespace net
