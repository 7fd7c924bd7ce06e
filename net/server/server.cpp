// Threads take turns: they all wait for news, and whoever gets a complete request runs its handler itself. So a
// handler may block as long as it likes, and a short one costs no hand-over to another thread.
#include "net/server/server.h"

#include <fcntl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <atomic>
#include <condition_variable>
#include <list>
#include <mutex>
#include <thread>
#include <unordered_map>

#include "base/heap.h"
#include "base/log.h"
#include "base/thrown.h"
#include "net/server/connection.h"
#include "net/server/poller.h"
#include "net/server/wire.h"
#include "net/socket.h"

namespace net {
namespace {

using namespace std::literals;
using Clock = connection::Clock;

// A connection that could not be accepted brings no further news, so only a timer gets it accepted
// later.
constexpr auto retryAccept = 50ms;
// Of the threads that have nothing to do, the resting ones stay. Up to the spared ones stay for a while, for
// the next rush; more end at once.
constexpr int restingThreads = 2, sparedThreads = 16;
constexpr auto sparedFor = 2s;
// Connections get their keys from ++lastKey, which starts at dismissalKey: the first one is 2, and
// none can collide with these two.
constexpr std::uint64_t listenerKey = 0, dismissalKey = 1;

// std::thread reports a refusal by throwing; here it becomes an ordinary error.
base::Result<> start(std::thread& thread, std::function<void()> work) {
    try {
        thread = std::thread(std::move(work));
        return {};
    } catch (const std::system_error& refused) {
        return base::Error("start a thread: "s + refused.what());
    }
}

// Worker threads loop in work(), and one more thread runs checkLimits for whatever depends on
// time. The mutex is released before a connection is told anything, because connections call back
// into LookAgain, which takes it.
class server final : public Server, public connection::Home {
public:
    server(Listener listener, std::unique_ptr<Poller> watcher, net::Handler handler, BodyLimit limit,
           ServerOptions options);
    ~server() override { Close(); }

    base::Result<> Begin();
    const std::string& Address() const override { return address; }
    std::uint16_t Port() const override { return port; }
    void Close() override;

private:
    void LookAgain(Clock::time_point when) override;
    base::Result<> addThread();
    void work();
    void joinEndedLocked();
    void dismissOne();
    bool takeDismissal();
    void notice(std::uint64_t key, bool finished);
    void accept();
    std::shared_ptr<connection> find(std::uint64_t key);
    void remove(std::uint64_t key);
    void checkLimits();

    // Fixed once constructed.
    const std::string address;
    const std::uint16_t port;
    base::Descriptor listening;
    const std::unique_ptr<Poller> watcher;
    base::Pipe dismissals;  // from Begin on; a byte in it asks one waiting thread to end

    std::atomic<int> waiting{0};                                    // threads that run no handler
    std::atomic<Clock::time_point> look{Clock::time_point::max()};  // when checkLimits is due; set under mutex

    // Guarded by mutex.
    std::mutex mutex;
    std::condition_variable changed;
    // Shared, so that a thread still busy with a connection keeps it alive after its removal from
    // the map.
    std::unordered_map<std::uint64_t, std::shared_ptr<connection>> connections;
    std::uint64_t lastKey = dismissalKey;
    // Lists, because each thread holds an iterator to its own entry, which must stay valid while
    // others come and go.
    std::list<std::thread> threads, endedThreads;
    bool closed = false;

    std::thread limits;  // runs checkLimits
};

// The base class is initialised first, so it can still refer to the poller through the parameter
// before the last initialiser moves that away. Likewise, address and port are read before Release
// gives up the socket.
server::server(Listener listener, std::unique_ptr<Poller> watcher, net::Handler handler, BodyLimit limit,
               ServerOptions options)
    : Home(options, std::move(limit), std::move(handler), *watcher),
      address(listener.Address()),
      port(listener.Port()),
      listening(listener.Release()),
      watcher(std::move(watcher)) {}

base::Result<> server::Begin() {
    // accept() goes on until nothing is left, possibly in several threads at once; on a blocking
    // socket it would hang there.
    fcntl(listening.Number(), F_SETFL, O_NONBLOCK);
    TRY(watcher->Watch(listening.Number(), listenerKey));
    dismissals = TRY(base::NewPipe());
    fcntl(dismissals.Read.Number(), F_SETFL, O_NONBLOCK);
    TRY(watcher->Watch(dismissals.Read.Number(), dismissalKey));
    TRY(start(limits, [this] { checkLimits(); }));
    for (int i = 0; i < restingThreads; i++) TRY(addThread());
    return {};
}

base::Result<> server::addThread() {
    std::lock_guard lock(mutex);
    // Once closed, no thread may be added, or Close could wait for one that came after it had
    // looked.
    if (closed) return {};
    joinEndedLocked();

    waiting++;
    // The entry is made first so that the thread knows its own place. It cannot move the entry
    // before the std::thread is stored there, since that needs the mutex held here.
    const auto self = threads.emplace(threads.end());
    auto started = start(*self, [this, self] {
        work();
        std::lock_guard lock(mutex);
        // A thread cannot join itself: it joins those that ended before it and leaves itself to
        // the next, so at most one ended thread stays unjoined here.
        joinEndedLocked();
        endedThreads.splice(endedThreads.end(), threads, self);
        changed.notify_all();
    });
    if (!started) {
        waiting--;
        threads.erase(self);
    }
    return started;
}

// A thread keeps its stack until it is joined.
void server::joinEndedLocked() {
    // Joining under the mutex cannot deadlock: a thread enters this list in its last step that
    // needs the mutex.
    for (auto& ended : endedThreads) ended.join();
    endedThreads.clear();
}

void server::work() {
    while (auto news = watcher->Wait()) {
        if (news->Key == dismissalKey) {
            if (takeDismissal()) return;
            continue;
        }
        // This was the last thread waiting for news. Another has to take over before the handler
        // runs, as that may block for long.
        if (--waiting == 0)
            if (auto added = addThread(); !added)  // other requests wait until a handler has ended
                base::log::Warn("no thread for more requests", {{"error", added.error()}});
        notice(news->Key, news->Finished);
        const int idle = ++waiting;
        // With 3 to 16 idle threads this one stays, and checkLimits starts the dismissals after
        // two seconds. The 17th ends at once.
        if (idle > restingThreads) LookAgain(Clock::now() + sparedFor);
        if (idle > sparedThreads) {
            waiting--;
            return;
        }
    }
}

void server::dismissOne() {
    if (::write(dismissals.Write.Number(), "", 1) < 0)
        base::log::Warn("a spare thread stays", {{"error", base::Error::System("write", errno)}});
}

// Whether this thread is to end. Each dismisses the next, and the last gives back the memory of the rush.
bool server::takeDismissal() {
    // Empties the pipe, however many bytes have gathered: one dismissal is enough, since each
    // passes the next one on.
    for (char byte; ::read(dismissals.Read.Number(), &byte, 1) > 0;) continue;
    int idle = waiting;
    // Lowers the count only while it is still above the resting ones, so threads leaving together
    // cannot go below two. From 4, the first makes it 3 and dismisses another; that one makes it 2
    // and trims the heap.
    do {
        if (idle <= restingThreads) return false;
    } while (!waiting.compare_exchange_weak(idle, idle - 1));
    if (idle - 1 > restingThreads)
        dismissOne();
    else
        base::TrimHeap();
    return true;
}

// Whatever is thrown here costs one connection, never the program.
void server::notice(std::uint64_t key, bool finished) {
    // Null for the listener and for a connection removed in the meantime; news of the latter is
    // ignored.
    const auto one = find(key);
    try {
        if (key == listenerKey) accept();
        if (one && !one->Notice(finished)) remove(key);
    } catch (...) {
        base::log::Error("a connection failed", {{"error", base::ThrownText()}});
        if (one) one->End(ErrClientGone);
        remove(key);
    }
}

// News does not repeat for connections still queued, so the queue has to be emptied each time.
void server::accept() {
    while (true) {
        sockaddr_storage client{};
        socklen_t size = sizeof client;
        auto socket = Accept(listening.Number(), &client, &size);
        if (!socket.IsOpen()) {
            // An interrupted call, or a client that left while still queued, says nothing about
            // the next one in the queue.
            if (errno == EINTR || errno == ECONNABORTED) continue;
            // No descriptors left: some will come back.
            if (errno != EAGAIN && errno != EWOULDBLOCK) LookAgain(Clock::now() + retryAccept);
            return;
        }
        const int number = socket.Number(), on = 1;
        setsockopt(number, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
        const auto accepted = std::make_shared<connection>(*this, std::move(socket), addressText(client, size));
        std::unique_lock lock(mutex);
        // Close has already taken the connections out of the map, and one added now would never be
        // ended.
        if (closed) return;
        const auto key = ++lastKey;
        connections.emplace(key, accepted);
        lock.unlock();
        // Watched only once it is in the map, because news may reach another thread immediately
        // and has to find the connection there.
        if (!watcher->Watch(number, key)) remove(key);
    }
}

std::shared_ptr<connection> server::find(std::uint64_t key) {
    std::lock_guard lock(mutex);
    const auto found = connections.find(key);
    return found == connections.end() ? nullptr : found->second;
}

void server::remove(std::uint64_t key) {
    std::lock_guard lock(mutex);
    // The callers hold the connection themselves, so its destructor does not run under the mutex.
    connections.erase(key);
}

void server::LookAgain(Clock::time_point when) {
    // A cheap check without the lock, as an earlier look is often due already. It is repeated
    // under the lock, where no other thread can change the time in between.
    if (when >= look.load()) return;
    std::lock_guard lock(mutex);
    if (when >= look.load()) return;
    look = when;
    changed.notify_all();
}

void server::checkLimits() {
    std::unique_lock lock(mutex);
    while (!closed) {
        const auto due = look.load();
        if (due == Clock::time_point::max()) {
            changed.wait(lock);
            continue;
        }
        if (due > Clock::now()) {
            changed.wait_until(lock, due);
            continue;
        }
        // Reset before the round, not after it, so that times requested while it runs are kept.
        look = Clock::time_point::max();
        // Works on a copy with the mutex released, because accept() and LookAgain() take it
        // themselves.
        auto open = connections;
        lock.unlock();
        accept();  // those that no descriptor was left for
        if (waiting > restingThreads) dismissOne();
        // LookAgain keeps the earliest of these times, which becomes the next round.
        for (auto& [key, one] : open) LookAgain(one->CheckLimit(Clock::now()));
        open.clear();
        lock.lock();
    }
}

// The order matters: `closed` stops new connections and threads, End then wakes handlers that wait
// on their connection, and Stop releases the threads waiting for news. Only then can the list of
// threads run empty. The destructor calls this again after an explicit Close and finds nothing
// left to end or join.
void server::Close() {
    std::unique_lock lock(mutex);
    closed = true;
    changed.notify_all();
    auto open = std::exchange(connections, {});
    lock.unlock();
    for (auto& [key, one] : open) one->End(ErrServerClosed);
    open.clear();

    watcher->Stop();
    lock.lock();
    changed.wait(lock, [this] { return threads.empty(); });
    auto ended = std::exchange(endedThreads, {});
    lock.unlock();
    for (auto& thread : ended) thread.join();
    // Not joinable when Begin failed before it started this thread.
    if (limits.joinable()) limits.join();
    // Last, as both workers and checkLimits may accept on it until they have ended.
    listening.Close();
}

}  // namespace

base::Result<std::unique_ptr<Server>> Server::Serve(Listener listener, Handler handler, ServerOptions options) {
    const auto forAll = [most = options.MaxBody](const Headers&) { return most; };
    return ServeWithBodyLimit(std::move(listener), std::move(handler), forAll, options);
}

base::Result<std::unique_ptr<Server>> ServeWithBodyLimit(Listener listener, Handler handler, BodyLimit limit,
                                                         ServerOptions options) {
    auto made = std::make_unique<server>(std::move(listener), TRY(Poller::New()), std::move(handler),
                                         std::move(limit), options);
    // If this fails, `made` is destroyed on the way out, and its destructor closes whatever had
    // been started.
    TRY(made->Begin(), "start the server");
    return made;
}

}  // namespace net
